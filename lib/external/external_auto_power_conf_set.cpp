#include "common/common.h"

#include "external/external_power_schedule.h"

using Entries = std::vector<SCHEDULE_ENTRY>;

static std::string Section(const char *name, const Entries &entries) {
  std::string text = Format("[%s]\n", name);
  for (const SCHEDULE_ENTRY &entry : entries) {
    text += Format("%d\n", (entry.enabled & 1) << 24 | (entry.days & 0x7F) << 16 | (entry.hour & 0x1F) << 8 |
                               (entry.minute & 0x3F));
  }
  return text;
}

int TEBOAutoPowerConfSet(int which, int count, const SCHEDULE_ENTRY *entries) {
  const AsRoot root;
  if (INVALID(count < 0 || (count > 0 && !entries))) return -1;
  FileChange file(kPowerSchedule, {.create = true});
  if (!file) return FAIL(file.Code(), "Failed to read %s, errno=%m", kPowerSchedule);
  Entries on = ParsePowerSchedule(file.text, kPowerOnSection).value_or(Entries());
  Entries off = ParsePowerSchedule(file.text, kPowerOffSection).value_or(Entries());
  (which == 0 ? on : off).assign(entries, entries + count);
  file.text = Section(kPowerOnSection, on) + Section(kPowerOffSection, off);
  if (const int code = file.Save()) return FAIL(code, "Failed to write %s, errno=%m", kPowerSchedule);
  return static_cast<int>(on.size() + off.size());
}
