/*
 * Damages the parity of a real RAID 5 behind the driver's back and follows a scrub through being
 * requested, started, finished and cancelled. The RAID 5 and a mirror hang in one space record,
 * which the scrubbing and TRIM calls share. Speed limits in sysfs hold a scrub back so that the
 * next call still meets it at work. A second test covers the TRIM setting kept for each volume.
 */
#include <tebosdk/spacechange.h>

#include "tests/raid/arrays.h"

namespace {

void WaitForSync() { Shell("while grep -q 'resync\\|recovery\\|check' /proc/mdstat; do sleep 0.2; done"); }

// How many sectors of an array's parity don't fit.
std::string Mismatches() {
  // A check only counts what doesn't fit and leaves it as it is, so measuring doesn't mend the
  // damage.
  Shell("echo check > /sys/block/md2/md/sync_action");
  WaitForSync();
  return Shell("cat /sys/block/md2/md/mismatch_cnt");
}

}  // namespace

KERNEL_TEST("scrubbing mends the parity that doesn't fit, and TRIM is for disks that can do it") {
  PrepareDisks();
  Shell("mkdir -p /usr/tebo/etc");
  EQUAL(Create("/dev/md2", RAID_5, MakePartitions("sdb sdc sdd", 32), 3), 0);
  EQUAL(Create("/dev/md3", RAID_1, MakePartitions("sde sdg", 32), 2), 0);
  WaitForSync();
  EQUAL(Mismatches(), "0\n");
  // Writes 32 KiB to one member past the array, so the other members no longer match it.
  Shell("dd if=/dev/urandom of=/dev/sdb1 bs=4k seek=4000 count=8 oflag=direct 2> /dev/null");
  CHECK(Mismatches() != "0\n");

  SPACE_INFO space = {};
  space.deviceType = SPACE_DEV_RAID;
  RAIDListPush(&space.raids, Read("/dev/md2"));
  RAIDListPush(&space.raids, Read("/dev/md3"));
  EQUAL(RAIDSetDataScrubbing("/dev/md2"), 0);
  EQUAL(TEBOSpaceIsNeedDataScrubbing(&space), 1);
  Shell("echo 1000 > /sys/block/md2/md/sync_speed_max");  // it is not to end before the next call
  EQUAL(TEBODoDataScrubbing(space.raids), 1);
  // The start is not immediate: "none" stands there until the sync has begun.
  Shell("while grep -q none /sys/block/md2/md/sync_completed; do sleep 0.1; done");
  EQUAL(TEBODoDataScrubbing(space.raids), 0);  // it runs
  Shell("echo system > /sys/block/md2/md/sync_speed_max");
  EQUAL(TEBOSpaceIsNeedDataScrubbing(&space), 0);
  EQUAL(RAIDAllowRMWCheck("/dev/md2"), 1);
  EQUAL(RAIDAllowRMWCheck("/dev/md3"), 0);
  WaitForSync();
  // Only the scrub can have brought this back to zero, as the checks don't write.
  EQUAL(Mismatches(), "0\n");
  Shell("echo 1000 > /sys/block/md2/md/sync_speed_max");
  EQUAL(TEBODoDataScrubbing(space.raids), 1);
  EQUAL(TEBOCancelDataScrubbing(space.raids), 1);
  EQUAL(RAIDAllowRMWCheck("/dev/md2"), 0);  // what it hasn't read may not fit

  int answer;
  EQUAL(TEBOSpaceTrimSupport(&space, &answer), 0);
  EQUAL(answer, SPACE_TRIM_UNSAFE);
  // A shallow copy: both records share the node of md3, and this one leaves out the RAID 5.
  SPACE_INFO mirror = space;
  mirror.raids = space.raids->next;
  EQUAL(TEBOSpaceTrimSupport(&mirror, &answer), 0);
  EQUAL(answer, SPACE_TRIM_YES);
  // One member without discard is enough to change the answer for the whole mirror.
  Shell("echo 0 > /sys/block/sde/queue/discard_max_bytes");
  EQUAL(TEBOSpaceTrimSupport(&mirror, &answer), 0);
  EQUAL(answer, SPACE_TRIM_NO);
}

TEST("the table of TRIM knows the volumes that are switched on") {
  Shell("mkdir -p /usr/tebo/etc");
  int enabled = 7, value = 7;
  const auto get = [&] { return TEBOSpaceTrimEnableGet("/volume1", &enabled, &value) == 0; };
  CHECK(get() && enabled == 0 && value == -1);
  EQUAL(TEBOSpaceTrimEnableSet("/volume1", 1, 5), 0);
  CHECK(get() && enabled == 1 && value == 5);
  EQUAL(TEBOSpaceTrimEnableSet("/volume2\n/volume1", 1, 6), -1);
  // Switching off brings back the answer for an unknown volume: the value reads -1, not the 0
  // given here.
  EQUAL(TEBOSpaceTrimEnableSet("/volume1", 0, 0), 0);
  CHECK(get() && enabled == 0 && value == -1);
}
