/*
 * Takes real kernel arrays and volume groups through the life of a space: create, list, fill with
 * files, restart, compare, delete. Each Kind row joins a request to the path and arrays that must
 * come out of it, and LiveAndDieAll prepares the disks once before handing the chosen rows to
 * LiveAndDie. The rows share these disks, so each must end with no array but md0 and md1, or the
 * next can't be created. LiveOnOnlyDisk covers the case without arrays and tears down that shared
 * setup.
 */
#include "tests/space/requests.h"

namespace {

struct Kind : RequestedSpace {
  // For a pool ExpectedListing writes out the paths itself and doesn't read path. The names in
  // arrays must stand in the order in which the library lists them.
  const char *path, *arrays;
  bool isSample;  // also tried in a plain run: the others take "make test-faults"
};

// Flattens the list into one string, so that a single comparison covers number, order and content.
// No spaces give "", and a status shows up only when it isn't 0, which makes an unhealthy space
// differ from the expected text.
std::string Listing() {
  SPACE_INFO *spaces = nullptr;
  if (TEBOSpaceInfoEnum(SPACE_REF_ALL, &spaces) < 0) TestFailed(__FILE__, __LINE__, "the spaces can't be listed");
  std::string text;
  for (const SPACE_INFO *space = spaces; space; space = space->next) {
    text += Format("%s%s: %s, type %d on", text.empty() ? "" : "; ", space->path, space->reference, space->deviceType);
    for (const RAID_LIST *node = space->raids; node; node = node->next) text += Format(" md%d", node->info->number);
    if (space->status != 0) text += Format(", status %d", space->status);
  }
  TEBOSpaceInfoFree(spaces);
  return text;
}

// A pool is expected after the volumes and the LUN inside it, and all four lines name the same
// arrays. The LUN's byte 0xFF must come back as "?".
std::string ExpectedListing(const Kind &kind) {
  const std::string end = Format(", type %d on %s", kind.deviceType, kind.arrays);
  switch (kind.referenceType) {
    case SPACE_REF_POOL:
      return "/dev/vg1/volume_1: /volume1" + end + "; /dev/vg1/volume_2: /volume2" + end + "; /dev/vg1/iscsi_0: LUN-?" +
             end + "; /dev/vg1: /dev/vg1" + end;
    case SPACE_REF_ISCSI:
      // The parentheses make a std::string first; without them two character pointers would be
      // added, which doesn't compile.
      return kind.path + (": LUN-1" + end);
    case SPACE_REF_UNUSED:
      return kind.path + (": @unused" + end);
    default:
      return kind.path + (": /volume1" + end);
  }
}

// What a restart leaves: nothing in memory, the disks as they were.
void Restart() {
  // Active logical volumes hold their arrays open, so the groups must go down before mdadm can
  // stop anything.
  Shell("vgchange -qan > /dev/null 2>&1; rm -rf /tmp/space");
  // The members are read from sysfs before the stop, because the array's directory there
  // disappears with it. The system arrays md0 and md1 stay up.
  Shell(
      "cd /sys/block; for md in md?*; do case $md in md0 | md1) continue ;; esac; "
      "members=$(ls -d $md/md/dev-* | sed 's|.*dev-|/dev/|'); mdadm -qS /dev/$md && mdadm -qA --run /dev/$md $members; "
      "done; vgchange -qay > /dev/null 2>&1; udevadm settle");
  CHECK(TEBOSpaceMapFileDump() > 0);
}

std::string AddToPool(const std::string &pool, int type, const char *reference) {
  SPACE_CREATE_INPUT request = {};
  request.referenceType = type;
  // Large enough for the 500M filesystem that LiveAndDie makes on the last volume.
  request.mebibytes = 600;
  CopyText(request.poolPath, sizeof request.poolPath, pool);
  CopyText(request.reference, sizeof request.reference, reference);
  char path[128];
  EQUAL(TEBOSpaceCreate(&request, path, sizeof path), 0);
  return path;
}

void LiveAndDie(const Kind &kind) {
  const std::string space = Create(kind), listing = ExpectedListing(kind);
  // The device that gets the filesystem: the space itself, or in a pool the volume added last.
  std::string volume = space;
  if (kind.referenceType == SPACE_REF_POOL) {
    AddToPool(space, SPACE_REF_VOLUME, "/volume1");
    AddToPool(space, SPACE_REF_ISCSI, "LUN-\xff");  // a byte that no XML file can hold
    volume = AddToPool(space, SPACE_REF_VOLUME, "/volume2");
  }
  EQUAL(Listing(), listing);
  char other[128];
  // The same request once more, which must fail on the disks and not on anything else, hence the
  // check of the error code.
  const Request again(kind);
  EQUAL(TEBOSpaceCreate(&again.input, other, sizeof other), -1);
  EQUAL(TLIBCErrGet(), kErrDiskInSpace);  // its disks are taken

  Shell(Format("mkfs.ext4 -q -F -E nodiscard %s 500M && mount %s /tmp/data", volume.c_str(), volume.c_str()));
  FillFolder("/tmp/data");
  EQUAL(TEBOSpaceDelete(space.c_str()), -1);  // somebody uses it
  // A mounted volume would keep its group active and the arrays busy, so Restart needs this first.
  Shell("umount /tmp/data");
  Restart();
  EQUAL(Listing(), listing);
  Shell(Format("mount %s /tmp/data", volume.c_str()));
  CheckFolder("/tmp/data");
  Shell("umount /tmp/data");

  // Only in a pool do the two differ. Deleting /volume2 there must leave /volume1 listed.
  if (volume != space) {
    EQUAL(TEBOSpaceDelete(volume.c_str()), 0);
    const std::string listed = Listing();
    CHECK(listed.find("/volume1") != std::string::npos && listed.find("/volume2") == std::string::npos);
  }
  // A pool still holds /volume1 and the LUN here, and the empty listing afterwards shows that they
  // went with it.
  EQUAL(TEBOSpaceDelete(space.c_str()), 0);
  EQUAL(Listing(), "");
  // Just md0 and md1 are left, so the disks are free for the next row.
  EQUAL(Shell("ls /sys/block | grep -c ^md"), "2\n");
}

// A model with a single bay and no RAID: its system runs from the disk that gets the space.
void LiveOnOnlyDisk() {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"no\"\ninternalportcfg=\"0x1\"\nmaxdisks=\"1\"\n");
  // The system arrays are stopped to free sda1, which is then mounted so that the disk is in use
  // while the space is made on it.
  Shell(
      "mdadm -qS /dev/md0 /dev/md1; mkfs.ext4 -q -F -E nodiscard /dev/sda1 100M && mkdir -p /tmp/system && "
      "mount /dev/sda1 /tmp/system");
  const std::string path = Create({"the only disk", SPACE_DEV_DISK, SPACE_REF_VOLUME, 0, 0, "sda"});
  EQUAL(path, "/dev/sda3");
  Shell("mkfs.ext4 -q -F -E nodiscard /dev/sda3 500M");
  EQUAL(TEBOSpaceMapFileDump(), 1);
  // Nothing follows "on", since a space straight on a partition has no arrays.
  EQUAL(Listing(), "/dev/sda3: /volume1, type 3 on");
  EQUAL(TEBOSpaceDelete("/dev/sda3"), 0);
  Shell("umount /tmp/system");
}

}  // namespace

namespace {

void LiveAndDieAll(const std::vector<Kind> &kinds) {
  PrepareDisks();
  MakeSystemArrays();
  // Else writing parity takes the whole machine.
  Shell("mkdir -p /tmp/data; echo 1000 > /proc/sys/dev/raid/speed_limit_max");
  // EVERY_FAULT counts as soon as it is set, even to an empty value.
  for (const Kind &kind : kinds)
    if (kind.isSample || getenv("EVERY_FAULT")) LiveAndDie(kind);
}

constexpr int kVolume = SPACE_REF_VOLUME, kRaid = SPACE_DEV_RAID;

}  // namespace

KERNEL_TEST("flexible spaces are created, keep their files over a restart and free their disks") {
  // The same four disks give two arrays in the first row and one in the second, where the number
  // before the disks is 2 instead of 1.
  LiveAndDieAll(
      {{{"a flexible space", SPACE_DEV_VXR, kVolume, 0, 1, "sdb sdc sde sdg"}, "/dev/vg1000/lv", "md2 md3", true},
       {{"a flexible pool", SPACE_DEV_VXR, SPACE_REF_POOL, 0, 2, "sdb sdc sde sdg"}, "/dev/vg1", "md2"}});
}

KERNEL_TEST("pools and groups are created, keep their files over a restart and free their disks") {
  // A bar parts the disks of two groups: "sdb sdc|sdd sde" becomes md2 and md3.
  LiveAndDieAll(
      {{{"a pool", kRaid, SPACE_REF_POOL, RAID_1, 0, "sdb sdc"}, "/dev/vg1", "md2", true},
       {{"two groups", SPACE_DEV_RAID_GROUP, kVolume, RAID_1, 0, "sdb sdc|sdd sde"}, "/dev/vg1000/lv", "md2 md3", true},
       {{"a pool of groups", SPACE_DEV_RAID_GROUP, SPACE_REF_POOL, RAID_1, 0, "sdb sdc|sdd sde"},
        "/dev/vg1",
        "md2 md3"}});
}

KERNEL_TEST("spaces of one array are created, keep their files over a restart and free their disks") {
  // These rows have no volume group, so the array itself is the space. None is a sample: a plain
  // run only prepares the disks for LiveOnOnlyDisk.
  LiveAndDieAll({{{"parity", kRaid, kVolume, RAID_5, 0, "sdb sdc sdd"}, "/dev/md2", "md2"},
                 {{"a disk", kRaid, kVolume, RAID_1, 0, "sdd"}, "/dev/md2", "md2"},
                 {{"a stripe", kRaid, kVolume, RAID_0, 0, "sdb sdc"}, "/dev/md2", "md2"},
                 {{"a row", kRaid, kVolume, RAID_LINEAR, 0, "sdb sde"}, "/dev/md2", "md2"},
                 {{"double parity", kRaid, SPACE_REF_ISCSI, RAID_6, 0, "sdb sdc sdd sde"}, "/dev/md2", "md2"},
                 {{"striped mirrors", kRaid, SPACE_REF_UNUSED, RAID_10, 0, "sdb sdc sdd sde"}, "/dev/md2", "md2"}});
  // Has to come last, as it stops md0 and md1 and replaces the model's settings.
  LiveOnOnlyDisk();
}
