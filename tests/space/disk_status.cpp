/*
 * Checks what the library says about single disks: which space they serve, where they sit, how
 * much of them can be used, and whether they join a space whole or by a partition. Except in the
 * last test, the spaces and arrays are records built in memory, while the places of the disks come
 * from settings and sysfs files that PutBays writes. The last test prepares real disks and reads
 * real arrays. Tables hold the cases, and each row gives the input with the full expected answer.
 */
#include <tebosdk/disk.h>
#include <tebosdk/space.h>

#include "tests/copy/copy_test.h"
#include "tests/ebox/expansion_units.h"
#include "tests/space/system_arrays.h"

namespace {

// Bays sda to sdd, USB sde, and an eSATA port at which the disks of expansion units are.
void PutBays() {
  // Each mask has one bit per disk letter, starting with sda: 0xf is sda to sdd, 0x10 is sde, and
  // 0x60 is sdf and sdg.
  Put("/etc.defaults/teboinfo.conf",
      "supportraid=\"yes\"\ninternalportcfg=\"0xf\"\nusbportcfg=\"0x10\"\nesataportcfg=\"0x60\"\nmaxdisks=\"4\"\n");
  // An empty file system over /sys/class makes it possible to write files there. Each of the two
  // hosts then lists the disks of one unit: sdfa and sdfb, and sdga.
  Shell("mount -t tmpfs class /sys/class");
  Put("/sys/class/scsi_host/host6/tebo_pm_info", "tebo_device_list=\"/dev/sdfa,/dev/sdfb\"\n");
  Put("/sys/class/scsi_host/host7/tebo_pm_info", "tebo_device_list=\"/dev/sdga\"\n");
}

// An array of these members: "sda3 sdb3!", where '!' marks one that is lost.
RAID_INFO *ArrayOf(std::string_view members) {
  RAID_INFO *raid = RAIDInfoAlloc();
  for (std::string_view member : Split(members)) {
    RAID_DISK *disk = RAIDDiskListAlloc();
    // Without a '!' find gives npos, and substr keeps the whole name, so name and member are
    // equal. "sdb3!" becomes "sdb3", differs, and is marked faulty.
    const std::string_view name = member.substr(0, member.find('!'));
    CopyText(disk->path, sizeof disk->path, "/dev/" + std::string(name));
    disk->status = name == member ? RAID_DISK_IN_SYNC : RAID_DISK_FAULTY;
    RAIDDiskListPush(&raid->disks, disk);
  }
  return raid;
}

void AddSpace(SPACE_INFO **list, int type, const char *path, const char *pool, const char *reference,
              const char *members) {
  SPACE_INFO *space = TEBOSpaceInfoAlloc();
  space->referenceType = type;
  space->deviceType = SPACE_DEV_RAID;
  CopyText(space->path, sizeof space->path, path);
  CopyText(space->poolPath, sizeof space->poolPath, pool);
  CopyText(space->reference, sizeof space->reference, reference);
  EQUAL(RAIDListPush(&space->raids, ArrayOf(members)), 0);
  // The space with its array now belongs to the list, and the tests free just that.
  TEBOSpaceInfoPush(list, space);
}

// Blanks stand only between the items, and an empty list gives an empty text.
std::string Joined(PTLIBSZLIST list) {
  std::string text;
  for (int i = 0; i < list->count; i++) text.append(i ? " " : "").append(list->items[i]);
  return text;
}

}  // namespace

TEST("a disk tells which space it serves, and what is wrong with it there and in the system") {
  PutBays();
  SPACE_INFO *spaces = nullptr;
  AddSpace(&spaces, SPACE_REF_VOLUME, "/dev/md2", "/dev/md2", "/volume1", "sda3 sdb3 sdc3!");
  // The LUN comes before its pool in the list and has the same disks. The answer for these disks
  // must be the pool all the same, so the order can't decide.
  AddSpace(&spaces, SPACE_REF_ISCSI, "/dev/vg1/iscsi_0", "/dev/vg1", "LUN-1", "sdfa sdfb!");
  AddSpace(&spaces, SPACE_REF_POOL, "/dev/vg1", "/dev/vg1", "/dev/vg1", "sdfa sdfb!");
  AddSpace(&spaces, SPACE_REF_SSD_CACHE, "/dev/md4", "/dev/md4", "a:b", "sdga");
  // sdb is lost from the first array but works in the second, so it is both in the system and
  // damaged there. sdc is in neither, which counts as damaged only, while the unused sdd gets no
  // flag.
  const RAID_SYSTEM system = {ArrayOf("sda1 sdb1!"), ArrayOf("sda2 sdb2")};
  const struct {
    const char *disk;
    int status, referenceType;
    const char *space;
  } cases[] = {
      {"/dev/sda", SPACE_DISK_USED | SPACE_DISK_IN_SYSTEM, SPACE_REF_VOLUME, "/volume1"},
      {"/dev/sdb", SPACE_DISK_USED | SPACE_DISK_IN_SYSTEM | SPACE_DISK_SYSTEM_DAMAGED, SPACE_REF_VOLUME, "/volume1"},
      {"/dev/sdc", SPACE_DISK_USED | SPACE_DISK_FAULTY | SPACE_DISK_SYSTEM_DAMAGED, SPACE_REF_VOLUME, "/volume1"},
      {"/dev/sdd", 0, 0, ""},
      {"/dev/sdfa", SPACE_DISK_USED, SPACE_REF_POOL, "/dev/vg1"},  // units carry no system
      {"/dev/sdfb", SPACE_DISK_USED | SPACE_DISK_FAULTY, SPACE_REF_POOL, "/dev/vg1"},
      {"/dev/sdga", SPACE_DISK_USED, SPACE_REF_SSD_CACHE, "/dev/md4"},
  };
  // One record serves all cases, so a flag or name that a call fails to reset shows up in the
  // next: sdd must come out empty after sdc.
  SPACE_DISK_STATUS status;
  for (const auto &each : cases) {
    const SPACE_DISK_STATUS_INPUT request = {each.disk, &system, spaces};
    EQUAL(TEBOSpaceDiskStatusGet(&request, &status), 0);
    EQUAL(status.disk, each.disk);
    EQUAL(status.status, each.status);
    EQUAL(status.referenceType, each.referenceType);
    EQUAL(status.space, each.space);
  }
  // Without spaces only the system's flags are left. Without a disk there is nothing to answer,
  // and the call fails.
  const SPACE_DISK_STATUS_INPUT alone = {"/dev/sda", &system, nullptr}, nothing = {nullptr, &system, spaces};
  EQUAL(TEBOSpaceDiskStatusGet(&alone, &status), 0);
  EQUAL(status.status, SPACE_DISK_IN_SYSTEM);
  EQUAL(TEBOSpaceDiskStatusGet(&nothing, &status), -1);

  // Where people see groups, a space is known by its path.
  Shell("echo 'supportraidgroup=\"yes\"' >> /etc.defaults/teboinfo.conf");
  // The system may be left out. The same disk gave "/volume1" before the setting and gives
  // "/dev/md2" now.
  const SPACE_DISK_STATUS_INPUT grouped = {"/dev/sda", nullptr, spaces};
  EQUAL(TEBOSpaceDiskStatusGet(&grouped, &status), 0);
  EQUAL(status.space, "/dev/md2");
  TEBOSpaceInfoFree(spaces);
  // The two system arrays were never in a space, so they are freed by themselves.
  RAIDInfoFree(system.root);
  RAIDInfoFree(system.swap);
}

TEST("disks are told apart by where they are") {
  PutBays();
  const struct {
    const char *disks;
    int container;
    const char *internal, *unit;
  } cases[] = {
      {"/dev/sda /dev/sdc", SPACE_CONTAINER_INTERNAL, "/dev/sda /dev/sdc", ""},
      {"/dev/sdfa /dev/sdfb", SPACE_CONTAINER_EUNIT, "", "/dev/sdfa /dev/sdfb"},
      {"/dev/sdfa /dev/sdga", SPACE_CONTAINER_MIXED, "", "/dev/sdfa /dev/sdga"},
      {"/dev/sdfa /dev/sda /dev/sde", SPACE_CONTAINER_MIXED, "/dev/sda", "/dev/sdfa"},  // a USB disk is neither
  };
  for (const auto &each : cases) {
    const Words disks(each.disks);
    SPACE_DISK_CONTAINER places;
    EQUAL(TEBOSpaceDiskListContainerType(disks, &places), 0);
    EQUAL(places.container, each.container);
    // Two units count as crossing, too: sdfa and sdga are both outside but not in the same one.
    EQUAL(TEBOSpaceIsCrossEBox(disks), each.container == SPACE_CONTAINER_MIXED);
    PTLIBSZLIST internal = TLIBCSzListAlloc(4), unit = TLIBCSzListAlloc(4);
    EQUAL(TEBOSpaceDiskListSplitByLoc(disks, &internal, &unit), 0);
    EQUAL(Joined(internal), each.internal);
    EQUAL(Joined(unit), each.unit);
    // An array is no disk, so the split fails. It comes last, after the lists have been compared.
    EQUAL(TEBOSpaceDiskListSplitByLoc(Words("/dev/md2"), &internal, &unit), -1);
    TLIBCSzListFree(internal);
    TLIBCSzListFree(unit);
  }
}

TEST("old superblocks limit the size of disks, and disks of expansion units are used whole") {
  const struct {
    // The minor version 90 stands for superblocks 0.90, which limit a disk to 2 TiB, written as
    // 2ULL << 40; 0 means no limit. In a mixed space the array's number decides: 100 still uses a
    // partition, 101 the whole disk.
    int deviceType, minorVersion, number;
    uint64_t most;
    int partition;
  } cases[] = {
      {SPACE_DEV_VXR, 90, 2, 0, DATA_PART_LOGICAL},
      {SPACE_DEV_RAID, 90, 2, 2ULL << 40, DATA_PART_PRIMARY},
      {SPACE_DEV_RAID, 2, 2, 0, DATA_PART_PRIMARY},
      {SPACE_DEV_EUNIT_RAID, 90, 101, 2ULL << 40, DATA_PART_WHOLE_DISK},
      {SPACE_DEV_MIXED_RAID, 90, 100, 2ULL << 40, DATA_PART_PRIMARY},
      {SPACE_DEV_MIXED_RAID, 90, 101, 2ULL << 40, DATA_PART_WHOLE_DISK},
      {SPACE_DEV_RAID_GROUP, 90, 2, 0, DATA_PART_PRIMARY},
  };
  for (const auto &each : cases) {
    RAID_INFO raid = {each.number};
    raid.majorVersion = each.minorVersion == 90 ? 0 : 1;
    raid.minorVersion = each.minorVersion;
    RAID_LIST raids = {&raid};
    SPACE_INFO space = {};
    space.deviceType = each.deviceType;
    space.raids = &raids;
    // 7 is no expected answer, so a call that succeeds without writing a size is noticed.
    uint64_t bytes = 7;
    EQUAL(TEBOSpaceMaxDiskSizeGet(&space, &bytes), 0);
    EQUAL(bytes, each.most);
    int type;
    EQUAL(TEBOSpaceDiskDataPartitionTypeGet(each.deviceType, &raid, &type), 0);
    EQUAL(type, each.partition);
  }
  int type;
  // A mixed space can't be judged without its array, so a null one is an error here.
  EQUAL(TEBOSpaceDiskDataPartitionTypeGet(SPACE_DEV_MIXED_RAID, nullptr, &type), -1);
}

TEST("a disk that holds less than the members of an array is told to be too small") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  MountNew("ext4", "/tmp/disk", "100M");
  // findmnt tells which device is behind the mount, and that device of 100 MiB is the disk to be
  // judged.
  const Words disks(std::string(Trim(Shell("findmnt -no SOURCE /tmp/disk"))).c_str());
  // An array needs room beside its data, so 100 MiB per member don't fit on a disk of 100 MiB, but
  // 99 do. For a cache the limit is 1 MiB lower.
  const struct {
    int type, mebibytes, isTooSmall;
  } cases[] = {{SPACE_REF_VOLUME, 99, 0},
               {SPACE_REF_VOLUME, 100, 1},
               {SPACE_REF_SSD_CACHE, 98, 0},
               {SPACE_REF_SSD_CACHE, 99, 1}};
  for (const auto &[type, mebibytes, isTooSmall] : cases) {
    RAID_INFO raid = {101, "/dev/md101"};
    raid.componentSize = uint64_t(mebibytes) << 20;
    RAID_LIST raids = {&raid};
    SPACE_INFO space = {};
    space.deviceType = SPACE_DEV_EUNIT_RAID;
    space.referenceType = type;
    space.raids = &raids;
    // The answer is 1 for a disk that is too small and 0 for one that will do, which is the
    // opposite of what the name suggests.
    EQUAL(TEBOSpaceDiskIsSizeEnough(&space, disks), isTooSmall);
  }
}

KERNEL_TEST("disks of an expansion unit join a space whole, others of the same space get partitions") {
  PrepareDisks();
  MakeSystemArrays();
  const int level = RAID_1;
  // Prepares one disk and returns the path by which it would join an array. The call allocates the
  // list of paths, which is freed here once its text is taken.
  const auto prepare = [&level](int deviceType, const char *disk, const SPACE_INFO *space, const RAID_INFO *raid) {
    const Words disks(disk);
    SPACE_DISK_INPUT request = {0, deviceType, disks};
    request.level = &level;
    request.space = space;
    request.raid = raid;
    PTLIBSZLIST paths = nullptr;
    EQUAL(TEBOSpaceDiskInit(&request, &paths, nullptr), 0);
    const std::string text = Joined(paths);
    TLIBCSzListFree(paths);
    return text;
  };
  EQUAL(prepare(SPACE_DEV_EUNIT_RAID, "/dev/sdf", nullptr, nullptr), "/dev/sdf");
  // A disk used whole must not have been given partitions. ls fails when it finds none, hence the
  // "|| true".
  EQUAL(Shell("ls /dev/sdf?* 2> /dev/null || true"), "");
  EQUAL(prepare(SPACE_DEV_RAID, "/dev/sde", nullptr, nullptr), "/dev/sde3");
  // Puts real arrays on both results, so the mixed space below has a member of each sort.
  MakeMirror("/dev/md101", "/dev/sdf", 16);
  MakeMirror("/dev/md2", "/dev/sde3", 16);

  // The links of the list are on the stack; only the two arrays that Read returned are freed at
  // the end.
  RAID_LIST unit = {Read("/dev/md101")}, both = {Read("/dev/md2"), &unit};
  SPACE_INFO space = {"/dev/vg1", "/dev/vg1", "/dev/vg1"};
  space.deviceType = SPACE_DEV_MIXED_RAID;
  space.raids = &both;
  // The new disk is as large as the unit's, which has no partition to go by.
  EQUAL(prepare(SPACE_DEV_MIXED_RAID, "/dev/sdb", &space, both.info), "/dev/sdb3");
  // The array that the disk is meant for decides, not its bay: sdc goes whole into the unit's
  // md101, while sdb got a partition for md2.
  EQUAL(prepare(SPACE_DEV_MIXED_RAID, "/dev/sdc", &space, unit.info), "/dev/sdc");
  RAIDInfoFree(unit.info);
  RAIDInfoFree(both.info);
}
