#include <tebosdk/smart.h>

#include "tests/machine/disks.h"
#include "tests/test.h"

TEST("a disk's log of self-tests is read from the newest one on") {
  uint8_t values[512] = {}, tests[512] = {};
  SMART_SELFTEST_LOG log;
  values[363] = 0xF3;
  values[372] = 2;
  SmartSelfTestsParse(values, tests, &log);
  EQUAL(log.state, SMART_TEST_RUNNING);
  EQUAL(log.progress, "70%");
  EQUAL(log.shortMinutes, "   2");
  EQUAL(log.extendedResult, SMART_TEST_NEVER);

  // The newest is the third; the log begins anew behind the last.
  const struct {
    int place;
    uint8_t kind, status;
  } entries[] = {{2, 1, 0xF9}, {1, 1, 0x70}, {0, 2, 0x00}, {20, 1, 0x00}, {19, 2, 0x30}, {18, 0, 0x40}};
  for (const auto &each : entries) {
    tests[2 + each.place * 24] = each.kind;
    tests[3 + each.place * 24] = each.status;
    tests[4 + each.place * 24] = 1;
  }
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
  Shell("mkdir -p /usr/tebo/bin");
  const struct {
    const char *line;
    int health;
  } cases[] = {
      {"  5 Reallocated 0x0033 100 100 010 Pre-fail Always - 0", SMART_NORMAL},
      {"  5 Reallocated 0x0033 100 009 010 Pre-fail Always - 12", SMART_WAS_BAD},
      {"  5 Reallocated 0x0033 010 009 010 Pre-fail Always FAILING_NOW 99", SMART_FAILING},
      {"194 Temperature 0x0022 060 040 045 Old_age Always In_the_past 40 (Min/Max 20/60)", SMART_NORMAL},
      {"  9 Power_On 0x0032 000 000 000 Old_age Always - 7", SMART_NORMAL},  // it has no threshold
      {"  5 Reallocated 0x0033 100", SMART_UNKNOWN},
  };
  for (const auto &each : cases) {
    Put("/usr/tebo/bin/smartctl",
        Format("#!/bin/sh\ncat <<'E'\nsmartctl\nID# ATTRIBUTE_NAME\n%s\n\nmore\nE\nexit 4\n", each.line));
    Shell("chmod 755 /usr/tebo/bin/smartctl");
    char progress[32];
    EQUAL(SmartTotalStatusGet("/dev/null", progress, sizeof progress), each.health);
  }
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
  EQUAL(raws, Shell("smartctl -A /dev/sdb | awk '/^ *[0-9]/ { print $1, $2, $4, $10 }'"));
  char progress[32], firmware[32], serial[64];
  EQUAL(SmartTotalStatusGet("/dev/sdb", progress, sizeof progress), SMART_NORMAL);
  EQUAL(SMARTIsSelftesting("/dev/sdb"), 0);
  // This disk has no log: who started its test keeps the result.
  EQUAL(SmartFirmAndSerialRead("/dev/sdb", firmware, sizeof firmware, serial, sizeof serial), 0);
  Put("/var/log/smart_extend_log", Format("%s_STATUS=\"4\"\n", serial));
  EQUAL(SmartTotalStatusGet("/dev/sdb", progress, sizeof progress), SMART_FAILING);
}
