/*
 * Changes real spaces on a machine's disks while their volumes hold files: repairs, growth, other
 * levels, lost disks and restarts. Change is the usual path: it asks for the estimated size, runs
 * the task through Do, and then compares the state, the size and the files with what was expected.
 * Refuse and LoseNewDisk cover tasks that have to fail, and Restart puts an array together again
 * from what its disks say. The system's arrays take md0 and md1, so the first array of a space is
 * md2, a name that several tests rely on.
 */
#include <sys/wait.h>
#include <tebosdk/steps/spacechange.h>

#include "tests/served_disk.h"
#include "tests/spacechange/volumes.h"

namespace {

// What the space will have after a task, against what it got: the driver and the group keep a little for themselves.
void CheckPromise(const std::string &path, uint64_t promised) {
  // Read anew, as a record from before the task still has the old size. With 1000 promised, 950
  // passes and 1020 fails: the lower bound leaves room for metadata, the upper one only for
  // rounding.
  SPACE_INFO *space = ReadSpace(path);
  const double ratio = static_cast<double>(space->size) / static_cast<double>(promised);
  TEBOSpaceInfoFree(space);
  if (ratio < 0.9 || ratio > 1.01)
    TestFailed(__FILE__, __LINE__, Format("%s has %g of what was promised", path.c_str(), ratio));
}

// To be called before the task: the estimate starts from the space as the request describes it,
// and that record is out of date once the space has changed.
uint64_t Promise(int task, const SPACE_ADD_DISK_INPUT &request) {
  SPACE_SIZE_ESTIMATE_INPUT input = {};
  input.task = task;
  input.space = request.space;
  input.disks = request.disks;
  input.groups = request.groups;
  uint64_t size = 0;
  EQUAL(TEBOSpaceSizeEstimate(&input, &size, nullptr), 0);
  return size;
}

// What is neither a repair nor a new disk is a change of the level, and only that call needs to be
// told which one.
int Do(int task, const SPACE_ADD_DISK_INPUT &request) {
  if (task == SPACE_TASK_REPAIR) return TEBOSpaceRepair(&request);
  return task == SPACE_TASK_ADD_DISK ? TEBOSpaceExpand(&request) : TEBOSpaceMigrate(&request, task);
}

// Works only on a whole mirror of two disks, since that is the state it expects to find untouched
// afterwards.
void Refuse(const std::string &path, int task, const char *disk) {
  const Words list(disk);
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(path);
  request.disks = list;
  EQUAL(Do(task, request), -1);
  // Read right after the failure, before another call can replace it.
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  TEBOSpaceInfoFree(request.space);
  EQUAL(State(path), "2 2/2 0");
}

// A repair whose disk dies before the copy is complete has repaired nothing.
void LoseNewDisk(const std::string &path, const char *disk) {
  // Needs a mirror that already lacks a disk, and leaves it that way.
  const Words list(Format("/dev/%s", disk).c_str());
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(path);
  request.disks = list;
  // Only this array is slow: it may have to wait for the system's arrays.
  const std::string speed = Format("/sys/block/%s/md/sync_speed_max", path.c_str() + strlen("/dev/"));
  // In KiB per second. The copy has to last long enough for the child to see it in /proc/mdstat.
  Put(speed, "1000");
  // The repair below doesn't return before the copy has ended, so another process has to pull the
  // disk meanwhile.
  const pid_t hand = fork();
  if (hand == 0) {
    // The blank after the name keeps md2 from matching md20. Waiting for "recovery" makes sure
    // that the disk goes during the copy and not before it.
    const std::string pull = Format(
        "until grep -A 3 '^%s ' /proc/mdstat | grep -q 'recovery = '; do sleep 0.1; done; "
        "echo 1 > /sys/block/%s/device/delete",
        path.c_str() + strlen("/dev/"), disk);
    execl("/bin/sh", "sh", "-c", pull.c_str(), nullptr);
    // Reached only if the shell can't be started. It leaves without the parent's exit handlers,
    // and the 1 fails the check of the status.
    _exit(1);
  }
  EQUAL(TEBOSpaceRepair(&request), -1);
  kill(hand, SIGKILL);  // should it still wait, the repair has failed before it began
  int status;
  waitpid(hand, &status, 0);
  // Zero means that the shell pulled the disk and ended by itself; one that was killed while it
  // waited has another status. A child that has already ended keeps its number until waitpid, so
  // the signal can't hit a stranger.
  EQUAL(status, 0);
  // Gives the array back to the system-wide limit, as the next repair would otherwise crawl.
  Put(speed, "system");
  TEBOSpaceInfoFree(request.space);
  EQUAL(State(path), "2 1/2 2");
}

// Needs files from FillFolder on /volume1. The state is that of the space after the task: level,
// members in sync of all slots, and status, so a RAID 5 of three whole disks is "4 3/3 0".
void Change(const std::string &path, int task, const char *disks, const char *state) {
  const Words list(disks);
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(path);
  request.disks = list;
  const uint64_t promised = Promise(task, request);
  if (Do(task, request) != 0) TestFailed(__FILE__, __LINE__, Format("%s fails with 0x%X", disks, TLIBCErrGet()));
  TEBOSpaceInfoFree(request.space);
  EQUAL(State(path), state);
  CheckPromise(path, promised);
  CheckFolder("/volume1");
}

// All starts that the disks tell of.
void Restart(const std::string &path) {
  // The UUID is copied while the array runs, because it is the only thing by which its members are
  // found after the stop.
  SPACE_INFO *space = ReadSpace(path);
  const std::string uuid = space->raids->info->uuid;
  TEBOSpaceInfoFree(space);
  // An array in use can't be stopped, so the volumes go first.
  TEBOVolumeUnmountAll();
  Shell(Format("mdadm -qS %s; udevadm settle; mdadm -A %s --run -u %s 2>&1; udevadm settle", path.c_str(), path.c_str(),
               uuid.c_str()));
  // Has to precede the mounting, which should find the space as it is now. The 1 also means that
  // this works only where there is a single space.
  EQUAL(TEBOSpaceMapFileDump(), 1);
  TEBOVolumeMountAll();
  CheckFolder("/volume1");
}

}  // namespace

KERNEL_TEST(
    "a mirror becomes a RAID 5, grows, becomes a RAID 6 and lives on without two disks, all while it is in use") {
  PrepareDisks();
  MakeSystemArrays();
  // The three refusals come first, while the mirror is still as it was made.
  const std::string path = MakeVolume({"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"});
  Refuse(path, SPACE_TASK_RAID1_TO_RAID5, "/dev/sdb");  // its own
  Refuse(path, SPACE_TASK_ADD_DISK, "/dev/sdd");        // a mirror can't grow that way
  Refuse(path, SPACE_TASK_REPAIR, "/dev/sdd");
  Change(path, SPACE_TASK_RAID1_TO_RAID5, "/dev/sdd", "4 3/3 0");
  // A mirror has no chunks, so the conversion has to choose a size, here 64 KiB.
  EQUAL(Text("/sys/block/md2/md/chunk_size"), "65536\n");
  Change(path, SPACE_TASK_ADD_DISK, "/dev/sde", "4 4/4 0");
  Change(path, SPACE_TASK_RAID5_TO_RAID6, "/dev/sdg", "8 5/5 0");
  Pull("sdb");
  Pull("sdc");
  // A RAID 6 bears the loss of two disks, and 5 - 2 = 3 are left. The files then have to be
  // computed from parity where their blocks are gone.
  EQUAL(State(path), "8 3/5 2");
  CheckFolder("/volume1");
  GiveBack("sdb sdc");
}

KERNEL_TEST(
    "a flexible space on one disk gets a mirror, lives on without the first disk and is healed when that returns") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = MakeVolume({"one disk", SPACE_DEV_VXR, SPACE_REF_VOLUME, 0, 1, "sdb"});
  Change(path, SPACE_TASK_ADD_DISK, "/dev/sdc", "2 2/2 0");
  GiveBitmap("/dev/md2", "1M");
  Shell("mkdir /volume1/old");
  // Written after the mirror got its bitmap, and kept apart from the files that Change checks in
  // /volume1.
  FillFolder("/volume1/old");
  Pull("sdb");
  EQUAL(State(path), "2 1/2 2");
  CheckFolder("/volume1");
  GiveBack("sdb");
  // Meanwhile it was used elsewhere, but for what the array has noted at its beginning.
  Shell("[ -b /dev/sdb5 ] && ! dd if=/dev/urandom of=/dev/sdb5 bs=1M seek=2 conv=fsync 2> /dev/null; udevadm settle");
  Change(path, SPACE_TASK_REPAIR, "/dev/sdb", "2 2/2 0");
  // Now sdb is the only member left to read from. The files are right only if the repair copied
  // everything to it, and not just what changed while it was away.
  Pull("sdc");
  CheckFolder("/volume1");
  CheckFolder("/volume1/old");
  GiveBack("sdc");
  Change(path, SPACE_TASK_REPAIR, "/dev/sdd", "2 2/2 0");
  // With sdb and sdd that makes four disks, and the flexible space turns its mirror into a RAID 5
  // by itself.
  Change(path, SPACE_TASK_ADD_DISK, "/dev/sdc /dev/sde", "4 4/4 0");
}

KERNEL_TEST("a space grows when larger disks have taken the places of all smaller ones") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = MakeVolume({"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"});
  SPACE_INFO *space = ReadSpace(path);
  const uint64_t before = space->size;
  TEBOSpaceInfoFree(space);
  GiveBitmap("/dev/md2", "64M");
  Pull("sdb");
  // The failed repair must leave the mirror fit for the next one, which uses another disk.
  LoseNewDisk(path, "sdd");
  Change(path, SPACE_TASK_REPAIR, "/dev/sde", "2 2/2 0");
  Pull("sdc");
  // The smaller of the two members limits a mirror, so the space can grow only with this second
  // repair.
  Change(path, SPACE_TASK_REPAIR, "/dev/sdg", "2 2/2 0");
  space = ReadSpace(path);
  CHECK(space->size > 5 * before);
  CHECK(Text("/sys/block/md2/md/bitmap/location") != "none\n");  // it was away while the array grew
  TEBOSpaceInfoFree(space);
  GiveBack("sdb sdc sdd");
}

KERNEL_TEST("a pool gets another array, and a volume in it grows over both") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string pool = Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdb sdc"});
  SPACE_CREATE_INPUT volume = {SPACE_REF_VOLUME, SPACE_DEV_RAID};
  CopyText(volume.poolPath, sizeof volume.poolPath, pool);
  CopyText(volume.reference, sizeof volume.reference, "/volume1");
  char path[128];
  EQUAL(TEBOSpaceCreate(&volume, path, sizeof path), 0);
  SPACE_INFO *space = ReadSpace(path);
  EQUAL(TEBOVolumeCreate(space, FS_EXT4), 0);
  TEBOSpaceInfoFree(space);
  FillFolder("/volume1");

  const Words disks("/dev/sdd /dev/sde"), again("/dev/sde /dev/sdg");
  // A 1 asks for a new array, a 0 names one that exists.
  SPACE_MULTI_RAID_ADDDISK_IN target = {1, ""}, system = {0, "/dev/md0"};
  SPACE_MULTI_DISKGROUP_IN second = {again, &target, nullptr}, group = {disks, &target, &second};
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(pool);
  request.groups = &group;
  EQUAL(TEBOSpaceExpand(&request), -1);  // a disk is in two groups
  // Written as a whole, so that the link to the second group is gone too.
  group = {disks, &system, nullptr};
  EQUAL(TEBOSpaceExpand(&request), -1);  // the array isn't the pool's
  group = {disks, &target, nullptr};
  // Asked while the request has only the first group. The call below fails, yet that group's array
  // stays in the pool, so this is the size that the pool must have afterwards.
  const uint64_t promised = Promise(SPACE_TASK_ADD_DISK, request);
  // One group comes in, and the other one doesn't: an array of the system has its name, and keeps it.
  const Words others("/dev/sda /dev/sdg");
  SPACE_MULTI_RAID_ADDDISK_IN taken = {1, "/dev/md1"};
  second = {others, &taken, nullptr};
  group.next = &second;
  EQUAL(TEBOSpaceExpand(&request), -1);
  EQUAL(RAIDIsDetected("/dev/md1"), 1);
  TEBOSpaceInfoFree(request.space);
  CheckPromise(pool, promised);
  {
    const ServedDisk large(8ULL << 30, 4096);  // the group would refuse its blocks
    const char *disk = large.path.c_str();
    // The system's partitions are 1 and 2, as on sda, which makes the data partition number 3. The
    // call below takes a partition and doesn't make one.
    CHECK(PartitionCreate(disk, PARTITION_SYSTEM, nullptr) == 0 && PartitionCreate(disk, PARTITION_DATA, nullptr) == 0);
    const Words device(large.path + "3");
    space = ReadSpace(pool);
    EQUAL(TEBOSpaceExpandByCreateRAID(space, "/dev/md9", RAID_1, device), -1);
    // The array must not be left over when the group refuses it.
    EQUAL(RAIDIsDetected("/dev/md9"), 0);
    TEBOSpaceInfoFree(space);
  }

  // Neither disks nor groups this time: the volume is to take the room that the pool already has.
  request = {};
  request.space = ReadSpace(path);
  // The size of the first array, not of the volume. Only a volume that reaches into the second
  // array can be larger.
  const uint64_t before = request.space->raids->info->size;
  EQUAL(TEBOSpaceExpand(&request), 0);  // over the whole pool
  TEBOSpaceInfoFree(request.space);
  uint64_t size;
  EQUAL(TEBOSpaceDevSizeGet(path, &size), 0);
  CHECK(size > before);
  CheckFolder("/volume1");
}

KERNEL_TEST("a single disk gets a mirror, and another one, and all of them are in use") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = MakeVolume({"one disk", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb"});
  Change(path, SPACE_TASK_ADD_MIRROR, "/dev/sdc", "2 2/2 0");
  Change(path, SPACE_TASK_MORE_MIRRORS, "/dev/sdd", "2 3/3 0");
}

KERNEL_TEST("a mirror takes a disk that is just large enough, and one with larger blocks where no data is in the way") {
  PrepareDisks();
  // Adds 0x300, which is bits 8 and 9. Counted from sda as bit 0, these are sdi and sdj.
  Shell("sed -i 's/0x5f/0x35f/' /etc.defaults/teboinfo.conf");  // also what comes as sdi or sdj is its own
  MakeSystemArrays();
  const std::string path = MakeVolume({"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"});
  Pull("sdc");
  SPACE_INFO *space = ReadSpace(path);
  int layout;
  uint64_t least;
  EQUAL(PartitionLayoutGet(&layout), 0);
  const SPACE_MIN_SIZE_INPUT size = {space, nullptr, &layout};
  EQUAL(TEBOSpaceMinDiskSizeGet(&size, &least), 0);
  TEBOSpaceInfoFree(space);
  // Takes the disk out of the space's array and out of both system arrays, where partition i + 1
  // belongs to md0 or md1. They have to let go before the ServedDisk ends with its block. The last
  // "true" lets steps fail whose array never had the disk.
  const auto lose = [](const ServedDisk &disk) {
    Shell(Format(
        "mdadm -q /dev/md2 -f %s3; mdadm -q /dev/md2 -r %s3; for i in 0 1; do mdadm -q /dev/md$i -f %s$((i + 1)); "
        "mdadm -q /dev/md$i -r %s$((i + 1)); done; true",
        disk.path.c_str(), disk.path.c_str(), disk.path.c_str(), disk.path.c_str()));
  };
  {
    // Exactly the least size that was told, so an estimate that is too low shows up as a failed
    // repair.
    const ServedDisk disk(least, 512);
    Change(path, SPACE_TASK_REPAIR, disk.path.c_str(), "2 2/2 0");
    lose(disk);
  }
  {
    const ServedDisk disk(8ULL << 30, 4096);
    // A file system with blocks of 1 KiB can't work on a disk that only takes 4 KiB at a time, so
    // the repair has to be refused.
    Shell("umount /volume1; mkfs.ext4 -qF -b1024 " + path);
    EQUAL(Ask(path, disk.path, TEBOSpaceRepair), -1);
    // Only the disk itself is listed, so the refusal came before any partition was made.
    EQUAL(Shell("ls " + disk.path + "* | wc -l"), "1\n");
    // The new file system is empty, and Change needs the files again.
    Shell("mkfs.ext4 -qF -b4096 " + path + "; mount " + path + " /volume1");
    FillFolder("/volume1");
    Change(path, SPACE_TASK_REPAIR, disk.path.c_str(), "2 2/2 0");
    // Mounting anew shows that the file system is accepted with the larger blocks, and drops what
    // was cached from before.
    Shell("umount /volume1; mount " + path + " /volume1");
    CheckFolder("/volume1");
    lose(disk);
  }
  GiveBack("sdc");
}

KERNEL_TEST("a group of disks is repaired with a disk that is large enough, and gets another array, also after a cut") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path =
      MakeVolume({"two groups", SPACE_DEV_RAID_GROUP, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc|sde sdg"});
  // The target is taken by value because the group needs a pointer to it that can be written
  // through and stays valid during the call.
  const auto ask = [&path](int task, const char *disk, SPACE_MULTI_RAID_ADDDISK_IN target) {
    const Words disks(disk);
    SPACE_MULTI_DISKGROUP_IN group = {disks, &target, nullptr};
    SPACE_ADD_DISK_INPUT request = {};
    request.space = ReadSpace(path);
    request.groups = &group;
    const int result = Do(task, request);
    TEBOSpaceInfoFree(request.space);
    return result;
  };
  // Tells how many members are missing, so "0" is a whole array.
  const auto members = [](const char *array) { return Shell(Format("cat /sys/block/%s/md/degraded", array)); };
  Pull("sdg");
  // Compared after the refusal: the disk must keep its partition table. A disk without one makes
  // sfdisk fail, which is fine here as long as the text stays the same.
  const std::string before = Shell("sfdisk -d /dev/sdd 2>&1 || true");
  EQUAL(ask(SPACE_TASK_REPAIR, "/dev/sdd", {0, "/dev/md3"}), -1);
  EQUAL(Shell("sfdisk -d /dev/sdd 2>&1 || true"), before);
  GiveBack("sdg");
  EQUAL(ask(SPACE_TASK_REPAIR, "/dev/sdg", {0, "/dev/md3"}), 0);
  EQUAL(members("md3"), "0\n");

  // The process ends when the new array is there, but not yet in the space's volume group.
  Shell("rm /sbin/vgextend");
  Put("/sbin/vgextend", "#!/bin/sh\nread worker < /tmp/worker; kill -9 $worker; exit 1\n");
  // The process that gets killed has to be a child, or the test would end with it.
  const pid_t worker = fork();
  if (worker == 0) {
    Put("/tmp/worker", std::to_string(getpid()) + '\n');
    _exit(ask(SPACE_TASK_ADD_DISK, "/dev/sdd", {1, ""}) == 0 ? 0 : 1);
  }
  int status;
  waitpid(worker, &status, 0);
  // An end by signal proves that the script was reached, and so that the array was already made.
  CHECK(WIFSIGNALED(status));
  Shell("ln -sf lvm /sbin/vgextend");
  const auto arrays = [] { return std::string(Trim(Shell("vgs --noheadings -o pv_count vg1000"))); };
  EQUAL(arrays(), "2");
  CHECK(TEBOSpaceMapFileDump() == 1);
  SPACE_ADD_DISK_INPUT request = {};
  request.space = ReadSpace(path);
  // Finds the array that the killed process left behind and takes it into the group, which goes
  // from 2 to 3.
  EQUAL(TEBOSpaceExpandUnalloc(&request), 0);
  TEBOSpaceInfoFree(request.space);
  EQUAL(arrays(), "3");
  CheckFolder("/volume1");
}

KERNEL_TEST("an unused space becomes a volume, and stays unused when its layers can't be made") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = Create({"unused", SPACE_DEV_RAID, SPACE_REF_UNUSED, RAID_1, 0, "sdb sdc"});
  const SPACE_UNUSED_DEPLOY_INPUT request = {path.c_str(), "/volume3", nullptr, SPACE_REF_VOLUME};
  const auto reference = [&path] {
    SPACE_INFO *space = ReadSpace(path);
    const std::string text = Format("%d %s", space->referenceType, space->reference);
    TEBOSpaceInfoFree(space);
    return text;
  };
  char device[128];
  // A directory in the place of the lock file can't be opened for writing, so the layers can't be
  // made.
  Shell("rm -f /tmp/vspace_layer.lock; mkdir /tmp/vspace_layer.lock");
  EQUAL(TEBOSpaceUnusedRAIDDeploy(&request, device, sizeof device), -1);
  EQUAL(reference(), "16 @unused");
  Shell("rmdir /tmp/vspace_layer.lock");
  EQUAL(TEBOSpaceUnusedRAIDDeploy(&request, device, sizeof device), 0);
  EQUAL(reference(), "1 /volume3");
  // Refused because the space is a volume by now.
  EQUAL(TEBOSpaceUnusedRAIDDeploy(&request, device, sizeof device), -1);
  EQUAL(TEBOSpaceUnusedRAIDUnDeploy(&request, device, sizeof device), 0);
  EQUAL(reference(), "16 @unused");
}

KERNEL_TEST("a volume with another level starts beside the disks that it had before") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = MakeVolume({"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"});
  // The pulled disk returns before the repair, so it is there with its old record of the array
  // while another disk takes its place. The level in the state tells which result to expect: a
  // mirror of two or a RAID 5 of three.
  const auto replace = [&path](const char *disk, const char *another) {
    Pull(disk);
    GiveBack(disk);
    Change(path, SPACE_TASK_REPAIR, another, State(path).starts_with("2") ? "2 2/2 0" : "4 3/3 0");
  };
  replace("sdc", "/dev/sdd");
  Change(path, SPACE_TASK_RAID1_TO_RAID5, "/dev/sde", "4 3/3 0");
  // The former disk still carries the array's UUID, by which the members are looked up. It must
  // not be taken for one of them.
  Restart(path);
  replace("sdd", "/dev/sdc");
  Change(path, SPACE_TASK_RAID5_TO_RAID6, "/dev/sdg", "8 4/4 0");
  Restart(path);
}

KERNEL_TEST("a larger volume starts beside its former disks, and has forgotten none of them while it lacked one") {
  PrepareDisks();
  MakeSystemArrays();
  const std::string path = MakeVolume({"a mirror", SPACE_DEV_RAID, SPACE_REF_VOLUME, RAID_1, 0, "sdb sdc"});
  EQUAL(RAIDRemoveDisk(path.c_str(), "/dev/sdb3", 1), 0);
  Change(path, SPACE_TASK_REPAIR, "/dev/sde", "2 2/2 0");
  EQUAL(RAIDRemoveDisk(path.c_str(), "/dev/sdc3", 1), 0);
  // The mirror lacks a disk at this point, so the records on former disks have to stay: sdb3 can
  // still be read below.
  EQUAL(RAIDSBCleanFormer(path.c_str()), 0);
  RAID_SB sb;
  EQUAL(RAIDSBGet("/dev/sdb3", &sb), 1);
  Change(path, SPACE_TASK_REPAIR, "/dev/sdg", "2 2/2 0");
  // Both former disks are still attached, with records from when the array was smaller.
  Restart(path);
}
