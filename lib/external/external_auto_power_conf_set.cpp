#include "common/common.h"

#include "external/external_power_schedule.h"

static void Append(std::string &text, const char *section, const SCHEDULE_ENTRY *entries, int count) {
  text += Format("[%s]\n", section);
  for (int i = 0; i < count; i++) {
    const SCHEDULE_ENTRY &entry = entries[i];
    text += Format("%d\n", (entry.enabled & 1) << 24 | (entry.days & 0x7F) << 16 | (entry.hour & 0x1F) << 8 |
                               (entry.minute & 0x3F));
  }
}

int TEBOAutoPowerConfSet(int which, int count, const SCHEDULE_ENTRY *entries) {
  if (INVALID(count < 0 || (count > 0 && !entries))) return -1;
  SCHEDULE_ENTRY others[AUTO_POWERON_ENTRIES];
  const int otherCount = std::max(TEBOAutoPowerConfGet(which == 0, AUTO_POWERON_ENTRIES, others), 0);
  std::string text;
  if (which != 0) Append(text, kPowerOnSection, others, otherCount);
  Append(text, which == 0 ? kPowerOnSection : kPowerOffSection, entries, count);
  if (which == 0) Append(text, kPowerOffSection, others, otherCount);
  if (const int code = ReplaceFile(kPowerSchedule, text))
    return FAIL(code, "Failed to write %s, errno=%m", kPowerSchedule);
  return count + otherCount;
}
