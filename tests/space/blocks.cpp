/*
 * Tests the super blocks, in which the disks of a space say what it is: its use, names, cache and
 * arrays. Fixture builds such a block byte for byte, so the library is checked against bytes it
 * didn't make. The plain tests put files in the place of devices and scripts in the place of
 * tools, and let others work at the same time to show that no change is lost. The kernel tests use
 * partitions, arrays and volume groups, and follow the names from the blocks to the registered
 * spaces.
 */
#include <sys/file.h>
#include <sys/wait.h>
#include <tebosdk/space.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/vspace.h>

#include <functional>

#include "base/change.h"
#include "tests/machine/disks.h"
#include "tests/meanwhile.h"
#include "tests/space/marks.h"

namespace {

using Block = std::unique_ptr<TEBO_BLOCK, decltype(&TEBOSpaceBlockFree)>;
Block NewBlock() { return {TEBOSpaceBlockAlloc(), TEBOSpaceBlockFree}; }

// Fills the text with zero bytes up to the size of its field.
std::string Field(std::string text, size_t size) {
  text.resize(size);
  return text;
}
// The highest byte comes first, whatever the machine's own order: Big(5) is 00 00 00 05.
std::string Big(int number) {
  return {static_cast<char>(number >> 24), static_cast<char>(number >> 16), static_cast<char>(number >> 8),
          static_cast<char>(number)};
}
// Little(1) is 01 00 00 00, which would be 0x01000000 if read the other way.
std::string Little(int number) {
  const std::string big = Big(number);
  return {big.rbegin(), big.rend()};
}

// A block of a space on two arrays, as each version lays it out.
std::string Fixture(int version, std::string (*number)(int) = Big) {
  // Later versions put their fields between the old ones, so all that follows moves. In version 5
  // the reference is at 72, the count of arrays at 1624 and their identifiers from 1628 on, 1756
  // bytes in all; version 1 has 720. Only fields that version 1 has, too, take their byte order
  // from number.
  std::string bytes = Field("TEBOMARK_SUPER_BLOCK", 64) + number(version) + number(1) + Field("/volume3", 256);
  if (version >= 4) bytes += Field("reuse_7", 128) + Field("Our photos", 512);
  if (version >= 3) bytes += Big(1);
  if (version >= 5) bytes += Big(2) + Field("cached", 256);
  bytes += number(1) + Field("/dev/vg1002", 128) + Field("vg-uuid", 256) + number(2);
  if (version >= 2) bytes += Big(2) + Field("raid-uuid-1", 64) + Field("raid-uuid-2", 64);
  return bytes;
}

// What a version doesn't have must read as its default: empty texts, no arrays, cache mode 3. As
// the tests read into one block again and again, this also shows that nothing is left from the
// read before.
void CheckBlock(const TEBO_BLOCK &block, int version) {
  EQUAL(block.magic, "TEBOMARK_SUPER_BLOCK");
  EQUAL(block.version, version);
  EQUAL(block.referenceType, SPACE_REF_VOLUME);
  EQUAL(block.reference, "/volume3");
  EQUAL(block.reuseId, version >= 4 ? "reuse_7" : "");
  EQUAL(block.description, version >= 4 ? "Our photos" : "");
  EQUAL(block.crossesUnits, version >= 3);
  EQUAL(block.cacheMode, version >= 5 ? 2 : 3);
  EQUAL(block.cache, version >= 5 ? "cached" : "");
  EQUAL(block.hasVg, 1);
  EQUAL(block.vgPath, "/dev/vg1002");
  EQUAL(block.vgUuid, "vg-uuid");
  EQUAL(block.pvCount, 2);
  EQUAL(block.raidUuids->count, version >= 2 ? 2 : 0);
  if (version >= 2) EQUAL(block.raidUuids->items[1], "raid-uuid-2");
}

// A disk's file in the place of the machine's devices.
void PutDisk(const std::string &block, size_t offset = 20480) {
  // The zeros behind the block keep both places readable: with a block at 20480 the file still
  // reaches far beyond 512000.
  Put("/dev/sda", std::string(offset, '\0') + block + std::string(600'000, '\0'));
}

// A volume whose only disk is a file.
struct PlayedSpace {
  RAID_DISK disk = {"/dev/sda1", 1, 1, nullptr};
  RAID_INFO raid = {2, "/dev/md2", "raid-uuid-1"};
  RAID_LIST raids = {};
  SPACE_INFO space = {"/dev/md2", "/volume3", "/dev/md2"};

  // space points to raids, raids to raid, and raid to disk, all within this object. A copy of the
  // object would still point into the first one.
  PlayedSpace() {
    Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x5f\"\nesataportcfg=\"0x20\"\nusbportcfg=\"0x80\"\n");
    // The new /dev is prepared aside, since null must be copied before the old /dev is covered.
    // After the move it holds nothing but null and what a test puts there.
    Shell(
        "mkdir -p /tmp/dev && mount -t tmpfs dev /tmp/dev && cp -a /dev/null /tmp/dev/ && mount --move /tmp/dev /dev; "
        "mount -t tmpfs sys /sys/class/block");
    // Sector 2048 is byte 1048576, so a block at 512000 lies before the partition.
    Put("/sys/class/block/sda/sda1/start", "2048\n");
    PutDisk(Fixture(5), 512000);
    raid.disks = &disk;
    raids.info = &raid;
    space.deviceType = SPACE_DEV_RAID;
    space.referenceType = SPACE_REF_VOLUME;
    space.raids = &raids;
  }
};

}  // namespace

TEST("a super block of every version is read") {
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x5f\"\nesataportcfg=\"0x20\"\nusbportcfg=\"0x80\"\n");
  Shell("mkdir -p /tmp/dev && mount -t tmpfs dev /tmp/dev && cp -a /dev/null /tmp/dev/ && mount --move /tmp/dev /dev");
  const Block block = NewBlock();
  for (int version = 1; version <= 5; version++) {
    PutDisk(Fixture(version));
    // There is no file for sda3; the name of a partition leads to its disk.
    EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda3", 20480, block.get()), 1);
    CheckBlock(*block, version);
  }
  PutDisk(Fixture(1, Little), 512000);
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 512000, block.get()), 1);
  CheckBlock(*block, 1);

  PutDisk("");
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 20480, block.get()), 0);
  EQUAL(block->magic, "");
  // Version 0 counts as no block. Version 6 is a block that can't be understood, which is a
  // failure, or it could be taken for an unused disk.
  PutDisk(Field("TEBOMARK_SUPER_BLOCK", 64) + Big(0));
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 20480, block.get()), 0);
  PutDisk(Field("TEBOMARK_SUPER_BLOCK", 64) + Big(6));
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 20480, block.get()), -1);

  // What a bad disk gives: a count beyond all arrays, a text without an end, half a block.
  std::string bad = Fixture(5);
  // 1624 is the count of arrays. It has to be checked before it becomes a size: at 64 bytes each,
  // these would take about 128 GiB.
  PutDisk(bad.replace(1624, 4, Big(0x7fffffff)));
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 20480, block.get()), -1);
  EQUAL(block->magic, "");
  bad = Fixture(5);
  // The reference fills all its 256 bytes from 72 on, so its last letter has to give way to the
  // end.
  PutDisk(bad.replace(72, 256, std::string(256, 'x')));
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 20480, block.get()), 1);
  EQUAL(strlen(block->reference), 255U);
  // With 1500 of 1756 bytes the read comes up short.
  Put("/dev/sda", std::string(20480, '\0') + Fixture(5).substr(0, 1500));
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 20480, block.get()), -1);
  // The file is long enough for a read at 512, so it is the place itself that is refused.
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sda", 512, block.get()), -1);
  EQUAL(TLIBSpaceDiskBlockGetByOffset("/dev/sdz", 20480, block.get()), -1);
}

TEST("a space's disks keep what they say of its cache while the space gets a name") {
  PlayedSpace played;
  SPACE_INFO &space = played.space;
  // Both calls write the whole block, though each changes another part. Without a common lock one
  // could read it, wait, and then write back the old value of the other's part.
  const Meanwhile others([&space] {
    SPACE_META meta = {};
    CopyText(meta.description, sizeof meta.description, "Photos");
    TEBOSpaceMetaSet(&space, &meta);
  });
  const Block block = NewBlock();
  for (int i = 0; i < 40; i++) {
    std::string uuid = std::to_string(i);
    FLASHCACHE_CONFIG cache = {};
    cache.mode = SSD_CACHE_MODE_BACK;
    cache.cacheUuid = uuid.data();
    EQUAL(TLIBSpaceCacheInfoSet(&space, &cache), 0);
    usleep(2000);
    EQUAL(TEBOSpaceBlockGet(&space, block.get()), 1);
    EQUAL(block->cache, uuid);
  }
  EQUAL(block->description, "Photos");
}

TEST("a space keeps its description while it gets another identifier, on its disks and in the file") {
  PlayedSpace played;
  // An empty text leaves the stored one as it is, so each side changes only one of the two here.
  const auto update = [&played](const char *description, const char *reuseId) {
    SPACE_META meta = {};
    CopyText(meta.description, sizeof meta.description, description);
    CopyText(meta.reuseId, sizeof meta.reuseId, reuseId);
    return TEBOSpaceMetaUpdate(&played.space, &meta);
  };
  const SPACE_META first = {"/dev/md2", "reuse_1", "Photos"};
  // PlayedSpace has written only the disk; the record in the file has to be made first.
  EQUAL(TEBOSpaceMetaRegister("/dev/md2", &first), 0);
  const Meanwhile others([&update] { update("", "reuse_2"); });
  const Block block = NewBlock();
  for (int i = 0; i < 40; i++) {
    const std::string description = std::to_string(i);
    EQUAL(update(description.c_str(), ""), 0);
    usleep(2000);
    SPACE_META *meta = nullptr;
    EQUAL(TEBOSpaceMetaGet("/dev/md2", &meta), 0);
    EQUAL(meta->description, description);
    TEBOSpaceMetaFree(meta);
    EQUAL(TEBOSpaceBlockGet(&played.space, block.get()), 1);
    EQUAL(block->description, description);
  }
}

TEST("who changes what the disks of a space say waits for others that do") {
  PlayedSpace played;
  SPACE_INFO &space = played.space;
  // raid-uuid-2 is in the block and raid-uuid-3 isn't, and each new reference differs from the one
  // before. So every change must show in the disk's bytes once it is made.
  const SPACE_BLOCK_UPDATE_IN arrays = {&space, nullptr, "raid-uuid-2", "raid-uuid-3", nullptr};
  const std::function<void()> changes[] = {
      [&] { TEBOSpaceReferencePathChg(&space, "/volume4", 0); },
      [&] { TEBOSpaceReferencePathUpdate(&space, SPACE_REF_VOLUME, "/volume5"); },
      [&] { TEBOSpaceBlockUpdate(&arrays); },
  };
  const Block block = NewBlock();
  for (const auto &change : changes) {
    // The lock is named after the space's device. The tested calls have to wait for this very
    // name.
    std::optional<ChangeLock> lock(std::in_place, "/run/space_block.md2", 5);
    EQUAL(TEBOSpaceBlockGet(&space, block.get()), 1);
    const std::string before = Text("/dev/sda");
    const pid_t worker = fork();
    if (worker == 0) {
      // The child gives up its copy first, to wait for the parent's lock like any other process.
      lock.reset();
      change();
      _exit(0);
    }
    usleep(300'000);  // one that doesn't wait has written by now
    // Writes back what was read before the fork. If the child didn't wait, its change is
    // overwritten here, and the disk ends up with the same bytes as before.
    EQUAL(TEBOSpaceBlockSet(&space, block.get()), 0);
    lock.reset();
    waitpid(worker, nullptr, 0);
    CHECK(Text("/dev/sda") != before);
  }
}

TEST("a space that others have given a use meanwhile isn't taken for an unused one") {
  PlayedSpace played;
  SPACE_INFO unused = played.space;
  unused.referenceType = SPACE_REF_UNUSED;
  const Block block = NewBlock();
  // The record says unused, but the disk says /volume3. The call has to go by the disk, or a
  // volume in use would become a LUN.
  EQUAL(TEBOSpaceReferencePathUpdate(&unused, SPACE_REF_ISCSI, "LUN-1"), -1);
  EQUAL(TEBOSpaceBlockGet(&played.space, block.get()), 1);
  EQUAL(block->reference, "/volume3");
}

TEST("the disks of a space belong to its deletion until that has cleaned them") {
  PlayedSpace played;
  Shell("rm -f /sbin/mdadm");
  Put("/sbin/mdadm", "#!/bin/sh\n");
  Fd disk = Open("/dev/sda", O_RDONLY);
  EQUAL(flock(disk.Get(), LOCK_EX), 0);  // who reads or writes a super block waits for that
  const pid_t worker = fork();
  if (worker == 0) {
    // With this copy closed, /dev/sda shows up among the child's files only when the deletion
    // itself has opened it. The disk stays locked, since a flock belongs to all copies of the
    // descriptor and the parent still has one.
    disk.Reset();
    Put("/tmp/begun", "");
    _exit(TEBOSpaceDeleteByInfo(&played.space) < 0);
  }
  // Waits up to 5 seconds, 100 times 0.05, for the deletion to open the disk, where the lock stops
  // it.
  Shell(
      Format("for i in $(seq 100); do [ -e /tmp/begun ] && ls -l /proc/%d/fd | grep -q /dev/sda && break; sleep 0.05; "
             "done",
             worker));
  // Asked while the deletion is held up, without waiting; the answer is compared only after the
  // child has ended.
  const int isFree = ChangeLock("/dev/sda", 0).Code() == 0;  // for another space
  disk.Reset();
  int status;
  CHECK(waitpid(worker, &status, 0) == worker && status == 0);
  EQUAL(isFree, 0);
  EQUAL(TEBOSpaceBlockGet(&played.space, NewBlock().get()), 0);
}

TEST("who deletes a space by an old record touches no disk that others have taken since") {
  // First somebody else has claimed the disk, and the deletion fails. Then the record names an
  // array that the block doesn't, so the block belongs to others and stays. The case that removes
  // it comes last, because the ones before need it.
  const struct {
    const char *uuid;  // of the array, which is gone
    bool isClaimed;
    int result;
    bool staysBlock;
  } cases[] = {{"raid-uuid-1", true, -1, true}, {"raid-uuid-0", false, 0, true}, {"raid-uuid-1", false, 0, false}};
  PlayedSpace played;
  // pvs, lvs and vgs are usually links to lvm, and writing to a link would change its target. So
  // they are removed first.
  Shell("rm -f /sbin/lvm /sbin/pvs /sbin/lvs /sbin/vgs /sbin/mdadm");
  for (const char *tool : {"lvm", "pvs", "lvs", "vgs", "mdadm"}) Put(Format("/sbin/%s", tool), "#!/bin/sh\n");
  for (const auto &each : cases) {
    CopyText(played.raid.uuid, sizeof played.raid.uuid, each.uuid);
    std::optional<ChangeLock> lock;
    if (each.isClaimed) lock.emplace("/dev/sda", 0);
    const pid_t other = fork();
    // The exit status, 0 or 1, is turned back into 0 or -1 below.
    if (other == 0) _exit(TEBOSpaceDeleteByInfo(&played.space) == 0 ? 0 : 1);
    int status;
    waitpid(other, &status, 0);
    EQUAL(-WEXITSTATUS(status), each.result);
    EQUAL(TEBOSpaceBlockGet(&played.space, NewBlock().get()), each.staysBlock);
  }
}

TEST("who deletes a pool, or what lies in it, by an old record touches nothing that was made since") {
  constexpr char kStore[] = "/dev/vg1/tebo_vg_reserved_area";
  PlayedSpace played;
  std::string header = Field("TEBOMARK_POOL_META_SUPER_BLOCK", 64) + Big(1) + Big(0);
  Put(kStore, Field(header, 12 << 20));
  Shell("rm -f /sbin/lvm /sbin/pvs /sbin/lvs /sbin/vgs");
  for (const char *tool : {"pvs", "lvs", "vgs"}) Put(Format("/sbin/%s", tool), "#!/bin/sh\n");
  // Notes each call, so that a missing log proves that lvm was asked for nothing.
  Put("/sbin/lvm", "#!/bin/sh\necho \"$*\" >> /tmp/lvm.log\n");

  // A group that the tools tell of, and a volume that the kernel does.
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  // Without the dashes each has 32 letters. The kernel tells them in one row after LVM-, the
  // group's first, then the volume's.
  const std::string group = "gggggg-gggg-gggg-gggg-gggg-gggg-gggggg", volume = "vvvvvv-vvvv-vvvv-vvvv-vvvv-vvvv-vvvvvv";
  Put("/sbin/vgs", Format("#!/bin/sh\necho 'vg1|%s|1|1|1|/dev/md2'\n", group.c_str()));
  Shell("mknod /dev/vg1/volume_1 b 253 77 && mount -t tmpfs none /sys/dev/block");
  Put("/sys/dev/block/253:77/dm/uuid", "LVM-" + std::string(32, 'g') + std::string(32, 'v') + '\n');
  // The names fit in each case and one identifier doesn't: the group's for the pool, the group's
  // for the volume, and last the volume's within the right group.
  const struct {
    const char *path;
    std::string group, volume;
  } others[] = {
      {"/dev/vg1", volume, volume}, {"/dev/vg1/volume_1", volume, volume}, {"/dev/vg1/volume_1", group, group}};
  for (const auto &other : others) {
    LVM_LV lv = {"volume_1", "/dev/vg1/volume_1"};
    LVM_VG_INFO vg = {0, "vg1", "/dev/vg1"};
    CopyText(lv.uuid, sizeof lv.uuid, other.volume);
    CopyText(vg.uuid, sizeof vg.uuid, other.group);
    vg.lvs = &lv;
    SPACE_INFO old = {"", "", "/dev/vg1"};
    CopyText(old.path, sizeof old.path, other.path);
    old.referenceType = strcmp(old.path, old.poolPath) == 0 ? SPACE_REF_POOL : SPACE_REF_VOLUME;
    old.vg = &vg;
    EQUAL(TEBOSpaceDeleteByInfo(&old), -1);
    EQUAL(TLIBCErrGet(), kErrConflict);
  }
  // From here the tools tell of no group, and the LUN's record has none either. What remains to
  // compare is the LUN's name.
  Put("/sbin/vgs", "#!/bin/sh\n");

  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "iscsi_0", "LUN-\xff\x01\uFFFE"), 0);
  SPACE_INFO lun = {"/dev/vg1/iscsi_0", "LUN-1", "/dev/vg1"};
  lun.referenceType = SPACE_REF_ISCSI;
  lun.deviceType = SPACE_DEV_RAID;
  EQUAL(TEBOSpaceDeleteByInfo(&lun), -1);
  // Still no call, not for the three records above either.
  EQUAL(access("/tmp/lvm.log", F_OK), -1);
  CopyText(lun.reference, sizeof lun.reference, "LUN-???");  // as it is listed
  EQUAL(TEBOSpaceDeleteByInfo(&lun), 0);
  CHECK(Text("/tmp/lvm.log").find("/dev/vg1/iscsi_0") != std::string::npos);
}

TEST("a super block that can't be read is not taken for none") {
  PlayedSpace played;
  // A directory can be opened for reading, but reading its bytes fails.
  Shell("rm /dev/sda && mkdir /dev/sda");
  EQUAL(TEBOSpaceRAIDBlockGet(&played.raid, NewBlock().get()), -1);
  EQUAL(TEBOSpaceBlockGet(&played.space, NewBlock().get()), -1);
}

KERNEL_TEST("a super block is written before the first partition of every disk that can be reached") {
  PrepareDisks();
  // sda as it is today, sdb in an old layout, sdc without partitions; sdd is a member of an expansion unit's array.
  Shell(
      "printf '2048,64M,fd\\n' | sfdisk -q -X dos /dev/sda; printf '256,64M,fd\\n' | sfdisk -q -X dos /dev/sdb; "
      "udevadm settle; mdadm -qC /dev/md101 -l1 -n2 --force --assume-clean /dev/sdd missing; udevadm settle");
  // Lies in both places at first, to show which one is written, which is cleared and which is left
  // alone.
  const std::string stale = Fixture(3);
  const auto write = [](const char *path, const std::string &bytes, off_t place) {
    const Fd disk = Open(path, O_RDWR);
    CHECK(pwrite(disk.Get(), bytes.data(), bytes.size(), place) == static_cast<ssize_t>(bytes.size()));
  };
  const auto read = [](const char *path, size_t size, off_t place) {
    std::string bytes(size, '\0');
    const Fd disk = Open(path, O_RDONLY);
    CHECK(pread(disk.Get(), bytes.data(), size, place) == static_cast<ssize_t>(size));
    return bytes;
  };
  for (const char *disk : {"/dev/sda", "/dev/sdb"})
    for (const off_t place : {20480, 512000}) write(disk, stale, place);
  const std::string unit = read("/dev/sdd", 1 << 20, 0);

  // Read in an old version, written in the newest: that has room for what is set now.
  const Block block = NewBlock();
  EQUAL(TEBOSpaceDiskBlockGet("/dev/sda1", block.get()), 1);
  CheckBlock(*block, 3);
  block->cacheMode = 2;
  CopyText(block->cache, sizeof block->cache, "cached");
  CopyText(block->reuseId, sizeof block->reuseId, "reuse_7");
  CopyText(block->description, sizeof block->description, "Our photos");
  PTLIBSZLIST disks = TLIBCSzListAlloc(0);
  // One in another array, one without partitions and one that doesn't exist come first. They must
  // not keep sda and sdb from being written, although the call returns -1.
  for (const char *disk : {"/dev/sdd", "/dev/sdc", "/dev/sdy", "/dev/sda", "/dev/sdb1"}) TLIBCSzListPush(&disks, disk);
  EQUAL(TEBOSpaceDiskBlockSet(disks, block.get()), -1);
  EQUAL(read("/dev/sda", 1628 + 2 * 64, 512000), Fixture(5));
  // The mark at the other place has to go, or the stale block could still be found there.
  EQUAL(read("/dev/sda", 64, 20480), std::string(64, '\0'));
  // Partition 1 of sdb starts at 256 * 512 = 131072, so only 20480 lies before it. sdb1 in the
  // list stands for the whole disk.
  EQUAL(read("/dev/sdb", 1628 + 2 * 64, 20480), Fixture(5));
  EQUAL(read("/dev/sdb", stale.size(), 512000), stale);  // that is within partition 1
  EQUAL(read("/dev/sdd", 1 << 20, 0), unit);
  EQUAL(TEBOSpaceDiskBlockGet("/dev/sdb", block.get()), 1);
  CheckBlock(*block, 5);
  EQUAL(TEBOSpaceDiskBlockGet("/dev/sdc", block.get()), 0);
  EQUAL(TEBOSpaceDiskBlockGet("/dev/sdy", block.get()), -1);

  // The array's own block is preferred to that of a disk's earlier space.
  RAID_DISK second = {"/dev/sda1", 1, 1, nullptr}, first = {"/dev/sdb1", 1, 0, &second};
  RAID_INFO raid = {2, "/dev/md2", "raid-uuid-9"};
  raid.disks = &first;
  // This replaces the second identifier, raid-uuid-2. As only sda gets the block, the two disks
  // then tell of different spaces.
  TLIBCSzListSet(&block->raidUuids, 1, "raid-uuid-9");
  CopyText(block->reference, sizeof block->reference, "/volume9");
  TLIBCSzListRemoveAll(disks);
  TLIBCSzListPush(&disks, "/dev/sda");
  EQUAL(TEBOSpaceDiskBlockSet(disks, block.get()), 0);
  // sdb1 comes first in the array's list, but only the block on sda names raid-uuid-9.
  EQUAL(TEBOSpaceRAIDBlockGet(&raid, block.get()), 1);
  EQUAL(block->reference, "/volume9");
  EQUAL(TEBOSpaceDiskBlockRemove(disks), 0);
  EQUAL(TEBOSpaceRAIDBlockGet(&raid, block.get()), 1);
  // With sda's block gone, the one on sdb is taken although it names other arrays.
  EQUAL(block->reference, "/volume3");
  EQUAL(read("/dev/sda", 1628, 512000), std::string(1628, '\0'));
  TLIBCSzListFree(disks);
}

KERNEL_TEST("a space keeps its names on its disks, and gets new ones there") {
  PrepareDisks();
  PTLIBSZLIST devices = MakePartitions("sda sdb", 128), disks = TLIBCSzListAlloc(2), paths = TLIBCSzListAlloc(1),
              uuids = TLIBCSzListAlloc(1);
  for (const char *disk : {"/dev/sda", "/dev/sdb"}) TLIBCSzListPush(&disks, disk);
  TLIBCSzListPush(&paths, "/dev/md2");
  TLIBCSzListPush(&uuids, "some-uuid");
  const RAID_CREATE_INFO array = {"/dev/md2", nullptr, RAID_1, 0, 2, 0, devices, 0};
  EQUAL(RAIDCreate(&array), 0);

  // What lies on a device that was found without a block.
  const Block block = NewBlock();
  SPACE_BLOCK_INIT_IN source = {};
  source.kind = SPACE_BLOCK_FROM_DEVICE;
  source.disks = disks;
  source.raidUuids = uuids;
  // Kind and name follow from the space's path and from what lies on the device. /dev/md3 is LUN-2
  // at first, @unused once the mark is written, and /volume2 once there is a file system.
  const auto describe = [&](const char *path) {
    source.spacePath = path;
    source.device = "/dev/md2";
    EQUAL(TEBOSpaceBlockInit(&source, block.get()), 0);
    EQUAL(block->raidUuids->count, 1);
    return Format("%d %s", block->referenceType, block->reference);
  };
  EQUAL(describe("/dev/vg1000"), "1 /volume1");
  EQUAL(describe("/dev/vg2"), "4 @storage_pool");
  EQUAL(describe("/dev/md3"), "2 LUN-2");
  Shell("printf TEBOMARK_UNUSED_SPACE | dd of=/dev/md2 conv=fsync 2> /dev/null");
  EQUAL(describe("/dev/md3"), "16 @unused");
  Shell("mkfs.ext4 -q -F /dev/md2");
  EQUAL(describe("/dev/md3"), "1 /volume2");
  EQUAL(describe("/dev/md102"), "1 /volumeX2");

  source = {};
  source.kind = SPACE_BLOCK_FROM_REQUEST;
  source.referenceType = SPACE_REF_VOLUME;
  source.cacheMode = 3;
  CopyText(source.reference, sizeof source.reference, "/volume1");
  CopyText(source.reuseId, sizeof source.reuseId, "reuse_1");
  CopyText(source.description, sizeof source.description, "Photos\n[/dev/md9]");  // as another machine may write it
  source.disks = disks;
  source.mdPaths = paths;
  EQUAL(TEBOSpaceBlockInit(&source, block.get()), 0);
  EQUAL(TEBOSpaceDiskBlockSet(disks, block.get()), 0);
  EQUAL(TEBOSpaceMapFileDump(), 1);
  // The line break and the bracket in the description must not make a second record in the file.
  EQUAL(TEBOSpaceMetaEnum(nullptr, nullptr), 1);

  const auto get = [](const char *path) {
    SPACE_INFO *space = nullptr;
    EQUAL(TEBOSpaceInfoGet(path, &space), 1);
    return space;
  };
  SPACE_INFO *space = get("/dev/md2");
  EQUAL(space->reference, "/volume1");
  // Only the description is given, so the identifier stays reuse_1, as the check of sdb further
  // down shows.
  SPACE_META meta = {};
  CopyText(meta.description, sizeof meta.description, "Photos");
  EQUAL(TEBOSpaceMetaUpdate(space, &meta), 0);
  EQUAL(TEBOSpaceReferencePathChg(space, "/volume5", 1), 0);
  TEBOSpaceInfoFree(space);
  // The member is failed before its disk is removed, and md2 goes on with sdb alone. The new name
  // must be there, too.
  Shell("mdadm -q /dev/md2 -f /dev/sda1 && echo 1 > /sys/block/sda/device/delete");
  EQUAL(TEBOSpaceMapFileDump(), 1);
  space = get("/dev/md2");
  EQUAL(space->reference, "/volume5");
  EQUAL(TEBOSpaceDiskIsInUse(disks), 1);

  // Without one of its disks, too.
  EQUAL(TEBOSpaceReferencePathUpdate(space, SPACE_REF_UNUSED, "@unused"), 0);
  TEBOSpaceInfoFree(space);
  EQUAL(TEBOSpaceDiskBlockGet("/dev/sdb", block.get()), 1);
  EQUAL(Format("%d %s %s %s", block->referenceType, block->reference, block->reuseId, block->description),
        "16 @unused reuse_1 Photos");

  // A second array joins it.
  PTLIBSZLIST more = MakePartitions("sdc", 128), added = TLIBCSzListAlloc(1);
  TLIBCSzListPush(&added, "/dev/sdc");
  const RAID_CREATE_INFO second = {"/dev/md3", nullptr, RAID_1, 0, 1, 0, more, 0};
  EQUAL(RAIDCreate(&second), 0);
  space = get("/dev/md2");
  SPACE_BLOCK_UPDATE_IN update = {space, "/dev/md3"};
  update.disks = added;
  TEBOSpaceBlockUpdate(&update);
  TEBOSpaceInfoFree(space);
  // The old disk has learned of the second array, and the new one has got the whole block,
  // description included.
  for (const char *disk : {"/dev/sdb", "/dev/sdc"}) {
    EQUAL(TEBOSpaceDiskBlockGet(disk, block.get()), 1);
    EQUAL(block->raidUuids->count, 2);
    EQUAL(block->description, "Photos");
  }

  // When the others go, too, while somebody uses the space, what was registered stays.
  const int registered = TEBOSpaceMapFileDump();
  // An array can't be stopped while it is open, so both stay although their disks go.
  Fd users[] = {Open("/dev/md2", O_RDONLY), Open("/dev/md3", O_RDONLY)};
  Shell("for d in sdb sdc; do echo 1 > /sys/block/$d/device/delete; done");
  EQUAL(TEBOSpaceMapFileDump(), registered);
  for (Fd &user : users) user.Reset();
  // The arrays can be stopped now that nobody has them open. Writing '- - -' makes each host look
  // for disks everywhere, and the loop waits until the partitions are back.
  Shell(
      "udevadm settle; for md in /dev/md[23]; do [ ! -b $md ] || mdadm -qS $md; done; echo '- - -' | tee "
      "/sys/class/scsi_host/*/scan > /dev/null; "
      "for d in sda1 sdb1 sdc1; do while [ ! -b /dev/$d ]; do sleep 0.1; done; done");
  for (PTLIBSZLIST list : {devices, disks, paths, uuids, more, added}) TLIBCSzListFree(list);
}

KERNEL_TEST("a volume and a LUN in a pool get new names") {
  PrepareDisks();
  PTLIBSZLIST devices = MakePartitions("sda", 128), pvs = TLIBCSzListAlloc(1);
  const RAID_CREATE_INFO array = {"/dev/md2", nullptr, RAID_1, 0, 1, 0, devices, 0};
  EQUAL(RAIDCreate(&array), 0);
  TLIBCSzListPush(&pvs, "/dev/md2");
  MarkDisks("sda");
  EQUAL(LVMCreate(pvs, "/dev/vg1", nullptr, nullptr, 0), 0);
  EQUAL(TEBOSpacePoolMetaCreate("/dev/vg1"), 0);
  char path[128];
  const SPACE_POOL_LV_ADD_IN volume = {"/dev/vg1", "/volume1", "Photos", 20, nullptr},
                             lun = {"/dev/vg1", "LUN-1", nullptr, 20, nullptr};
  EQUAL(TEBOSpacePoolLvAdd(&volume, path, sizeof path), 0);
  EQUAL(TEBOSpacePoolLvAdd(&lun, path, sizeof path), 0);
  SPACE_INFO inPool = {"/dev/vg1/volume_1", "/volume1", "/dev/vg1"};
  inPool.referenceType = SPACE_REF_VOLUME;
  inPool.deviceType = SPACE_DEV_RAID;
  // A volume can't take the name of a LUN, only the path of a volume.
  EQUAL(TEBOSpaceReferencePathChg(&inPool, "LUN-7", 0), -1);
  // A new number renames the logical volume itself, to volume_7. With a LUN only the entry in the
  // pool's store changes, and the device stays iscsi_0.
  EQUAL(TEBOSpaceReferencePathChg(&inPool, "/volume7", 0), 0);
  inPool.referenceType = SPACE_REF_ISCSI;
  CopyText(inPool.path, sizeof inPool.path, "/dev/vg1/iscsi_0");
  EQUAL(TEBOSpaceReferencePathChg(&inPool, "LUN-9", 0), 0);
  EQUAL(Shell("ls /dev/vg1"), "iscsi_0\ntebo_vg_reserved_area\nvolume_7\n");
  PTLIBSZHASH records = TLIBCSzHashAlloc(0);
  EQUAL(TEBOSpacePoolMetaEnum("/dev/vg1", &records), 0);
  // The old names have left no entries. A volume's entry holds its description, a LUN's holds its
  // name.
  EQUAL(TLIBCSzHashPairNum(records), 2);
  EQUAL(TLIBCSzHashGetValue(records, "volume_7"), "Photos");
  EQUAL(TLIBCSzHashGetValue(records, "iscsi_0"), "LUN-9");
  TLIBCSzHashFree(records);

  // Whoever renames a volume may be killed before he has cleared its old name, or written the new one to its layers. The next
  // volume of the old name has neither.
  const std::string uuid(Trim(Shell("lvs --noheadings -o lv_uuid vg1/volume_7")));
  // The layers are kept under the volume's identifier, while the path in them is still the old
  // one.
  Put("/tmp/vspace_layer.status",
      uuid + "=\"SPACE:/dev/vg1/volume_1,FCACHE:/dev/mapper/cachedev_md3,REFERENCE:/volume1\"\n");
  // This entry goes by the name alone, so the next volume_1 would inherit it unless adding a
  // volume clears it.
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_1_cache_mode", "back"), 0);
  EQUAL(TEBOSpacePoolLvAdd(&volume, path, sizeof path), 0);
  const SPACE_POOL_META_QUERY query = {"volume_1_cache_mode", nullptr};
  EQUAL(TEBOSpacePoolMetaGet("/dev/vg1", &query, path, sizeof path), 0);
  EQUAL(path, "");
  for (const char *number : {"1", "7"}) {
    SPACE_INFO now = {"", "", "/dev/vg1"};
    CopyText(now.path, sizeof now.path, Format("/dev/vg1/volume_%s", number));
    EQUAL(TEBOVSpaceInfoCheck(&now), 0);
    // The identifier leads volume_7 to its cached device although the stored path names volume_1.
    // The new volume_1 must not get it.
    EQUAL(now.topPath, *number == '7' ? "/dev/mapper/cachedev_md3" : "");
  }
  inPool.referenceType = SPACE_REF_VOLUME;  // that of the first volume
  CopyText(inPool.path, sizeof inPool.path, "/dev/vg1/volume_7");
  // volume_1 exists again, so the rename fails and both volumes keep their names.
  EQUAL(TEBOSpaceReferencePathChg(&inPool, "/volume1", 0), -1);
  EQUAL(Shell("ls /dev/vg1"), "iscsi_0\ntebo_vg_reserved_area\nvolume_1\nvolume_7\n");
  TLIBCSzListFree(devices);
  TLIBCSzListFree(pvs);
}
