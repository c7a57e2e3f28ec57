/*
 * Checks how a disk's health and its self-tests are read, from the 512-byte answers of the disk
 * and from the table that smartctl prints. PutTool puts a script in the place of smartctl, and
 * PlayDisk lets a function answer for the disk, so the paths given as /dev/null don't matter.
 * SmartTotalStatusGet draws on both sources, so tests of the total prepare the tool's table and,
 * where needed, the disk's answers before they call it. The last test compares the results with
 * the real smartctl on /dev/sdb.
 */
#include <tebosdk/smart.h>

#include "tests/machine/disks.h"
#include "tests/machine/played_disk.h"
#include "tests/test.h"

namespace {

// What the tool prints of one attribute, at most.
void PutTool(const char *attribute) {
  // The quoted 'E' keeps the shell from expanding the attribute's text. A blank line ends the
  // table, and the exit status is 4, so a status other than 0 must not make the table count as
  // unread. An attribute that has a line E of its own ends the text early, and what follows it
  // runs as commands.
  Put("/usr/tebo/bin/smartctl",
      Format("#!/bin/sh\ncat <<'E'\nsmartctl\nID# ATTRIBUTE_NAME\n%s\n\nmore\nE\nexit 4\n", attribute));
  Shell("chmod 755 /usr/tebo/bin/smartctl");
}

}  // namespace

TEST("a disk's log of self-tests is read from the newest one on") {
  uint8_t values[512] = {}, tests[512] = {};
  SMART_SELFTEST_LOG log;
  values[363] = 0xF3;
  values[372] = 2;
  values[373] = 0xFF;
  values[375] = 0x4C;
  values[376] = 0x04;
  // In 0xF3 the F says that a test runs and the 3 that three tenths are left, so 70% is done. The
  // extended test's minutes don't fit one byte: 0xFF points to the two bytes at 375, low one
  // first, 0x4C + 0x04 * 256 = 1100.
  SmartSelfTestsParse(values, tests, &log);
  EQUAL(log.state, SMART_TEST_RUNNING);
  EQUAL(log.progress, "70%");
  EQUAL(log.shortMinutes, "   2");
  EQUAL(log.extendedMinutes, "1100");
  EQUAL(log.extendedResult, SMART_TEST_NEVER);

  // The newest is the third; the log begins anew behind the last.
  const struct {
    int place;
    uint8_t kind, status;
  } entries[] = {{2, 1, 0xF9}, {1, 1, 0x80}, {0, 2, 0x00}, {20, 1, 0x00}, {19, 2, 0x30}, {18, 0, 0x40}, {3, 2, 0x10}};
  // An entry has 24 bytes, the first at offset 2, and there are 21 places, so behind place 0 the
  // reading goes on at place 20.
  for (const auto &each : entries) {
    tests[2 + each.place * 24] = each.kind;
    tests[3 + each.place * 24] = each.status;
    tests[4 + each.place * 24] = 1;
  }
  // Counted from 1, so the newest is at place 2. Its 0xF9 is a running test, and the short result
  // is the 0x80 before it. The extended result is the 0x00 at place 0, and the earlier failure is
  // the 0x30 at place 19: 0x40 has another kind, and 0x10 is an aborted test.
  tests[508] = 3;
  values[363] = 0x10;
  SmartSelfTestsParse(values, tests, &log);
  EQUAL(log.state, SMART_TEST_ABORTED);
  EQUAL(log.shortResult, SMART_TEST_FAILED);
  EQUAL(log.shortFailedBefore, 0);
  EQUAL(log.extendedResult, SMART_TEST_PASSED);
  EQUAL(log.extendedFailedBefore, 1);
}

TEST("a disk's health follows from what the tool prints of its attributes") {
  const struct {
    const char *line;
    int health;
  } cases[] = {
      {"  5 Reallocated 0x0033 100 100 010 Pre-fail Always - 0", SMART_NORMAL},
      {"  5 Reallocated 0x0033 100 010 010 Pre-fail Always - 12", SMART_WAS_BAD},
      {"  5 Reallocated 0x0033 010 009 010 Pre-fail Always FAILING_NOW 99", SMART_FAILING},
      {"194 Temperature 0x0022 060 040 045 Old_age Always In_the_past 40 (Min/Max 20/60)", SMART_NORMAL},
      {"190 Airflow 0x0022 060 040 045 Old_age Always In_the_past 40", SMART_NORMAL},
      {"  9 Power_On 0x0032 000 000 000 Old_age Always - 7", SMART_NORMAL},  // it has no threshold
      {"  5 Reallocated 0x0033 100", SMART_UNKNOWN},
      {"  5 Reallocated 0x0033 100 100 010 Pre-fail Always - 0\nE\nkill -9 $$", SMART_UNKNOWN},  // more was to come
      {"  5 Reallocated 0x0033 100 100 --- Pre-fail Always - 0", SMART_UNKNOWN},  // the disk doesn't tell them
  };
  // A worst value of 010 at a threshold of 010 already counts as bad, and a current one as
  // failing. Temperatures are left out of this: 040 below 045 stays normal for 190 and 194.
  for (const auto &each : cases) {
    PutTool(each.line);
    char progress[32];
    EQUAL(SmartTotalStatusGet("/dev/null", progress, sizeof progress), each.health);
  }
}

TEST("a disk that never answers is given up") {
  Shell("mv /usr/bin/timeout /tmp; mkdir -p /usr/tebo/bin");
  Put("/usr/bin/timeout", "#!/bin/sh\nshift 2\nexec /tmp/timeout -k 1 1 \"$@\"\n");  // less patient
  Put("/usr/tebo/bin/smartctl", "#!/bin/sh\nexec sleep 1000\n");
  SMART_ATTR_INFO *list;
  EQUAL(TEBODiskAtaSmartInfoParse("/dev/null", &list), -1);
}

TEST("a disk that fails is not healthy because it can't tell everything") {
  constexpr uint8_t kValues = 0xD0, kThresholds = 0xD1, kLog = 0xD5, kDirectory = 0, kSelfTests = 6;
  // kNone refuses the request, kWhole gives a block with a right checksum, and kGarbled gives the
  // same block with a checksum that is off by one.
  enum Answer { kNone, kWhole, kGarbled };
  struct Case {
    uint8_t state;  // of the last self-test
    bool hasDirectory;
    Answer log;
    uint8_t extendedTest;
    Answer thresholds;
    int health;
  };
  const Case cases[] = {
      {0x00, true, kWhole, 0x00, kWhole, SMART_NORMAL},  // it has no threshold above 0
      {0x00, true, kWhole, 0x00, kNone, SMART_UNKNOWN},  // nothing could be compared
      {0x00, true, kWhole, 0x00, kGarbled, SMART_UNKNOWN},
      {0x00, true, kWhole, 0x70, kWhole, SMART_FAILING},    // an older test failed
      {0x00, false, kWhole, 0x70, kWhole, SMART_FAILING},   // there is a log without a directory
      {0x00, false, kGarbled, 0x70, kWhole, SMART_NORMAL},  // there is none
      {0x70, true, kNone, 0x00, kWhole, SMART_FAILING},     // the log can't be read any more
      {0xF5, true, kNone, 0x00, kWhole, SMART_TESTING},
      {0x00, false, kNone, 0x00, kWhole, SMART_NORMAL},
  };
  // By itself this line gives SMART_UNKNOWN, as its threshold is not told, so the health in each
  // case depends on what the played disk answers.
  PutTool("  5 Reallocated 0x0033 100 100 --- Pre-fail Always - 0");
  for (const Case &each : cases) {
    PlayDisk([&each](const uint8_t *registers, uint8_t *data) {
      const uint8_t lba = registers[1], feature = registers[2];
      Answer answer = kWhole;
      memset(data, 0, 512);
      if (feature == kValues) {
        data[363] = each.state;
        data[367] = 0x10;  // it tests itself
      } else if (feature == kThresholds) {
        answer = each.thresholds;
      } else if (feature == kLog && lba == kDirectory) {
        data[kSelfTests * 2] = 1;
        answer = each.hasDirectory ? kWhole : kNone;
      } else if (feature == kLog && lba == kSelfTests) {
        data[2] = 2;
        data[3] = each.extendedTest;
        data[508] = 1;
        answer = each.log;
      } else {
        answer = kNone;
      }
      // Comes after all other bytes, as it depends on them: if they add up to 0x11, the last byte
      // is 0xEF, which makes the sum 0 in eight bits, or 0xF0 when garbled.
      data[511] = static_cast<uint8_t>((answer == kGarbled) - TEBOSmartChecksum(data));
      return answer != kNone;
    });
    char progress[32] = "";
    EQUAL(SmartTotalStatusGet("/dev/null", progress, sizeof progress), each.health);
    EQUAL(SMARTIsSelftesting("/dev/null"), each.health == SMART_TESTING);
    EQUAL(progress, each.health == SMART_TESTING ? "50%" : "");
  }
}

TEST("what a disk tells of itself counts when it is whole") {
  uint8_t answer[512] = {}, identity[512];
  int refusals = 0;
  // Refuses as many calls as refusals says and then answers: with 1 the first call gives false and
  // the second true. Both reads at the end thus have to try again after one refusal.
  PlayDisk([&](const uint8_t *, uint8_t *data) { return memcpy(data, answer, 512), refusals-- <= 0; });
  EQUAL(SmartIdentifyRead("/dev/null", identity), -1);  // an empty one is none
  answer[20] = 'S';
  EQUAL(SmartIdentifyRead("/dev/null", identity), 0);
  // Without 0xA5 in byte 510 the block was accepted unchecked. Now byte 511 has to fit, and it is
  // still 0.
  answer[510] = 0xA5;  // now there is a checksum
  EQUAL(SmartIdentifyRead("/dev/null", identity), -1);
  answer[511] = static_cast<uint8_t>(-TEBOSmartChecksum(answer));
  EQUAL(SmartIdentifyRead("/dev/null", identity), 0);
  answer[367] = 0x10;  // it tests itself
  SMART_SELFTEST_LOG log;
  refusals = 1;  // as a disk does that wakes up
  EQUAL(SmartDataRead("/dev/null", identity, nullptr), 0);
  refusals = 1;
  EQUAL(SMARTSelfTestLogRead("/dev/null", &log), 0);
}

KERNEL_TEST("a disk tests itself, and its attributes are those that smartctl prints") {
  PrepareDisks();
  Shell("mkdir -p /usr/tebo/bin && ln -sf /usr/sbin/smartctl /usr/tebo/bin/smartctl");
  SMART_ATTR_INFO *list;
  EQUAL(TEBODiskAtaSmartInfoParse("/dev/sdb", &list), 0);
  std::string raws;
  for (const SMART_ATTR_INFO *each = list; each; each = each->next)
    raws += Format("%s %s %s %s\n", each->id, each->name, each->current, each->raw);
  TEBODiskSmartInfoFree(list);
  // awk prints just the first word of the raw value, so the list must hold no more than that.
  EQUAL(raws, Shell("smartctl -A /dev/sdb | awk '/^ *[0-9]/ { print $1, $2, $4, $10 }'"));
  char progress[32], firmware[32], serial[64];
  EQUAL(SmartTotalStatusGet("/dev/sdb", progress, sizeof progress), SMART_NORMAL);
  EQUAL(SMARTIsSelftesting("/dev/sdb"), 0);
  // This disk has a log, though no directory tells so.
  Shell("smartctl -t short /dev/sdb");
  SMART_SELFTEST_LOG log;
  EQUAL(SMARTSelfTestLogRead("/dev/sdb", &log), 0);
  EQUAL(log.shortResult, SMART_TEST_PASSED);
  // What the log lacks is kept by the process that started the test.
  EQUAL(SmartFirmAndSerialRead("/dev/sdb", firmware, sizeof firmware, serial, sizeof serial), 0);
  // The line is found by the disk's serial number. The same disk was normal above and its short
  // test passed, so the failure comes from the 4 noted here.
  Put("/var/log/smart_extend_log", Format("%s_STATUS=\"4\"\n", serial));
  EQUAL(SmartTotalStatusGet("/dev/sdb", progress, sizeof progress), SMART_FAILING);
}
