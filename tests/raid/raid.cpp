/*
 * Runs the RAID library against md arrays built on the disks that PrepareDisks sets up, and
 * compares the outcome with sysfs, superblocks and file contents. The array cases mostly follow
 * one path: partition the disks, create an array, fill it through MountNew, change it, wait until
 * md has finished, then check the status and the folder. The waits matter, since the next step
 * counts on members that are in sync. A RAID_INFO or RAID_SYSTEM is a snapshot, so a case that
 * wants the new state reads it again and frees the old one. The last two cases need only files and
 * names.
 */
#include <sys/wait.h>
#include <tebosdk/disk.h>

#include "tests/raid/arrays.h"

namespace {

// Leaves the file system mounted, so that CheckFolder can look at the same folder after each
// change to the array. A case that stops the array has to unmount /tmp/data first, as md refuses
// to stop a device in use.
void MountNew(const char *device) {
  Shell(Format("mkfs.ext4 -q -F %s && mkdir -p /tmp/data && mount %s /tmp/data", device, device));
  FillFolder("/tmp/data");
}

}  // namespace

KERNEL_TEST("arrays of every level are created and described") {
  const struct {
    int level, count, spares;
    // How many members' worth of room the array offers: a RAID 6 of four keeps two for parity, and
    // a RAID 10 of four stores everything twice, so both have 2.
    uint64_t dataDisks;
  } cases[] = {{RAID_0, 2, 0, 2},  {RAID_1, 2, 1, 1},  {RAID_5, 3, 1, 2},      {RAID_6, 4, 0, 2},
               {RAID_10, 4, 0, 2}, {RAID_10, 2, 1, 1}, {RAID_LINEAR, 2, 0, 2}, {RAID_1, 1, 0, 1}};
  PrepareDisks();
  PTLIBSZLIST all = MakePartitions("sda sdb sdc sdd", 64);
  // Creating and stopping md6 leaves its superblock on sde. The loop below checks after every
  // removal of md5 that this block is still there.
  EQUAL(Create("/dev/md6", RAID_1, Words("/dev/sde"), 1), 0);
  EQUAL(RAIDStop("/dev/md6"), 0);
  for (const auto &each : cases) {
    PTLIBSZLIST devices = TLIBCSzListAlloc(4);
    // Members come first and spares after them: RAID 5 with 3 and 1 takes sda1, sdb1 and sdc1 as
    // members and sdd1 as the spare.
    for (int i = 0; i < each.count + each.spares; i++) TLIBCSzListPush(&devices, all->items[i]);
    EQUAL(Create("/dev/md5", each.level, devices, each.count, each.spares), 0);
    TLIBCSzListFree(devices);
    RAID_INFO *info = Read("/dev/md5");
    EQUAL(info->level, each.level);
    EQUAL(info->status, RAID_NORMAL);
    EQUAL(info->raidDisks, each.count);
    EQUAL(RAIDDiskCount(info->disks, RAID_DISK_IN_SYNC), each.count);
    EQUAL(RAIDDiskCount(info->disks, RAID_DISK_SPARE), each.spares);
    // Sizes are in bytes, and each 64 MiB partition may lose up to 4 MiB to metadata and rounding.
    // With two data disks the array must have more than 120 MiB and at most 128 MiB.
    CHECK(info->size > (each.dataDisks * 60) << 20 && info->size <= (each.dataDisks * 64) << 20);
    // Levels without redundancy report no component size, so 0 is expected for exactly RAID 0 and
    // linear.
    EQUAL(info->componentSize == 0, each.level == RAID_0 || each.level == RAID_LINEAR);
    EQUAL(RAIDRemove(info), 0);
    RAIDInfoFree(info);
    EQUAL(RAIDIsDetected("/dev/md5"), 0);
    RAID_SB sb;
    // RAIDSBGet gives 1 when it finds a superblock and 0 when there is none. The next round uses
    // the same partitions again, so the removal must have cleared them.
    EQUAL(RAIDSBGet("/dev/sda1", &sb), 0);
    EQUAL(RAIDSBGet("/dev/sde", &sb), 1);  // another array's, which does not run
  }
  TLIBCSzListFree(all);
}

KERNEL_TEST("an array leaves all disks in bays when it is removed, and no copy that somebody keeps outside") {
  PrepareDisks();
  const PTLIBSZLIST devices = MakePartitions("sdb sdc", 64);
  // Only the partitions are wanted here, so the list of their names is freed at once.
  TLIBCSzListFree(MakePartitions("sdf sdh", 64));
  EQUAL(Create("/dev/md5", RAID_1, devices, 2), 0);
  // A copy of the whole partition includes the superblock, so sdf1 and sdh1 now look like members
  // of md5. The settle lets udev finish with the changed devices before the array is touched.
  Shell("for copy in sdf1 sdh1; do dd if=/dev/sdb1 of=/dev/$copy bs=1M conv=fsync 2> /dev/null; done; udevadm settle");
  // sdc1 leaves before the array's record is read, so RAIDRemove has to clear a former member too,
  // not just the one that is still active.
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sdc1", 1), 0);
  RAID_INFO *info = Read("/dev/md5");
  EQUAL(RAIDRemove(info), 0);
  RAIDInfoFree(info);
  TLIBCSzListFree(devices);
  RAID_SB sb;
  for (const auto &[device, hasBlock] :
       {std::pair("/dev/sdb1", 0), {"/dev/sdc1", 0}, {"/dev/sdf1", 1}, {"/dev/sdh1", 1}})
    EQUAL(RAIDSBGet(device, &sb), hasBlock);
}

KERNEL_TEST("parity on used disks is written, also where an array has grown, and stands in for lost disks") {
  const struct {
    int level;
    const char *disks, *lost;
  } cases[] = {{RAID_5, "sda sdb sdc", "/dev/sdb1"}, {RAID_6, "sda sdb sdc sdd", "/dev/sdb1 /dev/sdd1"}};
  for (const auto &each : cases) {
    PrepareDisks();
    // Random bytes make missing parity visible: on zeroed disks it would match by chance. 72 MiB
    // are written because the partitions made afterwards take 64 MiB and don't start at the very
    // beginning of the disk.
    Shell(Format("for d in %s; do head -c 72M /dev/urandom > /dev/$d; done", each.disks));
    PTLIBSZLIST devices = MakePartitions(each.disks, 64);
    // The component size of 32 MiB uses about half of each partition and leaves the rest for
    // RAIDExpand, so that there is a grown part whose parity can be checked.
    const RAID_CREATE_INFO request = {"/dev/md5", nullptr, each.level, 0, devices->count, 32 << 20, devices, 0};
    EQUAL(RAIDCreate(&request), 0);
    EQUAL(StatusOf("/dev/md5"), RAID_NORMAL);  // in use at once
    MountNew("/dev/md5");
    EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);  // no array grows while its parity is written
    GiveBitmap("/dev/md5", "64M");
    // The size is given in KiB, and 0 asks for as much as the members can hold.
    EQUAL(RAIDExpand("/dev/md5", 0), 0);
    EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
    // md compares the data with the parity of the whole array, the grown part included, and counts
    // in mismatch_cnt the sectors that differ. The count is final only once sync_action is idle
    // again.
    Shell("cd /sys/block/md5/md && echo check > sync_action && while ! grep -q idle sync_action; do sleep 0.1; done");
    EQUAL(Text("/sys/block/md5/md/mismatch_cnt"), "0\n");
    // Split yields views that need not end with a zero byte, hence the std::string before c_str.
    // RAID 5 loses one member here and RAID 6 two, the most that each can do without.
    for (const std::string_view lost : Split(each.lost))
      EQUAL(RAIDRemoveDisk("/dev/md5", std::string(lost).c_str(), 1), 0);
    EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
    CheckFolder("/tmp/data");
    // From here the contents of the lost disks are computed from parity. The check is forced by
    // -f, and -n keeps it from repairing what it should report.
    Shell("umount /tmp/data && fsck.ext4 -fn /dev/md5");
    TLIBCSzListFree(devices);
  }
}

KERNEL_TEST("a failed disk is replaced, the array grows by one, becomes RAID 6 and survives a restart") {
  PrepareDisks();
  // sdh belongs to no array here. Its checksum is compared at the end, to show that none of the
  // steps wrote to it.
  const std::string other = Shell("sha256sum /dev/sdh");
  PTLIBSZLIST devices = MakePartitions("sda sdb sdc", 64), more = MakePartitions("sdd sde", 64);
  EQUAL(Create("/dev/md5", RAID_5, devices, 3), 0);
  MountNew("/dev/md5");
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);

  // The last argument has the member marked as faulty before it is taken out, which md demands of
  // a member in use.
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sda1", 1), 0);
  EQUAL(RAIDAddRobustCheck("/dev/md5", "/dev/sdd1"), 0);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  CheckFolder("/tmp/data");

  // A disk added to a complete array is only a spare. The change of the count by one is what
  // reshapes the array from three members to four and puts data on it.
  EQUAL(RAIDAdd("/dev/md5", "/dev/sde1"), 0);
  EQUAL(RAIDDevCountChange("/dev/md5", 1), 0);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  RAID_INFO *info = Read("/dev/md5");
  EQUAL(info->raidDisks, 4);
  // Three data members of 64 MiB give at most 192 MiB, while the array of three members had at
  // most 128 MiB, so 180 MiB can be reached only after the reshape.
  CHECK(info->size > 180ULL << 20);
  CheckFolder("/tmp/data");

  // sda1 was a member of md5 until it was replaced; without its superblock it can serve as a new
  // disk for the migration.
  RAIDSBClean("/dev/sda1");
  PTLIBSZLIST sixth = TLIBCSzListAlloc(2);
  TLIBCSzListPush(&sixth, "/dev/sda1");
  // Half the size of the members of md5, so it can't hold a component. A short life in md6 gives
  // it a superblock, by which the check after the refusal can tell whether it was written to.
  PTLIBSZLIST small = MakePartitions("sdf", 32);
  EQUAL(Create("/dev/md6", RAID_1, small, 1), 0);
  EQUAL(RAIDStop("/dev/md6"), 0);
  EQUAL(RAIDMigrate2RAID6(info, small), -1);  // too small: nothing has begun
  RAID_SB sb;
  EQUAL(RAIDSBGet("/dev/sdf1", &sb), 1);  // another array's disk is left as it was
  TLIBCSzListPush(&small, "/dev/sda1");
  // With the good disk first and the small one second, the refusal must come before the good one
  // is used. Four dev- entries and the level raid5 below show that sda1 was not left in the array.
  std::swap(small->items[0], small->items[1]);
  EQUAL(RAIDMigrate2RAID6(info, small), -1);
  TLIBCSzListFree(small);
  EQUAL(StatusOf("/dev/md5"), RAID_NORMAL);
  EQUAL(Shell("ls -d /sys/block/md5/md/dev-* | wc -l; cat /sys/block/md5/md/level"), "4\nraid5\n");
  EQUAL(RAIDAdd("/dev/md5", "/dev/sda1"), 0);  // a try was cut off here
  EQUAL(RAIDMigrate2RAID6(info, sixth), 0);
  RAIDInfoFree(info);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  CheckFolder("/tmp/data");

  // Stopped and found again, from the survivors of two failed disks.
  info = Read("/dev/md5");
  EQUAL(info->level, RAID_6);
  EQUAL(RAIDUUIDGet("/dev/md5", info->uuid, sizeof info->uuid), 1);
  // RAID 6 bears the loss of two members, so sda1, sdd1 and sde1 must suffice for the folder, both
  // now and after the restart.
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sdb1", 1), 0);
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sdc1", 1), 0);
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  EQUAL(RAIDStop("/dev/md5"), 0);
  EQUAL(RAIDIsDetected("/dev/md5"), 0);
  EQUAL(RAIDAssembleByInfo(info), 0);
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  Shell("mount /dev/md5 /tmp/data");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  EQUAL(RAIDStop("/dev/md5"), 0);
  EQUAL(RAIDRemove(info), 0);  // also of one that has stopped
  EQUAL(RAIDSBGet("/dev/sdd1", &sb), 0);
  EQUAL(Shell("sha256sum /dev/sdh"), other);
  RAIDInfoFree(info);
  for (PTLIBSZLIST list : {devices, more, sixth}) TLIBCSzListFree(list);
}

KERNEL_TEST("an array grows onto larger partitions") {
  PrepareDisks();
  // Partitions of 96 MiB with components of 32 MiB leave room on both disks, so the first
  // RAIDExpansible has to answer 1.
  PTLIBSZLIST devices = MakePartitions("sda sdb", 96);
  const RAID_CREATE_INFO request = {"/dev/md5", nullptr, RAID_1, 0, 2, 32 << 20, devices, 0};
  EQUAL(RAIDCreate(&request), 0);
  MountNew("/dev/md5");
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);  // no array grows while its disks are made equal
  RAID_INFO *info = Read("/dev/md5");
  uint64_t size, bytes;
  EQUAL(RAIDExpansible(info, &size), 1);
  // The byte count is the size that the whole array would have after growing, not the part that is
  // free. That is why it equals info->size once there is nothing left to gain.
  EQUAL(RAIDSizeUnallocGet(info, &bytes), 1);
  EQUAL(RAIDExpand("/dev/md5", 0), 0);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  RAIDInfoFree(info);
  info = Read("/dev/md5");
  CHECK(info->size > 90 << 20);
  EQUAL(info->size, bytes);
  EQUAL(RAIDExpansible(info, &size), 0);
  EQUAL(RAIDSizeUnallocGet(info, &bytes), 0);
  EQUAL(bytes, info->size);
  EQUAL(RAIDExpand("/dev/md5", info->componentSize / 1024 - 1024), -1);  // smaller than what lies on it
  // Asking for the size that the array already has is a success, not an error, unlike the request
  // above for 1 MiB less.
  EQUAL(RAIDExpand("/dev/md5", info->componentSize / 1024), 0);
  EQUAL(Shell("blockdev --getsize64 /dev/md5"), Format("%llu\n", static_cast<unsigned long long>(bytes)));
  // Without a size resize2fs takes that of the device, and ext4 can grow while it is mounted.
  Shell("resize2fs /dev/md5 2>&1");
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  RAIDInfoFree(info);
  TLIBCSzListFree(devices);

  // The superblock of a large disk keeps many MiB of it: they are no room to grow.
  EQUAL(Create("/dev/md6", RAID_1, Words("/dev/sdc /dev/sdd"), 2), 0);
  info = Read("/dev/md6");
  EQUAL(RAIDExpansible(info, &size), 0);
  const uint64_t most = info->componentSize;
  // Only the record in memory changes, so the array looks smaller than it is. A gap of 2048 KiB
  // still counts as none, while one KiB more makes it expansible. The size comes back in KiB.
  info->componentSize = most - (2048 << 10);
  EQUAL(RAIDExpansible(info, &size), 0);
  info->componentSize -= 1024;
  EQUAL(RAIDExpansible(info, &size), 1);
  EQUAL(size, most / 1024);
  RAIDInfoFree(info);
}

KERNEL_TEST("an array grows beside the end of its disks, and forgets no former one while a member is away unnoticed") {
  PrepareDisks();
  // Each partition runs from sector 2048 to the end of the disk. A 0.90 superblock lies near the
  // end of its device, so the one in the partition can also be found when the whole disk is read.
  Shell("for d in sdb sdc sdd; do printf '2048,,fd\\n' | sfdisk -q -X dos /dev/$d; done; udevadm settle");
  const RAID_SB_VERSION old = {0, 90};  // at the end, where it also reads as the disk's
  const Words members("/dev/sdb1 /dev/sdc1");
  const RAID_CREATE_INFO request = {"/dev/md5", &old, RAID_1, 0, 2, 32 << 20, members, 0};
  EQUAL(RAIDCreate(&request), 0);
  // Grows the components from 32 MiB to 64 MiB; the argument is in KiB.
  EQUAL(RAIDExpand("/dev/md5", 64 << 10), 0);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);

  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sdb1", 1), 0);
  EQUAL(RAIDAdd("/dev/md5", "/dev/sdd1"), 0);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  // An empty file of the same name in /run takes the place of the rule that udev would otherwise
  // use, so nothing removes sdd1 from the array when its disk disappears.
  Put("/run/udev/rules.d/64-md-raid-assembly.rules", "");  // the array isn't told
  Shell("udevadm control --reload; echo 1 > /sys/block/sdd/device/delete");
  EQUAL(RAIDSBCleanFormer("/dev/md5"), 0);
  AssembleArrays(false);
  RAID_SB sb;
  // sdb1 was replaced by sdd1, which is now gone as well. Its superblock must therefore survive
  // the cleaning of former members.
  EQUAL(RAIDSBGet("/dev/sdb1", &sb), 1);
}

KERNEL_TEST("an array does without a disk that was pulled out, and takes it back") {
  PrepareDisks();
  PTLIBSZLIST devices = MakePartitions("sda sdb sdc", 64);
  EQUAL(Create("/dev/md5", RAID_5, devices, 3), 0);
  MountNew("/dev/md5");
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  RAID_INFO *info = Read("/dev/md5");
  // The SCSI host has to be read before the disk is deleted, since its entry in sysfs goes with
  // it. The scan further down needs the name to bring the disk back.
  const std::string port = Shell("readlink -f /sys/block/sdb/device | grep -o 'host[0-9]*' | head -1");
  Shell("echo 1 > /sys/block/sdb/device/delete");
  for (const int faultFirst : {1, 0}) EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sdb1", faultFirst), 0);  // also when gone
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  // An old record of another array, which had this number.
  RAID_INFO other = *info;
  CopyText(other.uuid, sizeof other.uuid, "00000000:00000000:00000000:00000000");
  EQUAL(RAIDRemove(&other), -1);
  EQUAL(RAIDAssembleByInfo(&other), -1);
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  EQUAL(RAIDStop("/dev/md5"), 0);
  EQUAL(RAIDAssembleByInfo(&other), -1);
  {
    const Fd busy = Open("/dev/sdc1", O_RDONLY | O_EXCL);  // as while the device manager looks at it
    CHECK(busy);
    // The child inherits the descriptor and holds the partition for 1.5 seconds after the parent
    // has left this block. RAIDAssembleByInfo thus meets a busy member at first and must still
    // bring the array up. The child ends with _exit, so that it runs nothing of the parent's
    // cleanup.
    if (fork() == 0) usleep(1500000), _exit(0);
  }
  EQUAL(RAIDAssembleByInfo(info), 0);
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  Shell("mount /dev/md5 /tmp/data");
  CheckFolder("/tmp/data");

  // The three dashes stand for any channel, target and unit. The loop waits for the partition's
  // node, which appears some time after the scan returns.
  Shell(Format("echo '- - -' > /sys/class/scsi_host/%s/scan; while [ ! -b /dev/sdb1 ]; do sleep 0.1; done",
               std::string(Trim(port)).c_str()));
  Put("/etc/precious", "as it was\n");
  // If the add wrote to this path and followed the link, the text of /etc/precious would change.
  Shell("ln -s /etc/precious /tmp/raid_add.log");
  EQUAL(RAIDAddRobustCheck("/dev/md5", "/dev/sdb1"), 0);
  EQUAL(Text("/etc/precious"), "as it was\n");
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  // With sda1 gone, the folder can be read only if sdb1 was really rebuilt.
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sda1", 1), 0);
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");
  RAIDInfoFree(info);
  TLIBCSzListFree(devices);
}

KERNEL_TEST("a RAID 10 array is crashed only when both copies are gone") {
  PrepareDisks();
  PTLIBSZLIST devices = MakePartitions("sda sdb sdc sdd", 64);
  EQUAL(Create("/dev/md5", RAID_10, devices, 4), 0);
  // Neighbours hold the same data: sda1 pairs with sdb1, and sdc1 with sdd1. Losing sda1 and sdc1
  // leaves one copy of each half, and sdd1 is then the only one of its half.
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sda1", 1), 0);
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sdc1", 1), 0);
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sdd1", 1), -1);  // the last copy of some
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  // md normally refuses to fail a last copy, and fail_last_dev lifts that. The exit status of
  // mdadm is ignored, as the status check below decides.
  Shell("echo 1 > /sys/block/md5/md/fail_last_dev; mdadm -q /dev/md5 -f /dev/sdd1 2>&1 || true");
  EQUAL(StatusOf("/dev/md5"), RAID_CRASHED);
  RAIDAdd("/dev/md5", "/dev/sdc1");
  RAID_SB sb;
  EQUAL(RAIDSBGet("/dev/sdc1", &sb), 1);  // what a lost member knows may be needed now
  TLIBCSzListFree(devices);
}

KERNEL_TEST("the system arrays spread over a new disk and leave a removed one") {
  PrepareDisks();
  // The numbers stand for bays: 1 is sda, 2 is sdb and 3 is sdc, as the lists expected below show.
  Put("/etc/teboinfo.conf", "swap_disks=\"1 2 3\"\n");
  for (const char *disk : {"/dev/sda", "/dev/sdb"}) EQUAL(RAIDDiskInit(disk, 2), 0);
  PTLIBSZLIST roots = TLIBCSzListAlloc(2), swaps = TLIBCSzListAlloc(2);
  Shell(
      "for d in /dev/sda /dev/sdb; do /usr/libexec/tebosdk/sfdisk -N1 -j2048 -z4980480 -tfd $d && "
      "/usr/libexec/tebosdk/sfdisk -N2 -j0 -z4194304 -tfd $d; done");
  for (const char *disk : {"/dev/sda", "/dev/sdb"}) {
    TLIBCSzListPush(&roots, Format("%s1", disk).c_str());
    TLIBCSzListPush(&swaps, Format("%s2", disk).c_str());
  }
  // Small members: the disks of a real system have the same partitions, and more to copy.
  const RAID_CREATE_INFO root = {"/dev/md0", nullptr, RAID_1, 0, 5, 32 << 20, roots, 0},
                         swap = {"/dev/md1", nullptr, RAID_1, 0, 5, 32 << 20, swaps, 0};
  EQUAL(RAIDCreate(&root), 0);
  EQUAL(RAIDCreate(&swap), 0);

  EQUAL(RAIDDiskInit("/dev/sdc", 1), 0);
  EQUAL(RAIDRebuildingWait("/dev/md1", RAID_DEGRADED), 0);
  RAID_SYSTEM system;
  int status;
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDSystemDiskStatusGet(&system, "/dev/sdc", &status), 1);
  EQUAL(status, RAID_NORMAL);
  EQUAL(RAIDSystemDiskStatusGet(&system, "/dev/sdd", &status), 0);
  EQUAL(status, RAID_DISK_ABSENT);

  // A broken member is put back in order.
  Shell("mdadm -q /dev/md0 -f /dev/sdc1");
  // The record still shows the state before the failure, so it is freed and read again before the
  // repair relies on it.
  RAIDSystemFree(&system);
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDSystemDiskStatusGet(&system, "/dev/sdc", &status), 1);
  EQUAL(status, 2);
  EQUAL(RAIDSystemRepair(&system, "/dev/sdc"), 0);
  EQUAL(RAIDRebuildingWait("/dev/md0", RAID_DEGRADED), 0);
  RAIDSystemFree(&system);
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDSystemDiskStatusGet(&system, "/dev/sdc", &status), 1);
  EQUAL(status, RAID_NORMAL);
  RAIDSystemFree(&system);

  // No longer a swap disk: a repair takes it out of the swap array and never puts it back.
  EQUAL(TEBODiskAssignToSwap("sdc", 1), 0);
  EQUAL(Text("/etc/teboinfo.conf"), "swap_disks=\"1 2\"\n");
  // The second round starts with the disk already out of the swap array, where a repair could
  // mistake it for a missing member.
  for (int i = 0; i < 2; i++) {
    EQUAL(RAIDSystemGet(&system), 0);
    EQUAL(RAIDSystemRepair(&system, "/dev/sdc"), 0);
    RAIDSystemFree(&system);
  }
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDDiskListSearch(system.swap->disks, "/dev/sdc", nullptr), 0);
  EQUAL(RAIDDiskListSearch(system.root->disks, "/dev/sdc", nullptr), 1);
  RAIDSystemFree(&system);

  // Swap moves from one disk to another, but never leaves all of them.
  EQUAL(TLIBRaidSwapDiskSet(Words("/dev/sdc"), Words("/dev/sda")), 0);
  EQUAL(Text("/etc/teboinfo.conf"), "swap_disks=\"2 3\"\n");
  EQUAL(TEBODiskIsDiskAssignedToSwap("sda"), 0);
  EQUAL(TEBODiskIsDiskAssignedToSwap("/dev/sdc"), 1);
  EQUAL(TLIBRaidSwapDiskSet(nullptr, Words("/dev/sdb /dev/sdc")), -1);
  EQUAL(TLIBRaidSwapDiskSet(nullptr, nullptr), -1);
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDDiskCount(system.swap->disks, RAID_DISK_IN_SYNC), 2);
  EQUAL(RAIDDiskListSearch(system.swap->disks, "/dev/sda", nullptr), 0);
  RAIDSystemFree(&system);

  // Without a stored list it begins with the members.
  Put("/etc/teboinfo.conf", "other=\"yes\"\n");
  EQUAL(TEBODiskAssignToSwap("/dev/sdh", 0), 0);  // on USB
  // The list starts from the swap members sdb and sdc, and sda is appended, which gives 2 3 1. The
  // call for sdh succeeded but added no number.
  EQUAL(TEBODiskAssignToSwap("sda", 0), 0);
  EQUAL(Text("/etc/teboinfo.conf"), "other=\"yes\"\nswap_disks=\"2 3 1\"\n");

  EQUAL(TLIBDiskRemoveFromSysAndSwap("sdc"), 1);
  Shell("mdadm -q /dev/md0 -f /dev/sdb1");
  // Only the failed sdb1 goes, while sdb2 stays as the last swap member. With sda2 added below the
  // swap array has two, yet sda may leave neither array, because sda1 is the last of md0.
  EQUAL(TLIBDiskRemoveFromSysAndSwap("/dev/sdb"), 1);
  EQUAL(TLIBDiskRemoveFromSysAndSwap("/dev/sda"), 0);  // the last one stays
  EQUAL(StatusOf("/dev/md0"), RAID_DEGRADED);

  EQUAL(RAIDAdd("/dev/md1", "/dev/sda2"), 0);
  EQUAL(RAIDRebuildingWait("/dev/md1", RAID_DEGRADED), 0);
  EQUAL(TLIBDiskRemoveFromSysAndSwap("/dev/sda"), 0);
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDDiskCount(system.swap->disks, RAID_DISK_IN_SYNC), 2);  // it stays in both
  unlink("/etc/teboinfo.conf");                                    // without a list every member is a swap disk
  unlink("/run/teboinfo.conf");
  EQUAL(RAIDSystemRepair(&system, "/dev/sda"), 0);
  RAIDSystemFree(&system);
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDDiskCount(system.swap->disks, RAID_DISK_IN_SYNC), 2);
  RAIDSystemFree(&system);

  // Also when two leave at once.
  EQUAL(RAIDAdd("/dev/md0", "/dev/sdb1"), 0);
  EQUAL(RAIDRebuildingWait("/dev/md0", RAID_DEGRADED), 0);
  int left = 0, result;
  // Each child would find another member to rely on if both looked before either removed. Their
  // exit codes are 1 for a disk that was taken out and 0 for one that stayed, so the sum has to be
  // 1.
  for (const char *disk : {"sda", "sdb"})
    if (fork() == 0) _exit(TLIBDiskRemoveFromSysAndSwap(disk));
  while (wait(&result) > 0) left += WEXITSTATUS(result);
  EQUAL(left, 1);
  EQUAL(StatusOf("/dev/md0"), RAID_DEGRADED);
  TLIBCSzListFree(roots);
  TLIBCSzListFree(swaps);
}

KERNEL_TEST("an array with stripes that can't be read any more isn't reshaped: it would hang") {
  const struct {
    int level;
    const char *bad;  // members, each with the same bad stripe
    int result;
  } cases[] = {{RAID_5, "sdb1", 0}, {RAID_5, "sdb1 sdc1", -1}, {RAID_6, "sdb1 sdc1", 0}};
  for (const auto &each : cases) {
    PrepareDisks();
    PTLIBSZLIST devices = MakePartitions("sda sdb sdc sdd sde", 32);
    // sde1 leaves the list but remains as a partition, to be added as the fifth member later.
    TLIBCSzListRemove(devices, 4);
    EQUAL(Create("/dev/md5", each.level, devices, 4), 0);
    EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
    // Marks 8 sectors as bad, 8000 sectors into the data of each member, which is the same stripe
    // on all of them. RAID 5 can rebuild one missing block per stripe and RAID 6 two, so only RAID
    // 5 with two bad members is refused.
    Shell(Format(
        "cd /sys/block/md5/md; for m in %s; do echo $(($(cat dev-$m/offset) + 8000)) 8 > dev-$m/bad_blocks; done",
        each.bad));
    EQUAL(RAIDAdd("/dev/md5", "/dev/sde1"), 0);
    EQUAL(RAIDDevCountChange("/dev/md5", 1), each.result);
    if (each.result == 0) EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
    TLIBCSzListFree(devices);
  }
}

KERNEL_TEST("requests that can't work change nothing") {
  PrepareDisks();
  PTLIBSZLIST devices = MakePartitions("sda sdb sdc", 64);
  const std::string before = Shell("sha256sum /dev/sda1 /dev/sdb1 /dev/sdc1");
  CHECK(Create("/dev/md5", RAID_5, devices, 2) < 0);  // more devices than wanted
  CHECK(Create("/dev/md5", RAID_5, devices, 0) < 0);
  CHECK(Create("/dev/md5", 64, devices, 3) < 0);
  EQUAL(Shell("sha256sum /dev/sda1 /dev/sdb1 /dev/sdc1"), before);
  EQUAL(Create("/dev/md5", RAID_0, devices, 3), 0);
  CHECK(RAIDAdd("/dev/md5", "/dev/sdd") < 0);
  EQUAL(RAIDRemoveDisk("/dev/md5", "/dev/sda1", 1), -1);
  EQUAL(StatusOf("/dev/md5"), RAID_NORMAL);

  // Two processes that take a member each leave one.
  EQUAL(RAIDStop("/dev/md5"), 0);
  EQUAL(Create("/dev/md5", RAID_5, devices, 3), 0);
  EQUAL(RAIDRebuildingWait("/dev/md5", RAID_NORMAL), 0);
  int removed = 0, status;
  // A RAID 5 array of three bears one loss. If both children succeeded it would be crashed, so
  // exactly one may report 1.
  for (const char *member : {"/dev/sda1", "/dev/sdb1"})
    if (fork() == 0) _exit(RAIDRemoveDisk("/dev/md5", member, 1) == 0);
  while (wait(&status) > 0) removed += WEXITSTATUS(status);
  EQUAL(removed, 1);
  EQUAL(StatusOf("/dev/md5"), RAID_DEGRADED);
  Shell("head -c 8M /dev/urandom > /dev/md5 && sync /dev/md5");

  // The file that a reshape has used is the one for the next start, also when the clock was ahead before.
  Shell("mkdir -p /etc/raid/bkp_reshape; touch /etc/raid/bkp_reshape/md5_20990101_000000; cp /sbin/mdadm /opt/");
  // The script passes other calls on to the real mdadm. For a grow or an assembly it notes the
  // backup file, touches it and fails. If both use the same file, uniq counts 2 for its line.
  Put("/sbin/mdadm",
      "#!/bin/bash\n[[ \"$*\" =~ --grow|-A ]] || exec /opt/mdadm \"$@\"\n"
      "[[ \"$*\" =~ --backup-file=([^ ]*) ]] && echo ${BASH_REMATCH[1]} | tee -a /tmp/used | xargs touch\nexit 1\n");
  EQUAL(RAIDDevCountChange("/dev/md5", 1), -1);
  const RAID_ASSEMBLE_INFO assembly = {"/dev/md5", nullptr, 0, devices};
  EQUAL(RAIDAssemble(&assembly), 0);
  EQUAL(Shell("mv /opt/mdadm /sbin/mdadm; uniq -c /tmp/used | grep -c ' 2 '"), "1\n");

  // A disk that was pulled out of an array without redundancy, and an array of a level that only others use.
  Shell(
      "mdadm -qS /dev/md5 && mdadm --zero-superblock /dev/sd[abc]1 && mdadm -qC /dev/md6 -e 1.2 -R -l4 -n3 "
      "/dev/sd[abc]1 --assume-clean 2>&1");
  EQUAL(Create("/dev/md5", RAID_0, Words("/dev/sdd /dev/sde"), 2), 0);
  RAID_LIST *list = nullptr;
  EQUAL(RAIDInfoEnum(&list), 2);
  RAIDListFree(list);
  const std::string port = Shell("readlink -f /sys/block/sdd/device | grep -o 'host[0-9]*' | head -1");
  Shell(
      "mkfs.ext4 -qF /dev/md5 && mkdir /tmp/data && mount /dev/md5 /tmp/data && echo 1 > /sys/block/sdd/device/delete");
  // The status is kept and compared only after the cleanup, so the disk is back and the arrays are
  // stopped whatever it was.
  const int pulled = StatusOf("/dev/md5");
  Shell("umount /tmp/data; mdadm -qS /dev/md5; mdadm -qS /dev/md6; echo '- - -' > /sys/class/scsi_host/" +
        std::string(Trim(port)) + "/scan; while [ ! -b /dev/sdd ]; do sleep 0.1; done");
  EQUAL(pulled, RAID_CRASHED);

  RAID_INFO *info = nullptr;
  // An array that doesn't exist gives 0, while a device that is no array is an error.
  EQUAL(RAIDInfoGet("/dev/md77", &info), 0);
  EQUAL(RAIDInfoGet("/dev/sda", &info), -1);
  EQUAL(TLIBCErrGet(), kErrTooSmall);
  TLIBCSzListFree(devices);
}

TEST("a size limit counts only when root has set it") {
  uint32_t limit;
  EQUAL(RAIDSizeLimitGet(&limit), 0);
  Put("/tmp/volume.abc", "");
  Put("/tmp/volume.-4", "");
  Put("/tmp/volume.9", "");
  // A number alone isn't enough: volume.9 belongs to another user and volume.8 is a link, so
  // neither may count.
  Shell("chown 1000 /tmp/volume.9; ln -s /etc/passwd /tmp/volume.8");
  EQUAL(RAIDSizeLimitGet(&limit), 0);
  Put("/tmp/volume.4", "");
  EQUAL(RAIDSizeLimitGet(&limit), 1);
  // The number in the name times 1048576: 4 gives 4194304.
  EQUAL(limit, 4194304);
}

TEST("a data scrubbing has a marker of its own") {
  char marker[64];
  // The part after /dev/ becomes the suffix, with a dot for each slash in it. A path that leaves
  // no name is an error.
  EQUAL(RAIDGenDataScrubbingFilePath("/dev/vg1/volume_1", marker, sizeof marker), 0);
  EQUAL(marker, "/.scrubbing.vg1.volume_1");
  EQUAL(RAIDGenDataScrubbingFilePath("/dev/md2", marker, sizeof marker), 0);
  EQUAL(marker, "/.scrubbing.md2");
  CHECK(RAIDGenDataScrubbingFilePath("//", marker, sizeof marker) < 0);
}
