#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/smart.h>

#include "common/time_limit.h"

namespace {

const char *ToolsWayTo(const char *disk) {
  int container;
  if (TEBODiskScsiProtocolGet(disk) == 1 ||
      (DiskContainerGet(disk, &container) == 0 && container == DISK_CONTAINER_USB))
    return "sat";
  return TEBODiskIsMvSocDriver(disk) == 1 ? "marvell" : "ata";
}

// Whether a disk tells the thresholds of its attributes at all.
bool TellsThresholds(const char *disk) {
  uint8_t values[512], thresholds[512];
  return SmartDataRead(disk, values, thresholds) == 0;
}

int ToInt(const char *text) { return ParseNumber(text).value_or(0); }

// A line of the table: id, name, flag, current value, worst value, threshold, three more, raw value.
SMART_ATTR_INFO *ParseAttribute(std::string_view line) {
  const auto fields = Split(line, " ");
  if (fields.size() < 10) return RECORD(kErrCommand);
  Owned<SMART_ATTR_INFO, TEBODiskSmartInfoFree> info(
      static_cast<SMART_ATTR_INFO *>(calloc(1, sizeof(SMART_ATTR_INFO))));
  if (!info) return RECORD(kErrNoMemory);
  const struct {
    char **text;
    int field;
  } texts[] = {{&info->id, 0},    {&info->name, 1},      {&info->current, 3},
               {&info->worst, 4}, {&info->threshold, 5}, {&info->raw, 9}};
  for (const auto &each : texts)
    if (!(*each.text = strdup(std::string(fields[each.field]).c_str()))) return RECORD(kErrNoMemory);
  const int threshold = ToInt(info->threshold);
  if (threshold > 0) info->status = ToInt(info->current) <= threshold ? 2 : ToInt(info->worst) <= threshold;
  return info.release();
}

}  // namespace

void TEBODiskSmartInfoFree(SMART_ATTR_INFO *list) {
  while (list) {
    for (char *text : {list->name, list->id, list->current, list->worst, list->threshold, list->raw}) free(text);
    free(std::exchange(list, list->next));
  }
}

int TEBODiskAtaSmartInfoParse(const char *disk, SMART_ATTR_INFO **list) {
  if (INVALID(!disk || !list || TEBODiskScsiProtocolGet(disk) == 2)) return -1;
  *list = nullptr;
  const AsRoot root;
  // A dying disk may never answer, and others wait to be looked at.
  const ToolOutput output =
      RunForOutput(WithinSeconds(60, {"/usr/tebo/bin/smartctl", "-d", ToolsWayTo(disk), "-A", disk}));
  constexpr int kNotRead =
      3;  // of its exit status, and of one that was killed; the rest only tells of the disk's health
  if (output.status < 0 || output.status & kNotRead) return RECORD(kErrOpen);
  std::string_view text = output.text;
  const size_t head = text.find("ID#");
  if (head == std::string_view::npos) return RECORD(kErrCommand);
  text.remove_prefix(std::min(text.size(), text.find('\n', head)));
  Owned<SMART_ATTR_INFO, TEBODiskSmartInfoFree> attributes;
  SMART_ATTR_INFO *last = nullptr;
  while (text.size() > 1) {
    const std::string_view line = text.substr(1, text.find('\n', 1) - 1);
    if (line.empty()) break;
    SMART_ATTR_INFO *info = ParseAttribute(line);
    if (!info) return -1;
    if (last)
      last->next = info;
    else
      attributes.reset(info);
    last = info;
    text.remove_prefix(line.size() + 1);
  }
  *list = attributes.release();
  return 0;
}

int SmartTotalStatusGet(const char *disk, char *progress, int size) {
  if (!disk || !progress || size <= 0)
    return FAIL(kErrBadParameter, "Bad parameter. dev:%s", disk ? disk : ""), SMART_UNKNOWN;
  SMART_SELFTEST_LOG log{};
  const bool isSas = TEBODiskScsiProtocolGet(disk) == 2, isRead = SMARTSelfTestLogRead(disk, &log) == 0;
  if (isSas && !isRead) return FAILED("SMARTSelfTestLogRead(%s) fail", disk), SMART_UNKNOWN;
  // What a disk tells before its log can't be read counts, too: one that fails may have lost the log.
  if (log.state == SMART_TEST_RUNNING)
    return CopyText(progress, static_cast<size_t>(size), isSas ? "-1" : log.progress), SMART_TESTING;
  for (const int result : {log.shortResult, log.extendedResult, log.state})
    if (result == SMART_TEST_FAILED) return SMART_FAILING;
  if (isSas) return SMART_NORMAL;
  Owned<SMART_ATTR_INFO, TEBODiskSmartInfoFree> attributes;
  if (TEBODiskAtaSmartInfoParse(disk, Out(attributes)) < 0) return SMART_UNKNOWN;
  int health = SMART_NORMAL;
  bool hasThresholds = false;
  for (const SMART_ATTR_INFO *each = attributes.get(); each; each = each->next) {
    if (each->status == 2) return SMART_FAILING;
    hasThresholds |= ParseNumber(each->threshold).has_value();
    const int id = ToInt(each->id);
    constexpr int kAirflow = 190, kTemperature = 194;  // a hot summer is no fault of the disk
    if (each->status == 1 && id != kAirflow && id != kTemperature) health = SMART_WAS_BAD;
  }
  // The tool prints "---" where a disk has no threshold, and also where it failed to tell them.
  return hasThresholds || TellsThresholds(disk) ? health : SMART_UNKNOWN;
}
