// The kernel's object for a LUN, which targets link to.
//
// Its "udev_path", which the kernel only keeps, is written last: it says what the object serves, and that all of its
// settings are made.
#include "common/common.h"

#include <sys/statvfs.h>
#include <tebosdk/fs.h>
#include <tebosdk/iscsipool.h>
#include <tebosdk/ssdcache.h>

#include "base/change.h"
#include "base/loop_module.h"
#include "common/iscsi/iscsi_lun_files.h"
#include "common/iscsi/iscsi_luns.h"
#include "common/spaces/foreign_groups.h"
#include "common/spaces/renew_layers.h"
#include "common/spaces/space_records.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

constexpr char kFiles[] = "fileio_0", kBlocks[] = "iblock_0";

std::string Served(const ISCSI_LUN_STRUCT &lun) {
  const std::string_view root = lun.rootpath;
  return lun.type == ISCSI_LUN_FILE && !root.starts_with("/dev/") ? IscsiLunFile(lun) : std::string(root);
}

std::string ObjectIn(const char *kind, const ISCSI_LUN_STRUCT &lun) {
  return Format("%s/%s/%s", kLioObjects, kind, LioObjectName(lun.name).c_str());
}

// To the kernel, files that can't be written are a block device, and a block device may be a file.
std::string Object(const ISCSI_LUN_STRUCT &lun) {
  const bool isBlock = lun.type == ISCSI_LUN_BLOCK;
  const std::string other = ObjectIn(isBlock ? kFiles : kBlocks, lun);
  return access(other.c_str(), F_OK) == 0 ? other : ObjectIn(isBlock ? kBlocks : kFiles, lun);
}

// A device over a LUN's files: a loop device for each, joined to one. All go with their last user, which is this process
// until the kernel's object has the device, so that nothing stays when it is killed.
class Joined {
 public:
  int Make(const ISCSI_LUN_STRUCT &lun, int pieces, bool readOnly, Place caller) {
    std::string table;
    LoadLoopModule();
    for (int piece = 0; piece < pieces; piece++) {
      Arguments command = {"/sbin/losetup", "--find", "--show"};
      if (readOnly) command.emplace_back("--read-only");
      command.push_back(IscsiLunFile(lun, piece));
      const ToolOutput loop = RunForOutput(command, caller);
      if (loop.status != 0) return FAIL_AT(caller, kErrDevice, "Failed to set up a device for piece %d", piece);
      Use(std::string(Trim(loop.text)), {"/sbin/losetup", "-d"});
      const uint64_t start = static_cast<uint64_t>(piece) << IscsiPieceShift(lun),
                     length = std::min(lun.bytes - start, uint64_t{1} << IscsiPieceShift(lun));
      table += Format("%s%llu %llu linear %s 0", piece ? "," : "", static_cast<unsigned long long>(start / 512),
                      static_cast<unsigned long long>(length / 512), device.c_str());
    }
    if (pieces == 1) return 0;
    const std::string name = Format("iscsi_%s", BaseName(device));  // free, as the loop device was
    if (Run({"/sbin/dmsetup", "create", "--concise",
             Format("%s,,,%s,%s", name.c_str(), readOnly ? "ro" : "rw", table.c_str())},
            caller) != 0)
      return FAIL_AT(caller, kErrDevice, "Failed to join the %d pieces of LUN %s", pieces, lun.name);
    Use("/dev/mapper/" + name, {"/sbin/dmsetup", "remove", "--deferred"});
    return 0;
  }

  std::string device;

 private:
  void Use(const std::string &path, Arguments remove) {
    device = path;
    used_.push_back(Open(path.c_str(), O_RDONLY));
    remove.push_back(path);
    Run(remove);  // once nobody uses it
  }

  std::vector<Fd> used_;
};

// One that the machine made is the same whenever the LUN is loaded.
int SetSerial(const ISCSI_LUN_STRUCT &lun, const std::string &object, Place caller) {
  constexpr auto kNobodys = static_cast<uid_t>(-1);
  char serial[37];
  if (TEBOiSCSIUUIDGenMD5FromName(serial, sizeof serial, &lun, nullptr) < 0) return -1;
  // Reservations are kept below the kernel's own folder for it; those of an earlier LUN of this name are over.
  const std::string reservations = ReadFirstLine(Format("%s/dbroot", kLioRoot)).value_or("/var/target") + "/pr";
  if (TEBOFSMkdirP(reservations.c_str(), nullptr, 0, kNobodys, kNobodys, 0755) < 0) return -1;
  const std::string old = reservations + "/aptpl_" + serial;
  if (unlink(old.c_str()) != 0 && errno != ENOENT)
    return FAIL_AT(caller, kErrUnlink, "Failed to remove existed PR temporary file: %s", old.c_str());
  return LioWrite(object + "/wwn/vpd_unit_serial", serial, caller);
}

int Create(const ISCSI_LUN_STRUCT &lun, const char *kind, const std::string &options, Place caller) {
  return LioCreate(lun, ObjectIn(kind, lun), options, Served(lun), caller);
}

int CreateOnDevice(const ISCSI_LUN_STRUCT &lun, const std::string &device, bool readOnly, Place caller) {
  return Create(lun, kBlocks, Format("udev_path=%s,readonly=%d", device.c_str(), readOnly), caller);
}

// As a file, each write is on the disk when it is answered, unless it is buffered: initiators that know the LUN from the time
// when it was one file believe so. A block device would keep it in memory until they ask.
int CreateAsFile(const ISCSI_LUN_STRUCT &lun, const std::string &device, const char *buffered, Place caller) {
  const std::string options = Format("fd_dev_name=%s%s", device.c_str(), buffered);
  return LioCreate(lun, ObjectIn(kFiles, lun), options, Served(lun), caller, true);
}

// Initiators ask for single writes to be on the disk at once. The kernel's block object forgets that where the device knows
// no such writes, as a loop device; its file object doesn't.
bool ForgetsForcedWrites(const std::string &device) {
  const Heap<char> path(realpath(device.c_str(), nullptr));
  return path && ReadFirstLine(Format("/sys/block/%s/queue/fua", BaseName(path.get()))) == "0";
}

// Clients that look for their disk by its model find it as before.
int CreateOnBuffered(const ISCSI_LUN_STRUCT &lun, const std::string &device, Place caller) {
  if (CreateAsFile(lun, device, ",fd_buffered_io=1", caller) < 0) return -1;
  WriteInto(ObjectIn(kFiles, lun) + "/wwn/product_id", "IBLOCK");
  return 0;
}

// Only one process at a time makes a LUN's object. One that was left half-made, or serves something else, goes; the
// kernel keeps it while a target shows it.
template <class Make>
int Register(const ISCSI_LUN_STRUCT &lun, Make make, Place caller = Here()) {
  if (!IsIscsiLunName(lun.name)) return FAIL_AT(caller, kErrBadParameter, "No name for a LUN: %s", lun.name);
  if (LioStart(caller) < 0) return -1;
  const AsRoot root;
  const ChangeLock lock(IscsiLunLock(lun.lid), 60);
  if (lock.Code()) return FAIL_AT(caller, lock.Code(), "Failed to lock LUN %s, errno=%m", lun.name);
  if (TEBOiSCSILIOLunIsLoad(&lun)) return 0;
  for (const char *kind : {kFiles, kBlocks})
    if (LioRemove(ObjectIn(kind, lun), caller) < 0) return -1;
  return make(caller);
}

}  // namespace

int LioCreate(const ISCSI_LUN_STRUCT &lun, const std::string &object, const std::string &options,
              const std::string &served, Place caller, bool isDeviceAsFile) {
  const auto create = [&] {
    if (LioMake(object, caller) < 0 || LioWrite(object + "/control", options + "\n", caller) < 0 ||
        SetSerial(lun, object, caller) < 0 || LioWrite(object + "/enable", "1\n", caller) < 0)
      return -1;
    // Initiators that were told of a cache ask for writes that the kernel would refuse without one. What they free on a
    // device may still be read from memory.
    if (isDeviceAsFile && (LioWrite(object + "/attrib/emulate_write_cache", "1\n", caller) < 0 ||
                           LioWrite(object + "/attrib/unmap_zeroes_data", "0\n", caller) < 0))
      return -1;
    if (lun.blocksize == 4096 && !lun.vaai && LioWrite(object + "/attrib/block_size", "4096\n", caller) < 0) return -1;
    const AsRoot root;
    if (!lun.pre_alloc) WriteInto(object + "/attrib/emulate_tpu", "1\n");  // where the storage can give back space
    return LioWrite(object + "/udev_path", served, caller);
  };
  if (create() == 0) return 0;
  const KeepRecord record;
  LogLine(LOG_ERR, caller.file, caller.line, "Unable to register TCM/ConfigFS storage object: %s", object.c_str());
  LioRemove(object, caller);
  return -1;
}

// Devices get their names anew when the machine starts, or when other disks are in it. A space that was being renamed may have
// the LUN's next name.
int IscsiCheckSpace(const ISCSI_LUN_STRUCT &lun, const SPACE_INFO &space, Place caller) {
  if (space.referenceType == SPACE_REF_ISCSI &&
      (strcmp(space.reference, lun.name) == 0 || IsIscsiLunNextName(lun.lid, space.reference)))
    return 0;
  return FAIL_AT(caller, kErrConflict, "%s holds %s, not lun %s", lun.rootpath, space.reference, lun.name);
}

std::string LioMapOptions(const ISCSI_LUN_STRUCT &lun, const std::string &map) {
  const int volume = IscsiPoolNumber(map);
  return Format("fd_dev_name=%s,fd_dev_size=%llu,fd_map_table=1,fd_vol_num=%d,fd_epp_vol_num=%d", map.c_str(),
                static_cast<unsigned long long>(lun.bytes), volume, volume);
}

int TEBOiSCSILIOLunHbaPath(const ISCSI_LUN_STRUCT *lun, char *path, int size) {
  const AsRoot root;
  if (!lun || !path || size < 1) return FAIL(kErrBadParameter, "Bad parameters");
  if (lun->type != ISCSI_LUN_FILE && lun->type != ISCSI_LUN_BLOCK)
    return FAIL(kErrMalformed, "Unknow lun type, lid:%d name:%s", lun->lid, lun->name);
  return CopyText(path, static_cast<size_t>(size), Object(*lun)) ? 0 : RECORD(kErrTooSmall);
}

int TEBOiSCSILIOLunIsLoad(const ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  const AsRoot root;
  return ReadFirstLine(Object(*lun) + "/udev_path") == Served(*lun);
}

int TEBOiSCSILIOLunFileioCreateVirtdev(const ISCSI_LUN_STRUCT *lun) {
  if (!lun || lun->bytes == 0) return FAIL(kErrBadParameter, "Bad parameters");  // to the kernel, 0 is no end at all
  // The file of one with storage offload is a map of extents: to a kernel without their pools it would be the disk.
  if (lun->vaai && !TEBOiSCSIVAAIIsModuleAlive())
    return FAIL(kErrNotInKernel, "Fail to enable vaai on this volume (%s)", lun->rootpath);
  return Register(*lun, [lun](Place caller) -> int {
    // The kernel would make a missing file, and serve an empty disk. Held, its volume stays mounted until the kernel has it.
    const std::string path = Served(*lun);
    struct stat file;
    struct statvfs volume;
    const Fd held = Open(path.c_str(), O_PATH | O_NOFOLLOW);
    if (!held || fstat(held.Get(), &file) != 0 || fstatvfs(held.Get(), &volume) != 0)
      return FAIL_AT(caller, errno == ENOENT ? kErrNotFound : kErrStat, "Failed to find %s, errno=%m", path.c_str());
    if (!S_ISREG(file.st_mode) && !S_ISBLK(file.st_mode))
      return FAIL_AT(caller, kErrMalformed, "%s is no file", path.c_str());
    if (S_ISREG(file.st_mode) && !IsIscsiVolumeMounted(lun->rootpath))
      return FAIL_AT(caller, kErrNotFound, "%s isn't mounted", lun->rootpath);
    if (S_ISREG(file.st_mode) && file.st_size == 0)
      return FAIL_AT(caller, kErrMalformed, "%s has lost its data", path.c_str());
    if (lun->vaai)
      return IsPoolFile(path, ISCSI_POOL_MAP) && IscsiPoolNumber(path) > 0 && path.size() < kLioPathSize
                 ? Create(*lun, kFiles, LioMapOptions(*lun, path), caller)
                 : FAIL_AT(caller, kErrMalformed, "%s is no map of extents", path.c_str());
    // A first piece that is longer than a piece has taken all the data.
    const uint64_t piece = uint64_t{1} << IscsiPieceShift(*lun);
    const bool isWhole = S_ISBLK(file.st_mode) || static_cast<uint64_t>(file.st_size) > piece || lun->bytes <= piece;
    const bool readOnly = S_ISREG(file.st_mode) && (volume.f_flag & ST_RDONLY);
    if (isWhole && !readOnly && path.size() < kLioPathSize)
      return Create(*lun, kFiles,
                    Format("fd_dev_name=%s,fd_dev_size=%llu,thin_provision=%d,block_size=%d", path.c_str(),
                           static_cast<unsigned long long>(lun->bytes), lun->pre_alloc != 1, lun->blocksize),
                    caller);
    Joined pieces;
    const int count = isWhole ? 1 : static_cast<int>((lun->bytes + piece - 1) / piece);
    if (pieces.Make(*lun, count, readOnly, caller) < 0) return -1;
    return readOnly ? CreateOnDevice(*lun, pieces.device, true, caller) : CreateAsFile(*lun, pieces.device, "", caller);
  });
}

int TEBOiSCSILIOLuniBlockCreateVirtdev(const ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  return Register(*lun, [lun](Place caller) -> int {
    SpaceInfo space;
    if (TEBOSpaceInfoGet(lun->rootpath, Out(space)) < 1)
      return FAIL_AT(caller, kErrNotFound, "get space from %s failed", lun->rootpath);
    if (IscsiCheckSpace(*lun, *space, caller) < 0) return -1;
    for (const char *each : {space->path, space->topPath}) StopClientsOf(each);
    RenewLayers(*space);
    const std::string_view device = Trim(space->topPath[0] ? space->topPath : space->path);
    if (!device.starts_with("/dev/"))
      return FAIL_AT(caller, kErrDevice,
                     "lid:%d name:%s szRootPath:%s IBLOCK: Please reference a valid /dev/ block_device", lun->lid,
                     lun->name, lun->rootpath);
    const std::string path(device);
    return ForgetsForcedWrites(path) ? CreateOnBuffered(*lun, path, caller) : CreateOnDevice(*lun, path, false, caller);
  });
}

int TEBOiSCSILIOLunLoad(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  if (TEBOSpaceCanEnable(lun->name) <= 0) return FAIL(kErrNotReady, "%s can not enable", lun->name);
  if (lun->type == ISCSI_LUN_FILE && lun->vaai) {
    uint32_t size, shift;
    if (TEBOiSCSIVolumeVAAIEnable(lun->rootpath) < 0)
      return FAILED("Fail to enable vaai on this volume (%s)", lun->rootpath);
    if (TEBOiSCSIVAAIExtentSizeAndShiftGet(lun->rootpath, &size, &shift) < 0) return -1;
    lun->extent_size = static_cast<int32_t>(size);
  }
  if (TEBOiSCSILIOLunIsLoad(lun)) return 0;
  switch (lun->type) {
    case ISCSI_LUN_FILE:
      return TEBOiSCSILIOLunFileioCreateVirtdev(lun);
    case ISCSI_LUN_BLOCK:
      return TEBOiSCSILIOLuniBlockCreateVirtdev(lun);
    default:
      return FAIL(kErrMalformed, "Failed to add lun, Unknow lun type, lid:%d name:%s", lun->lid, lun->name);
  }
}

int TEBOiSCSILIOLunUnload(const ISCSI_LUN_STRUCT *lun) {
  char object[PATH_MAX];
  if (TEBOiSCSILIOLunHbaPath(lun, object, sizeof object) < 0) return -1;
  if (!TEBOiSCSIIsDirectory(object, nullptr))
    return FAIL(kErrNotFound, "TCM/ConfigFS storage object does not exist: %s", object);
  return LioRemove(object);
}

int TEBOiSCSILIOLunStatusGet(int lid) {
  constexpr int kLoaded = 12;
  if (lid < 1 || lid > ISCSI_MAX_LID) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  if (TEBOiSCSIIETLIOSupport() != ISCSI_LIO) return LOG(LOG_ERR, "None-Supported LIO"), 0;
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = lid});
  if (!conf) return FAILED("Failed to get config"), 0;
  if (!conf.Lun()) return FAIL(kErrNotFound, "Failed to get lid:%d", lid), 0;
  return TEBOiSCSILIOLunIsLoad(conf.Lun()) ? kLoaded : 0;
}
