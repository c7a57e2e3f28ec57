#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "tests/space/system_arrays.h"

namespace {

constexpr char kMembers[] = "sdb5 sdc5 sde5";

// Tells the array that its members are alike, which they are here: to find out takes minutes. Once written to, it counts as
// open until it is stopped.
void SkipSync() {
  Shell(
      "cd /sys/block/md2/md && echo frozen > sync_action && echo none > resync_start && echo idle > sync_action && "
      "echo 0 > safe_mode_delay");
}

pid_t StartCopy(const char *path) {
  const pid_t copy = fork();
  if (copy == 0) execl("/bin/dd", "dd", "if=/dev/zero", Format("of=%s", path).c_str(), "bs=1M", nullptr);
  sleep(2);
  return copy;
}

void ForMembers(const char *command) { Shell(Format("for m in %s; do %s || exit 1; done", kMembers, command)); }

// From one moment on nothing reaches the disks any more, in the middle of writing. The array isn't told that it ends, and
// nothing in memory is left.
void CutThePower() {
  const pid_t copy = StartCopy("/volume1/growing");
  Shell("dmsetup suspend --nolockfs --noflush vg1000-lv");
  ForMembers("dd if=/dev/$m of=/tmp/$m bs=4k skip=1 count=1 iflag=direct 2> /dev/null");  // the array's record
  Shell("dmsetup load vg1000-lv --table \"0 $(blockdev --getsz /dev/md2) error\" && dmsetup resume vg1000-lv");
  kill(copy, SIGKILL);
  waitpid(copy, nullptr, 0);
  Shell("umount /volume1; dmsetup remove --retry vg1000-lv && mdadm -qS /dev/md2 && rm -rf /tmp/space");
  ForMembers("dd if=/tmp/$m of=/dev/$m bs=4k seek=1 oflag=direct 2> /dev/null");
}

SPACE_INFO *ReadSpace() {
  SPACE_INFO *space = nullptr;
  EQUAL(TEBOSpaceInfoGet("/dev/vg1000/lv", &space), 1);
  return space;
}

}  // namespace

KERNEL_TEST(
    "a volume on a space keeps its files when the power goes while it is written to, and when a disk is pulled") {
  PrepareDisks();
  MakeSystemArrays();
  Shell("for d in sdb sdc sde; do blkdiscard -f /dev/$d 2> /dev/null; done");
  const Words disks("/dev/sdb /dev/sdc /dev/sde");
  SPACE_CREATE_INPUT request = {SPACE_REF_VOLUME, SPACE_DEV_VXR, 0, 1};
  CopyText(request.reference, sizeof request.reference, "/volume1");
  request.disks = disks;
  char path[128];
  EQUAL(TEBOSpaceCreate(&request, path, sizeof path), 0);
  SkipSync();
  SPACE_INFO *space = ReadSpace();
  EQUAL(TEBOVolumeCreate(space, FS_EXT4), 0);
  TEBOSpaceInfoFree(space);
  FillFolder("/volume1");

  CutThePower();
  Shell("mdadm -q -A --run /dev/md2 /dev/sdb5 /dev/sdc5 /dev/sde5 && vgchange -qay > /dev/null && udevadm settle");
  EQUAL(TEBOSpaceMapFileDump(), 1);
  space = ReadSpace();
  EQUAL(space->action, SPACE_ACTION_SYNCING);  // the array knows that it was cut off
  EQUAL(TEBOSpaceCheckSystemStatus(space), 1);
  TEBOSpaceInfoFree(space);
  TEBOVolumeMountAll();
  CheckFolder("/volume1");

  SkipSync();
  Shell("echo 1 > /sys/block/sdc/device/delete");
  space = ReadSpace();
  EQUAL(TEBOSpaceIsDegrade(space), 1);
  CheckFolder("/volume1");
  FillFolder("/volume1");
  CheckFolder("/volume1");
  Shell("mdadm -q /dev/md0 -f /dev/sdb1");
  EQUAL(TEBOSpaceCheckSystemStatus(space), 0);
  TEBOSpaceInfoFree(space);
  EQUAL(VolumeUnmount("/volume1"), 0);

  // The tests after this one need the disk. Its name is free when nothing holds what it was.
  Shell(
      "vgchange -qan > /dev/null; for md in /dev/md?*; do [ ! -b $md ] || mdadm -qS $md; done; "
      "echo '- - -' | tee /sys/class/scsi_host/*/scan > /dev/null; while [ ! -b /dev/sdc ]; do sleep 0.1; done");
}
