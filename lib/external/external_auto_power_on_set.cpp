#include "common/common.h"

#include "external/external_power_schedule.h"

int TEBOAutoPoweronSet() {
  const AsRoot root;
  const PowerOnLock lock;
  if (!lock) return -1;
  SCHEDULE_ENTRY entries[AUTO_POWERON_ENTRIES];
  const int count = TEBOAutoPowerConfGet(0, AUTO_POWERON_ENTRIES, entries);
  if (count < 0) return -1;
  AUTO_POWERON_RECORD record = {};
  for (int i = 0; i < count; i++) {
    if (!entries[i].enabled) continue;
    record.entries[record.count++] = {entries[i].minute, entries[i].hour, entries[i].days};
    record.enabled = 1;
  }
  TEBOModifyEUPStatus();
  return TEBOAutoPoweronHWSet(&record) < 0 ? FAILED("set auto poweron fail") : 0;
}

int TEBOAutoPoweronSupportGet() {
  return TLIBCSupportGet("support_auto_poweron") && TEBOHWCapabilityGet(3) > 0;  // 3: it can switch itself on
}
