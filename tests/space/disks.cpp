/*
 * Drives disk preparation, size checks and array membership on partitions, md arrays and a mounted
 * file system. The first two cases describe a space by hand: Read takes a snapshot of an array, a
 * RAID_LIST links such snapshots, and Describe hangs the chain into a SPACE_INFO that requests and
 * queries point to. TEBOSpaceDiskInit turns a request into a list of partitions, which Show
 * shortens to text for comparing. Each case starts with PrepareDisks, and the snapshots are freed
 * apart from the space, which merely points to them.
 */
#include <tebosdk/disk.h>
#include <tebosdk/space.h>

#include "tests/ebox/expansion_units.h"
#include "tests/space/system_arrays.h"

namespace {

// "5:bceg 6:eg"
std::string Show(const SPACE_PARTITION_LIST *list) {
  std::string text;
  for (; list; list = list->next) {
    text += Format("%s%d:", text.empty() ? "" : " ", list->number);
    // Skipping strlen("/dev/sd") = 7 characters turns "/dev/sdb" into "b", so each path has to
    // begin with that prefix.
    for (int i = 0; i < list->disks->count; i++) text += list->disks->items[i] + strlen("/dev/sd");
  }
  return text;
}

// A space on one array, as the registry would describe it.
SPACE_INFO Describe(RAID_LIST *raid, int deviceType) {
  // Fields that aren't set here stay zero or null, so a caller sets a status itself. The raid
  // chain is linked, not copied, and has to outlive the result.
  SPACE_INFO space = {"/dev/vg1000/lv", "/volume1", "/dev/vg1000/lv"};
  space.deviceType = deviceType;
  space.referenceType = SPACE_REF_VOLUME;
  space.protection = deviceType == SPACE_DEV_VXR;
  space.raids = raid;
  return space;
}

}  // namespace

KERNEL_TEST("disks of different sizes are prepared for a flexible space, which grows without losing anything") {
  PrepareDisks();
  MakeSystemArrays();
  const Words mixed("/dev/sdb /dev/sdc /dev/sde /dev/sdg");
  SPACE_DISK_INPUT request = {1, SPACE_DEV_VXR, mixed};
  SPACE_PARTITION_LIST *list = nullptr;
  PTLIBSZLIST paths = nullptr;
  EQUAL(TEBOSpaceDiskInit(&request, &paths, &list), 0);
  EQUAL(Show(list), "5:bceg 6:eg");
  // One path for each partition: four with number 5 and two with number 6.
  EQUAL(paths->count, 6);
  for (int i = 0; i < paths->count; i++) CHECK(access(paths->items[i], F_OK) == 0);
  TLIBCSzListFree(paths);
  RAID_SYSTEM system;
  int inSystem;
  EQUAL(RAIDSystemGet(&system), 0);
  EQUAL(RAIDSystemDiskStatusGet(&system, "/dev/sde", &inSystem), 1);
  RAIDSystemFree(&system);
  TEBOSpacePartitionListFree(list);

  // An array on the two large disks, which ends behind the small ones. They can't help it, but the room behind it is used.
  const int layout = 8;
  for (const char *disk : {"/dev/sde", "/dev/sdg"}) EQUAL(PartitionLogicalCreate(disk, &layout, 5, 9 << 20, 0xfd), 0);
  MakeMirror("/dev/md2", "/dev/sde5 /dev/sdg5", 64);
  Shell("mkfs.ext4 -q /dev/md2 && mkdir -p /tmp/data && mount /dev/md2 /tmp/data");
  FillFolder("/tmp/data");
  RAID_LIST raid = {Read("/dev/md2")};
  const SPACE_INFO space = Describe(&raid, SPACE_DEV_VXR);
  const Words small("/dev/sdb");
  // Assigning a whole new value also clears the members that aren't listed, so space has to be set
  // after this and not before.
  request = {1, SPACE_DEV_VXR, small};
  request.space = &space;
  list = nullptr;
  EQUAL(TEBOSpaceDiskInit(&request, nullptr, &list), 0);
  // The request names only sdb, yet the list holds partitions on sde and sdg, the disks that are
  // in the space already.
  EQUAL(Show(list), "6:eg");
  TEBOSpacePartitionListFree(list);
  CheckFolder("/tmp/data");
  EQUAL(Shell("ls /dev/sde?*"), "/dev/sde1\n/dev/sde2\n/dev/sde3\n/dev/sde5\n/dev/sde6\n");

  // The new partitions are the ones that no array uses.
  list = nullptr;
  // sde6 and sdg6 have the same number and make one entry, hence 1 and not 2. sde5 is left out
  // because md2 runs on it.
  EQUAL(TEBOSpaceVXRUnusedPartitionGet(&space, Words("/dev/sde5 /dev/sde6 /dev/sdg6 /dev/sdb5"), &list), 1);
  EQUAL(Show(list), "6:eg");
  TEBOSpacePartitionListFree(list);

  // What the space needs of a disk.
  uint64_t bytes;
  const SPACE_MIN_SIZE_INPUT size = {&space, nullptr, &layout};
  EQUAL(TEBOSpaceMinDiskSizeGet(&size, &bytes), 0);
  // The suffix makes the shift 64 bits wide; 9 << 30 doesn't fit an int.
  CHECK(bytes > 9ULL << 30 && bytes < 10ULL << 30);
  // There are three answers: 1 for enough, 0 for not enough and -1 for an error. A plain truth
  // test would take the error for a yes.
  EQUAL(TEBOSpaceDiskIsSizeEnough(&space, small), 1);
  EQUAL(TEBOSpaceDiskIsSizeEnough(&space, Words("/dev/sde")), 0);
  EQUAL(TEBOSpaceDiskIsSizeEnough(&space, Words("/dev/sdy")), -1);

  // A disk of one of its arrays carries that one's superblock, which is not that of the array that lacks a disk.
  MakeMirror("/dev/md3", "/dev/sdb5", 64);
  // mdadm removes a member only once it has failed, so the order counts, and && stops at the first
  // step that goes wrong.
  Shell("mdadm -q /dev/md2 -f /dev/sdg5 && udevadm settle && mdadm -q /dev/md2 --remove /dev/sdg5");
  // md2 is read again because the first snapshot still shows it with both disks. The chain starts
  // with md3, so the array that lacks a disk is the second one.
  RAID_LIST lacking = {Read("/dev/md2")}, both = {Read("/dev/md3"), &lacking};
  SPACE_INFO degraded = Describe(&both, SPACE_DEV_VXR);
  degraded.status = SPACE_STATUS_DEGRADED;
  const SPACE_DISK_STATUS_INPUT member = {"/dev/sdb", nullptr, &degraded};
  SPACE_DISK_STATUS status;
  EQUAL(TEBOSpaceDiskStatusGet(&member, &status), 0);
  EQUAL(status.status, SPACE_DISK_USED);
  EQUAL(TEBOSpaceDiskIsSizeEnough(&degraded, Words("/dev/sdc")), 1);
  // sdg has just left md2 and is still refused, while sdc, which is in neither array, is accepted.
  EQUAL(TEBOSpaceDiskIsSizeEnough(&degraded, Words("/dev/sdg")), 0);
  Shell("umount /tmp/data");
  for (RAID_INFO *array : {raid.info, lacking.info, both.info}) RAIDInfoFree(array);
}

KERNEL_TEST("a disk of a running array is not partitioned for another space") {
  PrepareDisks();
  MakeSystemArrays();
  const Words two("/dev/sdb /dev/sde"), more("/dev/sdc /dev/sdb"), one("/dev/sdd");
  const int level = RAID_1;
  SPACE_DISK_INPUT request = {0, SPACE_DEV_RAID, two};
  request.level = &level;
  SPACE_PARTITION_LIST *list = nullptr;
  EQUAL(TEBOSpaceDiskInit(&request, nullptr, &list), 0);
  EQUAL(Show(list), "3:be");
  // The size is kept here because the list is freed long before the last comparison with it.
  uint64_t start, size = list->size;
  uint32_t type;
  EQUAL(RCPartitionConfigs(3, "/dev/sdb", &start, &type), size);
  // The partition on sde is longer than the size in the list by more than 3 << 20 = 3145728. The
  // cast keeps the comparison signed; otherwise a negative result would count as a huge number and
  // pass.
  CHECK(RCPartitionConfigs(3, "/dev/sde", &start, &type) > (3 << 20) + static_cast<int64_t>(size));
  TEBOSpacePartitionListFree(list);
  MakeMirror("/dev/md2", "/dev/sdb3 /dev/sde3", 64);
  // sdc comes before sdb in the request, so its table shows whether anything was written before
  // sdb was found to be in use. If sfdisk fails on sdc, its message becomes part of the text, and
  // "|| true" hides the exit code.
  const std::string before = Shell("sfdisk -d /dev/sdb; sfdisk -d /dev/sdc 2>&1 || true");
  for (const int deviceType : {SPACE_DEV_RAID, SPACE_DEV_VXR}) {
    // The new value clears level, which is why it is set again in each round.
    request = {1, deviceType, more};
    request.level = &level;
    list = nullptr;
    EQUAL(TEBOSpaceDiskInit(&request, nullptr, &list), -1);
    EQUAL(TLIBCErrGet(), kErrDiskInSpace);
  }
  EQUAL(Shell("sfdisk -d /dev/sdb; sfdisk -d /dev/sdc 2>&1 || true"), before);

  // A new disk gets a partition like that of a similar one.
  RAID_LIST raid = {Read("/dev/md2")};
  const SPACE_INFO space = Describe(&raid, SPACE_DEV_RAID);
  request = {0, SPACE_DEV_RAID, one};
  request.level = &level;
  request.space = &space;
  EQUAL(TEBOSpaceDiskInit(&request, nullptr, &list), 0);
  EQUAL(list->size, size);
  // sdd gets the size that sdb has, not the longer one of sde.
  EQUAL(RCPartitionConfigs(3, "/dev/sdd", &start, &type), size);
  TEBOSpacePartitionListFree(list);
  RAIDInfoFree(raid.info);
}

KERNEL_TEST("a third disk mirrors the system, also where the system arrays were made for two") {
  PrepareDisks();
  Shell("echo 'maxsysraiddisks=\"4\"' >> /etc.defaults/teboinfo.conf");
  Put("/etc/teboinfo.conf", "swap_disks=\"1 2 3\"\n");
  for (const char *disk : {"/dev/sda", "/dev/sdb"}) EQUAL(PartitionCreate(disk, PARTITION_SYSTEM, nullptr), 0);
  MakeMirror("/dev/md0", "/dev/sda1 /dev/sdb1", 16);
  MakeMirror("/dev/md1", "/dev/sda2 /dev/sdb2", 16);
  EQUAL(TEBOSpaceDiskSysPartitionCreateAndJoin(Words("/dev/sdc"), 10), 0);
  for (const char *path : {"/dev/md0", "/dev/md1"}) {
    // Three disks in an array with four places leave it degraded for good, so waiting for the
    // normal state alone would not do.
    EQUAL(RAIDRebuildingWait(path, RAID_NORMAL | RAID_DEGRADED), 0);
    RAID_INFO *raid = Read(path);
    EQUAL(RAIDDiskCount(raid->disks, RAID_DISK_IN_SYNC), 3);
    EQUAL(raid->raidDisks, 4);
    RAIDInfoFree(raid);
  }

  // The arrays of data are never left without a disk that way.
  MakeMirror("/dev/md2", "/dev/sdd", 16);
  EQUAL(RAIDDevCountChange("/dev/md2", 1), -1);
  // The -1 alone would not show that the array was left as it was.
  EQUAL(StatusOf("/dev/md2"), RAID_NORMAL);
}

KERNEL_TEST("an array in an expansion unit is a volume, and one of somebody's own disks is none") {
  PrepareDisks();
  MakeMirror("/dev/md102", "/dev/sdf", 64);
  MakeMirror("/dev/md127", "/dev/sdh", 64);
  Shell("wipefs -qa /dev/md102 /dev/md127");  // groups of earlier cases lie there, too
  // Before the ports are known neither array counts. Afterwards the result is 1, for md102, and
  // md127 still doesn't count.
  EQUAL(TEBOSpaceMapFileDump(), 0);
  PutExpansionPorts();
  for (const char *disks : {"/dev/sdf", ""}) {  // also while the unit doesn't answer
    PutChip(5, disks, "deviceid=\"3726\"\nEMID=\"0\"\nUnique=\"EU5\"\n");
    EQUAL(TEBOSpaceMapFileDump(), 1);
    SPACE_INFO *space = nullptr;
    EQUAL(TEBOSpaceInfoGet("/dev/md102", &space), 1);
    EQUAL(space->reference, "/volumeX2");
    TEBOSpaceInfoFree(space);
  }
}
