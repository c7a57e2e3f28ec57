// Making the settings of LUNs agree with what is on the disks.
#include "common/common.h"

#include <ctype.h>
#include <tebosdk/fs.h>
#include <tebosdk/iscsikernel.h>

#include "common/folders.h"
#include "common/iscsi/iscsi_luns.h"
#include "common/spaces/space_records.h"
#include "iscsilun/iscsilun_internal.h"

namespace {

using MountedVolume = Owned<FS_INFO, FSInfoFree>;

// The first space of this type, with the reference and at the path that are wanted; nullptr when there is none.
SPACE_INFO *Find(SPACE_INFO *list, int type, const char *reference, const char *path) {
  for (SPACE_INFO &space : Each(list))
    if (space.referenceType == type && (!reference || strcmp(space.reference, reference) == 0) &&
        (!path || strcmp(space.path, path) == 0 || strcmp(space.topPath, path) == 0))
      return &space;
  return nullptr;
}

// Nothing holds the LUN's data any more: it leaves the settings and its targets. Backup tasks wait for it.
int Forget(const ISCSI_LUN_STRUCT &lun, Place caller = Here()) {
  LogLine(LOG_WARNING, caller.file, caller.line, "The data of lid:%d name:%s is gone from %s", lun.lid, lun.name,
          lun.rootpath);
  return IscsiLunDelete(
             lun.lid, [](const ISCSI_LUN_STRUCT &) { return true; }, [](ISCSI_LUN_STRUCT &) { return 0; }, caller) == 0
             ? 0
             : -1;
}

// A held LUN as the settings have it.
struct HeldLun {
  IscsiLunHold hold;
  IscsiStoredLun stored;
  explicit HeldLun(int lid) : hold(lid), stored(lid) {}
  int Update(ISCSI_LUN_STRUCT lun) { return IscsiLunUpdate(hold, stored, lun); }
};

// Gives 1 when the LUN was changed or removed.
int RepairOnVolume(HeldLun &held, SPACE_INFO *spaces) {
  ISCSI_LUN_STRUCT lun = *held.stored.Lun();
  struct stat first;
  const AsRoot root;
  const std::string file = IscsiLunFile(lun);
  if (lstat(file.c_str(), &first) == 0) {
    uint64_t bytes = 0;
    if (!S_ISREG(first.st_mode)) return 0;
    if (TEBOiSCSILunSizeGet(&lun, &bytes) < 0)
      return FAILED("Failed to get target size: %s, errno=0x%X", lun.name, static_cast<unsigned>(TLIBCErrGet())), 0;
    if (bytes == lun.bytes) return 0;
    lun.bytes = bytes;
    return held.Update(lun) == 0;
  }
  if (errno != ENOENT) return 0;
  // A volume that is merely not mounted still has the LUN. Only those inside the machine are spaces.
  MountedVolume mounted;
  const int isMounted = FSInfoGet(lun.rootpath, Out(mounted));
  const bool isInternal = isdigit(static_cast<unsigned char>(lun.rootpath[strlen("/volume")])),
             isGone = isMounted == 0 && isInternal && !Find(spaces, SPACE_REF_VOLUME, lun.rootpath, nullptr);
  const bool isMissing = lstat(file.c_str(), &first) != 0 && errno == ENOENT;  // it may have been mounted just now
  return isMissing && (isMounted == 1 || isGone) && Forget(lun) == 0;
}

// The spaces were listed before the LUN was waited for: its own may have come since, or got its name.
bool HasNoSpace(const ISCSI_LUN_STRUCT &lun) {
  SpaceInfo now;
  return TEBOSpaceInfoEnum(SPACE_REF_ISCSI, Out(now)) >= 0 && !Find(now.get(), SPACE_REF_ISCSI, lun.name, nullptr);
}

int RepairOnSpace(HeldLun &held, SPACE_INFO *spaces) {
  ISCSI_LUN_STRUCT lun = *held.stored.Lun();
  SPACE_INFO *space = Find(spaces, SPACE_REF_ISCSI, lun.name, lun.rootpath);
  bool isRenamed = false;
  if (!space) {  // its device has another path now
    space = Find(spaces, SPACE_REF_ISCSI, lun.name, nullptr);
    if (space && Find(space->next, SPACE_REF_ISCSI, lun.name, nullptr))
      return LOG(LOG_ERR, "More than one space may be that of lid:%d name:%s", lun.lid, lun.name), 0;
  }
  if (!space) {  // an interrupted change may have left it another name
    space = Find(spaces, SPACE_REF_ISCSI, nullptr, lun.rootpath);
    if (!space || !IsIscsiLunNextName(lun.lid, space->reference)) return HasNoSpace(lun) && Forget(lun) == 0;
    isRenamed = TEBOSpaceReferencePathChg(space, lun.name, 1) == 0;
    if (!isRenamed) return 0;
    ForgetIscsiLunNextName(lun.lid);
  }
  const char *device = *space->topPath ? space->topPath : space->path;
  uint64_t bytes = 0;
  if (TEBOSpaceDevSizeGet(device, &bytes) < 0) {
    LOG(LOG_ERR, "Failed to get size of %s [0x%04X %s:%d]", device, static_cast<unsigned>(TLIBCErrGet()),
        TLIBCErrorGetFile(), TLIBCErrorGetLine());
    bytes = space->size;
  }
  if (bytes == lun.bytes && strcmp(device, lun.rootpath) == 0) return isRenamed;
  lun.bytes = bytes;
  CopyText(lun.rootpath, sizeof lun.rootpath, device);
  return held.Update(lun) == 0;
}

// Ends what an interrupted move has left: files with a mark that the settings have elsewhere. When they know no such LUN, it
// came with its disks, or they were lost: then the files stay, and the marks mean nothing any more.
void EndMoves(const std::string &volume) {
  const std::string folder = IscsiLunFolder(volume);
  for (const std::string &mark : Glob(folder + "/.iSCSI_*").value_or(std::vector<std::string>())) {
    const std::string path = folder + "/" + (BaseName(mark) + 1);
    const auto file = IscsiLunFileNameOf(folder, BaseName(path));
    struct stat here, hidden;
    if (!file || lstat(mark.c_str(), &hidden) != 0) continue;
    const bool isThere = lstat(path.c_str(), &here) == 0;
    const IscsiLunHold hold(file->lid);  // nobody moves it now
    IscsiStoredLun stored(file->lid);
    if (!hold || !stored.IsRead()) continue;
    const std::string current = stored ? IscsiLunFile(*stored.Lun(), file->piece) : path;
    const std::vector<std::string> names = NotedIscsiLunNames(file->lid);
    // One of another name is another machine's, or was there before the settings were lost.
    const bool isOwn = stored && (file->name == stored.Lun()->name ||
                                  std::find(names.begin(), names.end(), file->name) != names.end());
    if (isThere && isOwn && current != path) {
      if (here.st_ino != hidden.st_ino || access(current.c_str(), F_OK) != 0) continue;
      unlink(path.c_str());
    }
    unlink(mark.c_str());
  }
}

int RemoveData(const ISCSI_LUN_STRUCT &lun, int later) {
  if (lun.vaai) return TEBOiSCSIVAAIFileRemove(&lun, later);
  MountedVolume mounted;
  if (FSInfoGet(lun.rootpath, Out(mounted)) == 1 && mounted->access == FS_READ_WRITE) return TEBOiSCSIFileRemove(&lun);
  return LOG(LOG_ERR, "This volume is crash, skip to remove lun(%s)", lun.name), 0;
}

}  // namespace

int TEBOiSCSIRepairConfig(SPACE_INFO *spaces) {
  const AsRoot root;
  IscsiConf conf({.flags = ISCSI_LOAD_ALL});
  if (!conf) return FAILED("Failed to Get all configs, errno=0x%X", static_cast<unsigned>(TLIBCErrGet())), 0;
  int repaired = 0;
  for (const ISCSI_LUN_STRUCT &lun : conf.Luns()) {
    HeldLun now(lun.lid);  // a move or a deletion may have ended meanwhile
    if (now.hold && now.stored)
      repaired += now.stored.Lun()->type == ISCSI_LUN_FILE ? RepairOnVolume(now, spaces) : RepairOnSpace(now, spaces);
  }
  return repaired;
}

int TEBOiSCSIRestoreSpaces(SPACE_INFO *spaces) {
  int restored = 0;
  const AsRoot root;
  for (const SPACE_INFO &space : Each(spaces))
    if (space.referenceType == SPACE_REF_VOLUME) EndMoves(space.reference);
  for (const SPACE_INFO &space : Each(spaces))
    if (space.referenceType == SPACE_REF_VOLUME) restored += std::max(TEBOiSCSIConfRestoreFile(space.reference), 0);
  for (SPACE_INFO &space : Each(spaces))
    if (space.referenceType == SPACE_REF_ISCSI) restored += std::max(TEBOiSCSIConfRestoreBlock(&space), 0);
  return restored;
}

int TEBOiSCSIRepair() {
  SpaceInfo spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME | SPACE_REF_ISCSI, Out(spaces)) < 0)
    return FAILED("Failed to enum space info, errno=0x%X", static_cast<unsigned>(TLIBCErrGet()));
  const int repaired = TEBOiSCSIRepairConfig(spaces.get());
  return repaired + TEBOiSCSIRestoreSpaces(spaces.get());
}

int TEBOiSCSIVolumeLunsRemove(const char *path, int later) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string volume(WithoutSlash(path));  // as the settings have it
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_ROOTPATH, .rootpath = volume.c_str()});
  if (!conf) return -1;
  // One that has just moved to another volume isn't meant.
  const auto isHere = [&volume](const ISCSI_LUN_STRUCT &stored) { return stored.rootpath == volume; };
  const auto remove = [later](const ISCSI_LUN_STRUCT &stored) {
    return RemoveData(stored, later) < 0 ? -1 : (lunbkp_taskconfig_update(nullptr, &stored), 0);
  };
  for (const ISCSI_LUN_STRUCT &lun : conf.Luns())
    if (IscsiLunDelete(lun.lid, isHere, remove) < 0)
      return FAILED("failed to remove iscsi lun lid:%d config on %s (0x%X)", lun.lid, path,
                    static_cast<unsigned>(TLIBCErrGet()));
  return 0;
}
