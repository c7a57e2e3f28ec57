#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/smart.h>

#include "smart/smart_internal.h"

namespace {

constexpr int kTests = 21;

// Goes through the disk's log from the newest test on. Of each kind the first one tells the result, and those behind it
// whether one failed before.
void ReadTests(const uint8_t *sector, SMART_SELFTEST_LOG *log) {
  constexpr int kShort = 1, kExtended = 2, kOffline = 0, kOther = 0x80;
  bool seenAny = false;
  for (int i = kTests - 1; i >= 0; i--) {
    const uint8_t *test = sector + 2 + (sector[508] + i) % kTests * 24;
    if (std::all_of(test, test + 24, [](uint8_t byte) { return byte == 0; })) continue;
    int result;
    const int failed = SmartTestResultTransfer(test[1] >> 4, &result);
    if (result == SMART_TEST_RUNNING) continue;
    if (test[0] == kShort || test[0] == kExtended) {
      int32_t &newest = test[0] == kShort ? log->shortResult : log->extendedResult;
      if (newest == SMART_TEST_NEVER)
        newest = result;
      else if (failed)
        (test[0] == kShort ? log->shortFailedBefore : log->extendedFailedBefore) = 1;
    } else if (test[0] != kOffline && test[0] != kOther) {
      continue;
    } else if (!seenAny) {
      log->shortResult = log->extendedResult = result;
    } else if (failed) {
      log->extendedFailedBefore = 1;
    }
    seenAny = true;
  }
}

// Of disks that keep no log, the program that starts their tests keeps the results.
void ReadKeptResults(const char *disk, SMART_SELFTEST_LOG *log) {
  char firmware[32], serial[64];
  if (SmartFirmAndSerialRead(disk, firmware, sizeof firmware, serial, sizeof serial) < 0) return;
  const std::string key = std::string(serial) + "_STATUS";
  const auto fill = [&key](int32_t *result, const char *path) {
    if (*result != SMART_TEST_NEVER) return;
    *result = ParseNumber(KeyValue(path, key.c_str()).value_or("")).value_or(SMART_TEST_NEVER);
  };
  fill(&log->shortResult, "/var/log/smart_quick_log");
  fill(&log->extendedResult, "/var/log/smart_extend_log");
}

// A byte has no room for the hours that large disks take.
int ExtendedMinutes(const uint8_t *values) {
  const int minutes = values[375] | values[376] << 8;
  return values[373] == 0xFF && minutes != 0 && minutes != 0xFFFF ? minutes : values[373];
}

}  // namespace

int SmartTestResultTransfer(int status, int *result) {
  constexpr int kResults[] = {SMART_TEST_PASSED, SMART_TEST_ABORTED, SMART_TEST_INTERRUPTED};
  const bool failed = status >= 3 && status <= 8;
  *result = failed                       ? SMART_TEST_FAILED
            : status == 15               ? SMART_TEST_RUNNING
            : status >= 0 && status <= 2 ? kResults[status]
                                         : SMART_TEST_UNKNOWN;
  return failed;
}

void SmartSelfTestsParse(const void *attributeValues, const void *selfTests, SMART_SELFTEST_LOG *log) {
  const auto *values = static_cast<const uint8_t *>(attributeValues);
  *log = {};
  log->shortResult = log->extendedResult = SMART_TEST_NEVER;
  CopyText(log->shortMinutes, sizeof log->shortMinutes, Format("%4d", values[372]));
  CopyText(log->extendedMinutes, sizeof log->extendedMinutes, Format("%4d", ExtendedMinutes(values)));
  SmartTestResultTransfer(values[363] >> 4, &log->state);
  if (log->state == SMART_TEST_RUNNING)
    CopyText(log->progress, sizeof log->progress, Format("%1d0%%", std::max(0, 10 - (values[363] & 0xF))));
  if (selfTests) ReadTests(static_cast<const uint8_t *>(selfTests), log);
}

int SMARTAtaSelfTestLogRead(int fd, const char *disk, SMART_SELFTEST_LOG *log) {
  const AsRoot root;
  if (fd < 0 || !disk || !log) return FAIL(kErrBadParameter, "Bad parameter.");
  *log = {};
  uint8_t values[512] = {}, directory[512] = {}, tests[512] = {};
  const auto send = TEBOSmartctlCommandInterfaceGet(disk);
  for (int tries = 2; send(fd, SMART_CMD_READ_VALUES, values) != 0;)  // a disk that wakes up may refuse the first time
    if (--tries == 0) return FAILED("read value %s fail", disk);
  constexpr uint8_t kHasSelfTests = 0x10;
  if (!(values[367] & kHasSelfTests)) return RECORD(kErrNotSupported);
  SmartSelfTestsParse(values, nullptr, log);

  // Some disks keep this log and no directory of their logs.
  constexpr int kSelfTestLog = 6;
  const bool hasDirectory = send(fd, SMART_CMD_READ_LOG_DIRECTORY, directory) == 0;
  const bool isListed = hasDirectory && directory[kSelfTestLog * 2];
  const bool isRead = (isListed || !hasDirectory) && send(fd, SMART_CMD_READ_SELFTEST_LOG, tests) == 0;
  if (isListed && !isRead) return FAILED("SMART Error marvell Self-Test Log Read failed");
  if (isListed || (isRead && TEBOSmartChecksum(tests) == 0)) ReadTests(tests, log);
  if (!isListed) ReadKeptResults(disk, log);
  return 0;
}

int SMARTScsiSelfTestLogRead(int, SMART_SELFTEST_LOG *) { return RECORD(kErrNotSupported); }
int SMARTScsiSelfTestTimeGet(int, SMART_SELFTEST_LOG *) { return RECORD(kErrNotSupported); }

int SMARTSelfTestLogRead(const char *disk, SMART_SELFTEST_LOG *log) {
  if (!disk || !log) return FAIL(kErrBadParameter, "Bad parameter.");
  *log = {};
  const AsRoot root;
  const Fd fd = Open(disk, O_RDONLY | O_NONBLOCK);
  if (!fd) return FAIL(kErrOpen, "open %s failed.", disk);
  constexpr int kSas = 2;
  if (TEBODiskScsiProtocolGet(disk) != kSas) return SMARTAtaSelfTestLogRead(fd.Get(), disk, log);
  if (SMARTScsiSelfTestLogRead(fd.Get(), log) < 0) return FAILED("SMARTScsiSelfTestLogRead failed");
  return SMARTScsiSelfTestTimeGet(fd.Get(), log);
}

int SMARTIsSelftesting(const char *disk) {
  SMART_SELFTEST_LOG log{};
  SMARTSelfTestLogRead(disk, &log);  // the state is known also when the log can't be read
  return log.state == SMART_TEST_RUNNING;
}
