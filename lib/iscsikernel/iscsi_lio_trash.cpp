// Deleted LUNs of extent pools. Their maps lie in the trash of their volume until the kernel has freed the extents.
//
// The name of one there, "@volume1~NAME~0", is also that of its object in the kernel, so no two have the same.
#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/iscsipool.h>

#include "base/change.h"
#include "common/background.h"
#include "common/draft.h"
#include "common/iscsi/iscsi_lun_files.h"
#include "common/spaces/space_records.h"
#include "common/tree.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

using MountedVolume = Owned<FS_INFO, FSInfoFree>;

constexpr char kTrashed[] = "fileio_1", kExtent[] = "Extent_";

std::string Trash(const std::string &volume) { return volume + "/@EP_trash"; }
std::string EntryOf(int lid, const std::string &name) {
  return Format("iSCSI_%d_%s%s_000", lid, kExtent, name.c_str());
}
std::string PathOf(const ISCSI_LUN_STRUCT &trashed) {
  return Format("%s/%s", Trash(trashed.rootpath).c_str(), EntryOf(trashed.lid, trashed.name).c_str());
}
std::string ObjectOf(const ISCSI_LUN_STRUCT &trashed) {
  return Format("%s/%s/%s", kLioObjects, kTrashed, trashed.name);
}

struct Entry {
  std::string file, name;
  int lid, snapshot;
  bool isNamed;  // as all in the trash are to be
};

std::optional<std::vector<Entry>> Entries(const std::string &volume, Place caller = Here()) {
  const std::string folder = Trash(volume), prefix = "@" + volume.substr(1) + "~";
  std::vector<Entry> entries;
  const AsRoot root;
  const Fd open = Open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (!open && errno == ENOENT) return entries;
  const auto files = open ? ListFolder(open.Get()) : std::nullopt;
  if (!files) return FAIL_AT(caller, kErrOpen, "Failed to opendir %s, errno=%m", folder.c_str()), std::nullopt;
  for (const FolderEntry &file : *files) {
    int lid, snapshot, length = 0;
    if (sscanf(file.name.c_str(), "FAMILY_L%d_S%d_%n", &lid, &snapshot, &length) == 2 && length > 0) {
      entries.push_back({file.name, file.name.substr(static_cast<size_t>(length)), lid, snapshot, false});
      continue;
    }
    auto map = IscsiLunFileNameOf(folder, file.name);
    if (!map || map->piece != 0 || (!map->isMap && !map->name.starts_with(kExtent))) continue;
    if (!map->isMap) map->name.erase(0, strlen(kExtent));
    const bool isNamed = map->name.starts_with(prefix);
    entries.push_back({file.name, std::move(map->name), map->lid, 0, isNamed});
  }
  return entries;
}

int MakeTrash(const std::string &volume, Place caller) {
  const std::string folder = Trash(volume);
  struct stat status;
  if (lstat(folder.c_str(), &status) == 0 && !S_ISDIR(status.st_mode)) unlink(folder.c_str());
  return mkdir(folder.c_str(), 0700) == 0 || (errno == EEXIST && chmod(folder.c_str(), 0700) == 0)
             ? 0
             : FAIL_AT(caller, kErrMakeFolder, "Fail to create directory '%s', errno=%m", folder.c_str());
}

// Brings a map into the trash, or to its name there: the first number that no other entry has, whatever its LUN was.
int Name(const std::string &from, const std::string &volume, int lid, std::string name, std::string *given,
         Place caller) {
  const AsRoot root;
  const ChangeLock lock(Trash(volume), 60);
  if (lock.Code()) return FAIL_AT(caller, lock.Code(), "Failed to lock the trash of %s, errno=%m", volume.c_str());
  const auto entries = Entries(volume, caller);
  if (!entries) return -1;
  // The kernel takes no longer path.
  const size_t others = Format("%s/%s", Trash(volume).c_str(), EntryOf(lid, "@~~00000").c_str()).size() + volume.size();
  name.resize(std::min(name.size(), kLioPathSize - std::min(kLioPathSize, others)));
  for (int number = 0;; number++) {
    *given = Format("@%s~%s~%d", volume.c_str() + 1, name.c_str(), number);
    if (std::none_of(entries->begin(), entries->end(), [given](const Entry &entry) { return entry.name == *given; }))
      break;
  }
  const std::string to = Trash(volume) + "/" + EntryOf(lid, *given);
  if (RenameToNew(AT_FDCWD, from, AT_FDCWD, to) != 0)
    return FAIL_AT(caller, kErrRename, "Fail to move %s to %s, errno=%m", from.c_str(), to.c_str());
  LogLine(LOG_INFO, caller.file, caller.line, "iSCSI Trash Collection: original trash VAAI lun(%s) rename to %s",
          name.c_str(), given->c_str());
  return 0;
}

// Calls visit(volume, entry) for what lies in the trash of any volume. False, recorded, when nobody can tell all of it.
template <class Visit>
bool VisitTrash(Visit visit, Place caller = Here()) {
  SpaceInfo spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0)
    return LogLine(LOG_ERR, caller.file, caller.line, "failed to enum volume info"), false;
  bool isKnown = true;
  for (const SPACE_INFO &space : Each(spaces)) {
    const auto entries = Entries(space.reference, caller);
    isKnown = isKnown && entries;
    if (!entries) continue;
    for (const Entry &entry : *entries) visit(space.reference, entry);
  }
  return isKnown;
}

bool IsTrashRecord(const ISCSI_LUN_STRUCT *trashed) {
  return trashed && trashed->vaai && trashed->rootpath[0] == '/' && IsIscsiLunName(trashed->name);
}

}  // namespace

int TEBOiSCSIVAAITrashFileRename(const char *volume, int lid, int snapshot, const char *name, char newName[256]) {
  if (!volume || !name || !newName || lid <= 0 || strchr(name, '/')) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string file = snapshot ? Format("FAMILY_L%d_S%d_%s", lid, snapshot, name) : EntryOf(lid, name);
  std::string given;
  if (Name(Trash(volume) + "/" + file, volume, lid, name, &given, Here()) < 0) return -1;
  return CopyText(newName, sizeof ISCSI_LUN_STRUCT::name, given) ? 0 : RECORD(kErrTooSmall);
}

int TEBOiSCSIVAAIFileRemove(const ISCSI_LUN_STRUCT *lun, int later) {
  if (!IsTrashRecord(lun)) return FAIL(kErrBadParameter, "Bad parameters");
  MountedVolume mounted;
  if (FSInfoGet(lun->rootpath, Out(mounted)) != 1 || mounted->access != FS_READ_WRITE)
    return later ? 0 : FAIL(kErrReadOnly, "This volume is crash, can not remove lun(%s)", lun->name);
  if (!later && LioStart() < 0) return -1;
  const AsRoot root;
  const ChangeLock lock(IscsiLunLock(lun->lid), 60);
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock LUN %s, errno=%m", lun->name);
  // Others would get its extents while initiators still write there.
  if (TEBOiSCSILIOLunIsLoad(lun)) return FAIL(kErrNotReady, "The kernel still serves lun(%s)", lun->name);
  const std::string map = IscsiLunFile(*lun);
  if (access(map.c_str(), F_OK) != 0 && errno == ENOENT) return 0;
  std::string name;
  if (MakeTrash(lun->rootpath, Here()) < 0 || Name(map, lun->rootpath, lun->lid, lun->name, &name, Here()) < 0)
    return FAILED("Fail to move Lun %s to trash can", lun->name);
  if (later) return 0;

  // The LUN is gone now: what fails from here on waits in the trash.
  ISCSI_LUN_STRUCT trashed = *lun;
  CopyText(trashed.name, sizeof trashed.name, name);
  InBackground([&] { TEBOiSCSITrashVAAILUNDelete(&trashed); });
  return 0;
}

int TEBOiSCSIVAAILunReload(const ISCSI_LUN_STRUCT *trashed) {
  uint32_t size, shift;
  if (!IsTrashRecord(trashed)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string map = PathOf(*trashed), object = ObjectOf(*trashed);
  if (LioStart() < 0) return -1;
  if (TEBOiSCSIVolumeVAAIEnable(trashed->rootpath) < 0)
    return FAILED("Fail to enable vaai on this volume (%s)", trashed->rootpath);
  if (TEBOiSCSIVAAIExtentSizeAndShiftGet(trashed->rootpath, &size, &shift) < 0) return -1;
  if (TEBOiSCSIIsDirectory(object.c_str(), nullptr))
    return FAIL(kErrExists, "VAAI trash storage object already exists: %s", object.c_str());
  const AsRoot root;
  const auto extents = ReadPoolNumber(map, kMapExtentsAt, sizeof(uint64_t));
  if (!extents || !IsPoolFile(map, ISCSI_POOL_MAP)) return FAIL(kErrMalformed, "%s is no map of extents", map.c_str());
  ISCSI_LUN_STRUCT whole = *trashed;
  whole.bytes = *extents << shift;
  return LioCreate(whole, object, LioMapOptions(whole, map), map, Here());
}

int TEBOiSCSIVAAILunUnload(const ISCSI_LUN_STRUCT *trashed) {
  if (!IsTrashRecord(trashed)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string object = ObjectOf(*trashed);
  if (!TEBOiSCSIIsDirectory(object.c_str(), nullptr))
    return FAIL(kErrNotFound, "Trash storage object does not exist: %s", object.c_str());
  return LioRemove(object);
}

int TEBOiSCSITrashVAAILUNDelete(const ISCSI_LUN_STRUCT *trashed) {
  if (!IsTrashRecord(trashed)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string map = PathOf(*trashed), object = ObjectOf(*trashed);
  const AsRoot root;
  const ChangeLock lock(map, 60);
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock %s, errno=%m", map.c_str());
  if (access(map.c_str(), F_OK) != 0 && errno == ENOENT) return 0;  // another process was faster
  if (!IsPoolBodyEmpty(map) || IsPoolFile(map, ISCSI_POOL_MAP)) {   // else it was never finished, and has no extents
    if (LioRemove(object) < 0 || TEBOiSCSIVAAILunReload(trashed) < 0) return -1;
    const int freed = LioWrite(object + "/control", "fd_unmap_all=1\n");
    // The map keeps the name until the kernel has forgotten it.
    if (TEBOiSCSIVAAILunUnload(trashed) < 0 || freed < 0) return -1;
  }
  return unlink(map.c_str()) == 0 ? 0 : FAIL(kErrUnlink, "Fail to remove '%s', errno=%m", map.c_str());
}

int TEBOiSCSIVAAITrashCount() {
  int count = 0;
  VisitTrash([&count](const char *volume, const Entry &entry) {
    std::string given;
    count++;
    if (!entry.isNamed && Name(Trash(volume) + "/" + entry.file, volume, entry.lid, entry.name, &given, Here()) < 0)
      LOG(LOG_ERR, "iSCSI Trash Collection: fail to rename the VAAI trash lun(%s)", entry.file.c_str());
  });
  return count;
}

int TEBOiSCSIVAAITrashClean() {
  int result = 0;
  const bool isKnown = VisitTrash([&result](const char *volume, const Entry &entry) {
    if (!entry.isNamed) return;
    ISCSI_LUN_STRUCT trashed{};
    trashed.lid = entry.lid;
    trashed.vaai = 1;
    trashed.type = ISCSI_LUN_FILE;
    CopyText(trashed.name, sizeof trashed.name, entry.name);
    CopyText(trashed.rootpath, sizeof trashed.rootpath, volume);
    if (TEBOiSCSITrashVAAILUNDelete(&trashed) < 0)
      result = FAILED("Can not clean trash '%s' in '%s'", entry.file.c_str(), volume);
  });
  return isKnown ? result : -1;
}
