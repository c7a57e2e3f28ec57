#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <tebosdk/fs.h>
#include <tebosdk/iscsikernel.h>
#include <tebosdk/spacechange.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/volume.h>
#include <tebosdk/vspace.h>

#include "base/change.h"
#include "tests/iscsi/records.h"
#include "tests/machine/disks.h"
#include "tests/served_disk.h"
#include "tests/space/requests.h"
#include "tests/ssdcache/library.h"

namespace {

using Space = std::unique_ptr<SPACE_INFO, decltype(&TEBOSpaceInfoFree)>;

Space ReadSpace(const char *path = "/dev/md2") {
  SPACE_INFO *space = nullptr;
  EQUAL(TEBOSpaceInfoGet(path, &space), 1);
  return {space, TEBOSpaceInfoFree};
}

// The configuration of a cache on an SSD, which becomes an array.
struct NewCache {
  NewCache(SPACE_INFO &space, int mode, const char *disk) {
    const Words ssd(disk);
    spaceUuid.reset(TEBOSpaceUUIDGet(&space));
    const SSD_CACHE_CREATE_REQ request = {RAID_1, ssd, spaceUuid.get(), 0, nullptr, mode};
    EQUAL(TEBOSpaceSSDCacheCreate(&request, device, sizeof device), 0);
    EQUAL(RAIDUUIDGet(device, uuid, sizeof uuid), 1);
    config.cacheUuid = uuid;
    config.cacheDevice = device;
    config.spaceUuid = spaceUuid.get();
    config.spaceDevice = space.path;
    config.reference = space.reference;
    config.mode = mode;
  }
  char device[128], uuid[64];
  Heap<char> spaceUuid;
  FLASHCACHE_CONFIG config = {};
};

std::string SectorOf(const std::string &device) { return Shell("blockdev --getss " + device); }

// The loop device below has forced writes written down. With the cache's own sectors it needs no copies in memory.
void CheckLayer(const std::string &sector, const char *layer = "/dev/mapper/cachedev_md3") {
  EQUAL(SectorOf(layer), sector);
  EQUAL(Shell(Format("cat /sys/block/$(basename $(realpath %s))/slaves/loop*/loop/dio", layer)),
        sector == "4096\n" ? "1\n" : "0\n");
}

// The SSD becomes the cache of a volume, which is not mounted.
void AddCache(int mode, const char *path = "/dev/md2", const char *array = "/dev/md3") {
  const Space space = ReadSpace(path);
  NewCache cache(*space, mode, "/dev/sdc");
  char layer[128];
  EQUAL(cache.device, array);
  // What its space can't write down is not loaded by anybody.
  std::string tooLong(1100, 'x');
  cache.config.cacheUuid = tooLong.data();
  EQUAL(TEBOVSpaceCreate(space.get(), VSPACE_FCACHE, &cache.config, layer, sizeof layer), -1);
  FLASHCACHE_CONFIG *known = nullptr;
  EQUAL(ENTRY(TEBOFlashCacheConfigGet)(nullptr, &known), 0);
  cache.config.cacheUuid = cache.uuid;
  EQUAL(TEBOVSpaceCreate(space.get(), VSPACE_FCACHE, &cache.config, layer, sizeof layer), 0);
  EQUAL(layer, Format("/dev/mapper/cachedev_%s", array + strlen("/dev/")));
  EQUAL(space->topPath, layer);
  EQUAL(SectorOf(layer), SectorOf(path));  // else small file systems couldn't be mounted, nor partitions be found
}

struct Running {
  const char *volume, *disks, *devices, *arrays;
};

// From one moment on nothing reaches the disks any more, in the middle of writing, and nothing in memory is left.
void CutThePower(const Running &all = {"/volume1", "sdb sdc", "cachedev_md3 cachedev_md3-cache cachedev_md3-part",
                                       "/dev/md2 /dev/md3"}) {
  Shell(
      Format("dd if=/dev/zero of=%s/growing bs=1M count=200 2> /dev/null & sleep 1; "
             "for d in %s; do echo offline > /sys/block/$d/device/state; done; wait; "
             "umount %s; for d in %s; do dmsetup remove --retry $d || exit 1; done; mdadm -qS %s; "
             "for d in %s; do echo running > /sys/block/$d/device/state; done; rm -rf /tmp/space "
             "/tmp/vspace_layer.status",
             all.volume, all.disks, all.volume, all.devices, all.arrays, all.disks));
}

void Assemble() {
  Shell("mdadm -q -A --run /dev/md2 /dev/sdb[3-9]; [ ! -b /dev/sdc1 ] || mdadm -q -A --run /dev/md3 /dev/sdc1");
}

// What a boot does with the disks that there are.
int Boot() {
  Assemble();
  CHECK(TEBOSpaceMapFileDump() > 0);
  EQUAL(TLIBSpaceSsdCacheConfCheck(1), 0);
  const int result = TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0);
  TEBOVolumeMountAll();
  return result;
}

void CheckRefused(const char *disk) {
  const Words used(disk);
  PTLIBSZLIST partitions = nullptr;
  EQUAL(TEBOSpaceSSDCacheDiskInit(used, &partitions), -1);
  EQUAL(TLIBCErrGet(), kErrDiskInSpace);
}

void MakeVolume(int type = SPACE_REF_VOLUME, const char *disk = "sdb") {
  PrepareDisks();
  MakeSystemArrays();
  CheckRefused("/dev/sda");  // the system is on no other
  Shell(
      "mkdir -p /usr/tebo/etc; printf "
      "'support_ssd_cache=\"yes\"\nsupport_write_cache=\"yes\"\nsupportsnapshot=\"yes\"\nmem_default_mb=\"1024\"\n' >> "
      "/etc.defaults/teboinfo.conf");
  EQUAL(Create({"a volume or LUN", SPACE_DEV_RAID, type, RAID_1, 0, disk}), "/dev/md2");
  CheckRefused(Format("/dev/%s", disk).c_str());
}

void PullSsd() { Shell("echo 1 > /sys/block/sdc/device/delete"); }

void ReturnSsd() {
  Shell(
      "mdadm -qS /dev/md2; echo '- - -' | tee /sys/class/scsi_host/*/scan > /dev/null; "
      "while [ ! -b /dev/sdc1 ]; do sleep 0.1; done; udevadm settle");
}

// Another cache, or an origin of snapshots, would have the volume used as it is without the first one.
void CheckWaits() {
  const Space space = ReadSpace();
  NewCache other(*space, SSD_CACHE_MODE_BACK, "/dev/sdd");
  EQUAL(TEBOVSpaceCreate(space.get(), VSPACE_FCACHE, &other.config, nullptr, 0), -1);
  EQUAL(TEBOSpaceSSDCacheDelete(other.device), 0);
  EQUAL(TEBOSnapOriginCreateAll(), -1);
}

bool IsMounted() { return Shell("mountpoint -q /volume1 && echo yes || true") == "yes\n"; }

// The volume is used without its only SSD from the next mounting on.
void LoseSsd() {
  PullSsd();
  EQUAL(ReadSpace()->status, SPACE_STATUS_CRASHED);
  EQUAL(VolumeUnmount("/volume1"), 0);
  TEBOVolumeMountAll();
  EQUAL(ReadSpace()->status, 0);
  EQUAL(ReadSpace()->topPath, "");
  CheckFolder("/volume1");
}

// Its layers are made anew over the larger space, while nobody uses the volume.
void GrowSpace() {
  const Space space = ReadSpace();
  SPACE_ADD_DISK_INPUT growth = {};
  growth.space = space.get();
  EQUAL(TEBOSpaceExpandUnalloc(&growth), -1);  // the array has grown, but the volume is in use
  const auto leave = [](SPACE_PROGRESS *progress) {
    if (progress->step == 10) EQUAL(VolumeUnmount("/volume1"), 0);
  };
  const VSPACE_RESIZE_REQ request = {space.get(), leave};
  char top[128];
  EQUAL(TEBOVSpaceResizeAll(&request, top, sizeof top), 0);
  EQUAL(top, "/dev/mapper/cachedev_md3");
  EQUAL(Shell("blockdev --getsize64 /dev/mapper/cachedev_md3"), Shell("blockdev --getsize64 /dev/md2"));
  TEBOVolumeMountAll();
  CHECK(IsMounted());
}

// While no array can be stopped.
template <class Work>
int DoWithoutStopping(const Work &work) {
  Shell("mv /sbin/mdadm /sbin/mdadm.real");
  Put("/sbin/mdadm", "#!/bin/sh\n[ $1 != -S ] || exit 1\nexec /sbin/mdadm.real \"$@\"\n");
  const int result = work();
  Shell("mv /sbin/mdadm.real /sbin/mdadm");
  return result;
}

// The array of the SSDs stays. By then the volume is whole without them, and is used that way.
void FailToDelete() {
  EQUAL(DoWithoutStopping([] { return TEBOVSpaceDelete(ReadSpace().get(), VSPACE_FCACHE, nullptr, 0, 0); }), -1);
  EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), 0);
  EQUAL(ReadSpace()->topPath, "");
  EQUAL(TEBOSpaceCanEnable("/volume1"), 1);
  EQUAL(TEBOSpaceSSDCacheDelete("/dev/md3"), 0);
}

// In a pool the volume's device gets the new name, too, and what the pool knows of the cache has to follow.
void RenameInPool() {
  EQUAL(Create({"a pool", SPACE_DEV_RAID, SPACE_REF_POOL, RAID_1, 0, "sdd"}), "/dev/vg1");
  SPACE_CREATE_INPUT request = {SPACE_REF_VOLUME};
  request.mebibytes = 600;
  CopyText(request.poolPath, sizeof request.poolPath, "/dev/vg1");
  CopyText(request.reference, sizeof request.reference, "/volume2");
  char path[128];
  EQUAL(TEBOSpaceCreate(&request, path, sizeof path), 0);
  EQUAL(TEBOVolumeCreate(ReadSpace(path).get(), FS_EXT4), 0);
  EQUAL(VolumeUnmount("/volume2"), 0);
  AddCache(SSD_CACHE_MODE_BACK, path, "/dev/md4");
  TEBOVolumeMountAll();
  FillFolder("/volume2");
  EQUAL(VolumeUnmount("/volume2"), 0);
  EQUAL(TEBOSpaceReferencePathChg(ReadSpace(path).get(), "/volume5", 1), 0);
  const auto mount = [] {
    TEBOVolumeMountAll();
    CheckFolder("/volume5");
    FLASHCACHE_STAT *cache = nullptr;
    EQUAL(ENTRY(TEBOFlashCacheStatGet)(nullptr, &cache), 1);
    CHECK(cache->dirty > 20 << 20);  // the pool lacks them
    EQUAL(VolumeUnmount("/volume5"), 0);
  };
  mount();

  TEBOVolumeMountAll();
  CutThePower({"/volume5", "sdc sdd",
               "cachedev_md4 cachedev_md4-cache cachedev_md4-part vg1-volume_5 vg1-tebo_vg_reserved_area",
               "/dev/md3 /dev/md4"});
  Shell(
      "mdadm -qA --run /dev/md3 /dev/sdd3; mdadm -qA --run /dev/md4 /dev/sdc1; lvm vgrename vg1 vg2 > /dev/null; "
      "udevadm settle");
  CHECK(TEBOSpaceMapFileDump() > 0);
  EQUAL(TLIBSpaceSsdCacheConfCheck(1), 0);
  EQUAL(TEBOVSpaceLoadAll(ReadSpace("/dev/vg2/volume_5").get(), nullptr, nullptr, 0), 0);
  mount();
  EQUAL(TEBOVSpaceUnloadAll(ReadSpace("/dev/vg2/volume_5").get(), nullptr, 0), 0);

  // Given up, the SSD becomes another cache: what it held then is nobody's.
  Shell("mdadm -qS /dev/md4");
  CHECK(TEBOSpaceMapFileDump() > 0);
  EQUAL(TLIBSpaceCacheInfoDelete(ReadSpace("/dev/vg2/volume_5").get()), 0);
  EQUAL(TLIBSpaceSsdCacheConfCheck(0), 0);
  AddCache(SSD_CACHE_MODE_BACK, "/dev/vg2/volume_5", "/dev/md4");
  EQUAL(TEBOSpaceDelete("/dev/vg2"), 0);
}

// What only an SSD has is kept for a space that isn't there, and nobody's once that was deleted.
void DeleteWithoutSsd() {
  const auto look = [] {
    CHECK(TEBOSpaceMapFileDump() > 0);
    EQUAL(TLIBSpaceSsdCacheConfCheck(1), 0);
  };
  EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
  Shell("mdadm -qS /dev/md2");
  look();
  EQUAL(TEBOSpaceSSDCacheDelete("/dev/md3"), -1);
  Shell("mdadm -qS /dev/md3");
  PullSsd();
  Assemble();
  look();
  EQUAL(DoWithoutStopping([] { return TEBOSpaceDelete("/dev/md2"); }), -1);
  EQUAL(TEBOSpaceCanEnable("/volume1"), 0);  // it still lacks what is on the SSD
  EQUAL(TEBOSpaceDelete("/dev/md2"), 0);
  ReturnSsd();
  Shell("mdadm -q -A --run /dev/md3 /dev/sdc1");
  look();
  EQUAL(TEBOSpaceSSDCacheDelete("/dev/md3"), 0);
  FLASHCACHE_CONFIG *known = nullptr;
  EQUAL(ENTRY(TEBOFlashCacheConfigGet)(nullptr, &known), 0);
  const Words ssd("/dev/sdc");
  PTLIBSZLIST partitions = nullptr;
  EQUAL(TEBOSpaceSSDCacheDiskInit(ssd, &partitions), 0);
}

void LoadAtOnce() {
  EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
  for (int i = 0; i < 3; i++)
    if (fork() == 0) _exit(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0) == 0 ? 0 : 1);
  for (int status; wait(&status) > 0;) EQUAL(status, 0);
}

// Its loop device goes with the process that made it, while the kernel is only about to hear of the layer.
void DieBeforeLayer() {
  EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
  Shell("mv /sbin/dmsetup /sbin/dmsetup.real");
  Put("/sbin/dmsetup",
      "#!/bin/sh\n[ \"$1 $2\" = 'create cachedev_md3' ] || exec /sbin/dmsetup.real \"$@\"\n"
      "kill -9 $(cut -d ' ' -f 4 /proc/$PPID/stat)\nsleep 1\n/sbin/dmsetup.real \"$@\"\ntouch /tmp/tried\n");
  const pid_t maker = fork();
  if (maker == 0) _exit(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0));
  int status;
  waitpid(maker, &status, 0);
  CHECK(WIFSIGNALED(status));
  Shell("until [ -e /tmp/tried ]; do sleep 0.1; done; mv /sbin/dmsetup.real /sbin/dmsetup");
}

// The tool of a killed process is a moment faster with one of the devices.
void LoadBesideOrphan() {
  EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
  Shell("mv /sbin/dmsetup /sbin/dmsetup.real");
  Put("/sbin/dmsetup",
      "#!/bin/sh\n[ \"$1 $2\" != 'create cachedev_md3-cache' ] || ! mkdir /tmp/orphan || /sbin/dmsetup.real \"$@\"\n"
      "exec /sbin/dmsetup.real \"$@\"\n");
  EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), 0);
  Shell("rmdir /tmp/orphan; mv /sbin/dmsetup.real /sbin/dmsetup");
}

uint64_t DirtyBytes() {
  FLASHCACHE_STAT *cache = nullptr;
  EQUAL(ENTRY(TEBOFlashCacheStatGet)(nullptr, &cache), 1);
  return cache->dirty;
}

// The configuration still knows a volume that isn't there, and whose cache had the same device.
void NameAbsentVolume(const char *device) {
  std::string uuid = "1:2:3:4", cache = device, volume = "/volume7";
  FLASHCACHE_CONFIG config = {};
  config.spaceUuid = uuid.data();
  config.cacheDevice = cache.data();
  config.reference = volume.data();
  EQUAL(ENTRY(TEBOFlashCacheConfigSet)(&config), 0);
}

// Its cache can't be taken out, and goes on as before.
void CheckKeepsCache(const char *use, const char *leave) {
  Shell(use);
  EQUAL(TEBOVSpaceDelete(ReadSpace().get(), VSPACE_FCACHE, nullptr, 0, 0), -1);
  Shell(leave);
  TEBOVolumeMountAll();
  Shell("dmsetup message cachedev_md3-cache 0 flush");  // else it may be full of what is long deleted
  const uint64_t before = DirtyBytes();
  Shell("head -c 10M /dev/urandom > $(mktemp -p /volume1); sync");
  CHECK(DirtyBytes() > before + (9 << 20));
  EQUAL(VolumeUnmount("/volume1"), 0);
}

// As file systems write their journals: this sector is to be on the disk when the command ends, whatever is in memory.
void ForceSector(const std::string &disk) {
  unsigned char command[10] = {0x2A, 0x08, 0, 0, 8, 0, 0, 0, 1}, sense[64], sector[512] = {1};
  sg_io_hdr_t request = {};
  request.interface_id = 'S', request.dxfer_direction = SG_DXFER_TO_DEV, request.timeout = 60'000;
  request.cmdp = command, request.cmd_len = sizeof command, request.sbp = sense, request.mx_sb_len = sizeof sense;
  request.dxferp = sector, request.dxfer_len = sizeof sector;
  EQUAL(ioctl(Open(disk.c_str(), O_RDWR).Get(), SG_IO, &request), 0);
  EQUAL(request.status, 0);
}

}  // namespace

KERNEL_TEST("all who load a large LUN's cache at once get it, and what a client forces to the disk is on the SSD") {
  MakeVolume(SPACE_REF_ISCSI, "sdg");  // of 3 TiB
  AddCache(SSD_CACHE_MODE_BACK);
  Shell("mkfs.ext4 -q -b 4096 /dev/mapper/cachedev_md3 100M");
  NameAbsentVolume("/dev/md3");
  LoadAtOnce();
  EQUAL(SectorOf("/dev/mapper/cachedev_md3"), "512\n");  // else its client's partitions wouldn't be found
  Shell("modprobe target_core_mod; mountpoint -q /sys/kernel/config || mount -t configfs none /sys/kernel/config");
  const ISCSI_LUN_STRUCT lun = ALun("LUN-1", 1, "/dev/md2");
  char object[PATH_MAX];
  EQUAL(TEBOiSCSILIOLuniBlockCreateVirtdev(&lun), 0);
  EQUAL(TEBOiSCSILIOLunIsLoad(&lun), 1);
  EQUAL(TEBOiSCSILIOLunHbaPath(&lun, object, sizeof object), 0);
  {
    const ServedObject client(object);
    const uint64_t before = DirtyBytes();
    ForceSector(client.path);
    CHECK(DirtyBytes() > before);
  }
  EQUAL(TEBOiSCSILIOLunUnload(&lun), 0);

  // It is served without a dead SSD that has nothing of its own.
  EQUAL(TEBOVSpaceDelete(ReadSpace().get(), VSPACE_FCACHE, nullptr, 0, 0), 0);
  EQUAL(ENTRY(TEBOFlashCacheConfigDelete)(nullptr), 0);
  AddCache(SSD_CACHE_MODE_AROUND);
  PullSsd();
  EQUAL(TEBOiSCSILIOLuniBlockCreateVirtdev(&lun), 0);
  EQUAL(ReadSpace()->topPath, "");
  EQUAL(TEBOiSCSILIOLunUnload(&lun), 0);
  EQUAL(TEBOSpaceDelete("/dev/md2"), 0);
}

KERNEL_TEST("what is forced to a disk with large sectors is written down in its cache, too") {
  PrepareDisks();
  const ServedDisk disk(1 << 30, 4096);
  FLASHCACHE_CREATE_REQ request = {"/dev/sdc", disk.path.c_str()};
  request.mode = SSD_CACHE_MODE_BACK;
  char layer[128];
  EQUAL(ENTRY(TEBOFlashCacheCreate)(&request, layer, sizeof layer), 0);
  CheckLayer("4096\n", layer);
  EQUAL(ENTRY(TEBOFlashCacheUnload)(layer), 0);
}

KERNEL_TEST("a small cache on a large SSD is loaded again, and taken out only when nothing uses its volume") {
  MakeVolume();
  const Space space = ReadSpace();
  NewCache cache(*space, SSD_CACHE_MODE_BACK, "/dev/sdg");  // of 3 TiB
  cache.config.size = 1 << 30;
  EQUAL(TEBOVSpaceCreate(space.get(), VSPACE_FCACHE, &cache.config, nullptr, 0), 0);
  // Small sectors make large writes slow. A volume has them as long as its file system may need them.
  for (const auto &[make, sector] :
       {std::pair("mkfs.ext4 -q -b 1024 -E nodiscard /dev/mapper/cachedev_md3 100M", "512\n"),
        std::pair("mkfs.btrfs -q -f -K /dev/mapper/cachedev_md3 2> /dev/null", "4096\n")}) {
    Shell(make);
    EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
    EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), 0);
    CheckLayer(sector);
  }
  DieBeforeLayer();
  EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), 0);
  CheckLayer("4096\n");
  LoadBesideOrphan();
  EQUAL(TEBOVolumeCreate(ReadSpace().get(), FS_EXT4), 0);
  FillFolder("/volume1");
  CheckKeepsCache("mountpoint -q /volume1", "umount /volume1");
  CheckKeepsCache(
      "dmsetup create old --table \"0 $(blockdev --getsz /dev/md2) snapshot /dev/mapper/cachedev_md3 /dev/sdd P 8\"",
      "dmsetup remove --retry old");
  Shell("mv /sbin/dmsetup /sbin/dmsetup.real");
  Put("/sbin/dmsetup",
      "#!/bin/sh\n[ $4 != flush ] || mount /dev/mapper/cachedev_md3 /volume1\nexec /sbin/dmsetup.real \"$@\"\n");
  CheckKeepsCache("true", "umount /volume1; mv /sbin/dmsetup.real /sbin/dmsetup");  // somebody mounts it meanwhile
  EQUAL(TEBOVSpaceDelete(ReadSpace().get(), VSPACE_FCACHE, nullptr, 0, 0), 0);
  EQUAL(VolumeMount("/dev/md2", "/volume1"), 0);
  CheckFolder("/volume1");
}

KERNEL_TEST("a volume whose written blocks are on its SSD alone waits for it, also over a power cut, and loses none") {
  MakeVolume();
  Shell("mdadm -q --grow /dev/md2 -z 512M");
  EQUAL(TEBOVolumeCreate(ReadSpace().get(), FS_EXT4), 0);
  EQUAL(VolumeUnmount("/volume1"), 0);
  AddCache(SSD_CACHE_MODE_BACK);
  TEBOVolumeMountAll();
  FillFolder("/volume1");
  FLASHCACHE_STAT *cache = nullptr;
  EQUAL(ENTRY(TEBOFlashCacheStatGet)(nullptr, &cache), 1);
  CHECK(cache->dirty > 20 << 20);

  CutThePower();
  PullSsd();
  EQUAL(Boot(), -1);
  CHECK(!IsMounted());
  EQUAL(VolumeMount("/dev/md2", "/volume1"), -1);
  for (const auto change : {TEBOFSCheck, TEBOFSExpand}) {  // what it would mend is sound with the SSD
    EQUAL(change("/dev/md2"), -1);
    EQUAL(TLIBCErrGet(), kErrNotReady);
  }
  EQUAL(TEBOVolumeCreate(ReadSpace().get(), FS_EXT4), -1);
  CheckWaits();

  // A cache that is taken for crashed holds its blocks no less.
  FLASHCACHE_CONFIG *config = nullptr;
  EQUAL(ENTRY(TEBOFlashCacheConfigGet)(nullptr, &config), 1);
  EQUAL(config->isCacheMissing, 1);
  config->mode = SSD_CACHE_MODE_BACK_CRASH;
  EQUAL(TLIBSpaceCacheInfoSet(ReadSpace().get(), config), 0);
  ReturnSsd();
  Assemble();
  CHECK(TEBOSpaceMapFileDump() > 0);
  EQUAL(TEBOSpaceSSDCacheDelete("/dev/md3"), -1);  // the start before has left the cache without a device
  Shell("mdadm -qS /dev/md2 /dev/md3");
  EQUAL(Boot(), 0);
  CheckFolder("/volume1");
  GrowSpace();
  CheckFolder("/volume1");

  EQUAL(VolumeUnmount("/volume1"), 0);
  EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
  for (const auto remove : {TEBOSpaceSSDCacheDelete, TEBOSpaceDelete}) EQUAL(remove("/dev/md3"), -1);
  EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), 0);
  FailToDelete();
  EQUAL(Shell("ls /dev/md3 2> /dev/null || true"), "");
  EQUAL(VolumeMount("/dev/md2", "/volume1"), 0);
  CheckFolder("/volume1");
}

KERNEL_TEST(
    "partitions are found over a cache, in whichever sectors they were made; a volume is deleted without its SSD") {
  MakeVolume();
  AddCache(SSD_CACHE_MODE_BACK);
  for (const char *label : {"gpt", "dos"}) {
    for (const char *sector : {"4096\n", "512\n"}) {
      EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
      // The table is on the SSD alone.
      Shell(
          Format("dmsetup create c --table \"0 $(blockdev --getsz /dev/md2) writecache s /dev/md2 /dev/md3 4096 0\"; "
                 "loop=$(losetup --find --show --sector-size %s /dev/mapper/c); "
                 "printf 'label: %s\\n,,L\\n' | sfdisk -q --no-reread $loop; sync; losetup -d $loop; "
                 "dmsetup remove --retry c",
                 std::string(Trim(sector)).c_str(), label));
      EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), 0);
      CheckLayer(sector);
      EQUAL(Shell("sfdisk -d /dev/mapper/cachedev_md3 | grep -c start="), "1\n");
    }
  }
  DeleteWithoutSsd();
}

KERNEL_TEST("what a cache passes on at once needs no SSD, and the configuration follows disks and names") {
  MakeVolume();
  AddCache(SSD_CACHE_MODE_AROUND);
  EQUAL(TEBOVolumeCreate(ReadSpace().get(), FS_EXT4), 0);
  FillFolder("/volume1");
  CheckFolder("/volume1");
  const auto shutDown = [] {
    EQUAL(VolumeUnmount("/volume1"), 0);
    EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
    Shell("rm -rf /tmp/space; mdadm -qS /dev/md2; [ ! -b /dev/md3 ] || mdadm -qS /dev/md3");
  };

  shutDown();
  Shell("rm /usr/tebo/etc/flashcache.conf");
  EQUAL(Boot(), 0);
  FLASHCACHE_CONFIG *config = nullptr;
  EQUAL(ENTRY(TEBOFlashCacheConfigGet)(nullptr, &config), 1);
  EQUAL(config->mode, SSD_CACHE_MODE_AROUND);
  EQUAL(config->id, "ssd_1");
  EQUAL(config->reference, "/volume1");
  EQUAL(config->isCacheMissing + config->isSpaceMissing, 0);
  CHECK(config->size > 0 && config->disks);
  EQUAL(ReadSpace()->topPath, "/dev/mapper/cachedev_md3");
  CheckFolder("/volume1");
  FillFolder("/volume1");

  LoseSsd();
  shutDown();
  EQUAL(Boot(), 0);
  EQUAL(ENTRY(TEBOFlashCacheConfigGet)(nullptr, &config), 0);
  CheckFolder("/volume1");

  shutDown();
  ReturnSsd();
  EQUAL(Boot(), 0);  // its space has no cache any more
  EQUAL(Shell("ls /dev/md3 2> /dev/null || true"), "");
  CheckFolder("/volume1");
  RenameInPool();
}

KERNEL_TEST(
    "an SSD array that was never bound to its space is bound at a boot, and keeps what others say on its disks") {
  MakeVolume();
  char *uuid = TEBOSpaceUUIDGet(ReadSpace().get()), device[128], cacheUuid[64];
  const Words ssd("/dev/sdc");
  SSD_CACHE_CREATE_REQ request = {RAID_1, ssd, uuid, 0, "/dev/md2", SSD_CACHE_MODE_NONE};
  const std::string start = "head -c 1M /dev/sdc | md5sum", before = Shell(start);
  EQUAL(TEBOSpaceSSDCacheCreate(&request, device, sizeof device), -1);  // that one runs
  EQUAL(Shell(start), before);
  request.mdPath = nullptr;
  EQUAL(TEBOSpaceSSDCacheCreate(&request, device, sizeof device), 0);
  EQUAL(RAIDUUIDGet(device, cacheUuid, sizeof cacheUuid), 1);
  const Space cache = ReadSpace(device);
  const std::unique_ptr<TEBO_BLOCK, decltype(&TEBOSpaceBlockFree)> block(TEBOSpaceBlockAlloc(), TEBOSpaceBlockFree);
  EQUAL(TEBOSpaceBlockGet(cache.get(), block.get()), 1);
  *block->cache = '\0';
  EQUAL(TEBOSpaceBlockSet(cache.get(), block.get()), 0);

  std::optional<ChangeLock> lock(std::in_place, "/run/space_block.md3", 5);
  const pid_t check = fork();
  if (check == 0) {
    lock.reset();
    _exit(TLIBSpaceSsdCacheConfCheck(0));
  }
  for (int i = 0; i < 100 && waitpid(check, nullptr, WNOHANG) == 0; i++) usleep(100'000);  // it is to wait for the lock
  CopyText(block->description, sizeof block->description, "Fast");
  EQUAL(TEBOSpaceBlockSet(cache.get(), block.get()), 0);
  lock.reset();
  waitpid(check, nullptr, 0);
  EQUAL(TEBOSpaceBlockGet(cache.get(), block.get()), 1);
  EQUAL(block->cache, cacheUuid);
  EQUAL(block->cacheMode, SSD_CACHE_MODE_AROUND);
  EQUAL(block->description, "Fast");
  EQUAL(TEBOSpaceBlockGet(ReadSpace().get(), block.get()), 1);
  EQUAL(block->cache, cacheUuid);
  free(uuid);
}

KERNEL_TEST("an SSD that takes the place of a lost one in a cache stays there") {
  MakeVolume();
  char *uuid = TEBOSpaceUUIDGet(ReadSpace().get()), device[128];
  const Words ssds("/dev/sdc /dev/sdd"), larger("/dev/sde");
  const SSD_CACHE_CREATE_REQ request = {RAID_1, ssds, uuid, 0, nullptr, SSD_CACHE_MODE_BACK};
  EQUAL(TEBOSpaceSSDCacheCreate(&request, device, sizeof device), 0);
  EQUAL(RAIDRebuildingWait(device, RAID_NORMAL), 0);
  EQUAL(RAIDRemoveDisk(device, "/dev/sdd1", 1), 0);
  // Whoever writes to a disk makes the device manager read its partitions again: it hears that they are gone, and takes them
  // out of their arrays.
  const std::string rule = "/run/udev/rules.d/10-slow.rules";
  Put(rule, "ACTION==\"remove\", KERNEL==\"sde1\", RUN+=\"/bin/sleep 2\"\n");
  Shell("udevadm control --reload");
  const Space cache = ReadSpace(device);
  SPACE_ADD_DISK_INPUT repair = {};
  repair.space = cache.get();
  repair.disks = larger;
  const int result = TEBOSpaceRepair(&repair);
  unlink(rule.c_str());
  EQUAL(result, 0);
  free(uuid);
}

KERNEL_TEST("a volume is used without its cache when that was written back, and deleted while nobody had it loaded") {
  MakeVolume();
  AddCache(SSD_CACHE_MODE_BACK);
  EQUAL(TEBOVolumeCreate(ReadSpace().get(), FS_EXT4), 0);
  FillFolder("/volume1");
  EQUAL(VolumeUnmount("/volume1"), 0);
  Shell("dmsetup message cachedev_md3-cache 0 flush");
  EQUAL(TEBOVSpaceUnloadAll(ReadSpace().get(), nullptr, 0), 0);
  EQUAL(TEBOSpaceSSDCacheDelete("/dev/md3"), 0);
  EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), 0);
  TEBOVolumeMountAll();
  CheckFolder("/volume1");
}

KERNEL_TEST("a volume forgets a clean cache that was deleted while its disks were away, but not when an SSD was, too") {
  MakeVolume();
  for (const auto &[members, result] : {std::pair("/dev/sdc1 /dev/sdd1", 0), std::pair("/dev/sdc1", -1)}) {
    const Space space = ReadSpace();
    NewCache cache(*space, SSD_CACHE_MODE_BACK, "/dev/sdc /dev/sdd");
    EQUAL(TEBOVSpaceCreate(space.get(), VSPACE_FCACHE, &cache.config, nullptr, 0), 0);
    EQUAL(TEBOVSpaceUnloadAll(space.get(), nullptr, 0), 0);
    Shell(Format("mdadm -qS /dev/md2 /dev/md3; mdadm -qA --run /dev/md3 %s", members));
    EQUAL(TEBOSpaceMapFileDump(), 1);
    EQUAL(TLIBSpaceSsdCacheConfCheck(1), 0);
    EQUAL(TEBOSpaceDelete("/dev/md3"), 0);
    Shell("mdadm -qA --run /dev/md2 /dev/sdb3");
    EQUAL(TEBOSpaceMapFileDump(), 1);
    EQUAL(TLIBSpaceSsdCacheConfCheck(1), 0);
    EQUAL(TEBOVSpaceLoadAll(ReadSpace().get(), nullptr, nullptr, 0), result);
  }
}
