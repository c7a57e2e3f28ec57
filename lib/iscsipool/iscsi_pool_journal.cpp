// The journal, which the pools of all volumes share.
#include "common/common.h"

#include <tebosdk/copy.h>
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "base/change.h"
#include "common/folders.h"
#include "common/spaces/space_records.h"
#include "iscsipool/iscsipool_internal.h"

namespace {

constexpr char kUsualFolder[] = "/var/db/iscsi", kFolderKey[] = "vaai_journal_rootpath", kJournal[] = "/EP_JNL",
               kLock[] = "/run/EP_JNL";

std::string Kernels(const char *attribute) { return Format("%s/%s", kKernelPools, attribute); }

int MakeFolder(const std::string &folder, Place caller = Here()) {
  constexpr auto kNobodys = static_cast<uid_t>(-1);
  return TEBOFSMkdirP(folder.c_str(), nullptr, 0, kNobodys, kNobodys, 0755) == 0
             ? 0
             : FAIL_AT(caller, kErrMakeFolder, "failed to mkdir %s, errno=%m", folder.c_str());
}

// Whether one can look into a folder: where a volume is merely not mounted, the journal with the pools' last changes only
// seems to be missing. With mayBeGone there may be no such volume any more.
int CheckVolume(const std::string &folder, bool mayBeGone, Place caller = Here()) {
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(folder.c_str(), &volume) < 0 || PoolFsGet(volume.root, caller)) return 0;
  SpaceInfo spaces;
  if (!mayBeGone || TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0) return -1;
  for (const SPACE_INFO &space : Each(spaces))
    if (strcmp(space.reference, volume.root) == 0) return -1;
  return 0;
}

// Under another name until it is whole.
int MakeJournal(const std::string &folder) {
  constexpr uint64_t kUsualSize = 64, kMega = 1 << 20;
  const auto wanted = KeyValue(kDefaults, "vaai_journal_size_in_megabyte");
  const uint64_t size = (wanted ? ParseNumber<uint32_t>(*wanted).value_or(0) : kUsualSize) * kMega;
  if (size == 0) return FAIL(kErrMalformed, "No size for the journal: %s", wanted->c_str());
  const std::string path = folder + kJournal, draft = path + ".new";
  PoolBlock head;
  uint64_t reached;
  unlink(draft.c_str());
  if (TEBOiSCSIFileTrunc(draft.c_str(), size + kPoolHead, &reached, ISCSI_GROW_ZEROS) == 0 &&
      PoolFillFile(draft, ISCSI_POOL_JOURNAL, nullptr,
                   {{kPoolBlockAt, head.Put(4, size / 512)}, {kPoolCountersAt, {}}, {kPoolMoreCountersAt, {}}}) == 0) {
    if (rename(draft.c_str(), path.c_str()) == 0 && IsSynced(folder)) return 0;
    RECORD(kErrRename);
  }
  const KeepRecord record;
  unlink(draft.c_str());
  return FAILED("Failed to make the journal %s", path.c_str());
}

}  // namespace

int TEBOiSCSIConfJournalRootPathGet(char *folder, int size, int standard) {
  const AsRoot asRoot;
  if (!folder || size < 1) return FAIL(kErrBadParameter, "Bad parameters");
  const int length = standard ? 0 : TLIBCFileGetKeyValue(kSettings, kFolderKey, folder, size, 0);
  if (length < 0 && (access(kSettings, F_OK) == 0 || errno != ENOENT)) return FAILED("failed to get journal root path");
  if (length > 1) return length + 1 < size ? 0 : RECORD(kErrTooSmall);
  return CopyText(folder, static_cast<size_t>(size), kUsualFolder) ? 0 : RECORD(kErrTooSmall);
}

int TEBOiSCSIJournalEnabled() { return IsPoolSwitchOn(Kernels("ext_jnl_enable")); }

int TEBOiSCSIVAAIJournalFileCreate(const char * /*unused*/) {
  char folder[PATH_MAX];
  const AsRoot root;
  const ChangeLock lock(kLock, 60);
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock the journal, errno=%m");
  if (TEBOiSCSIJournalEnabled()) return 0;
  if (TEBOiSCSIConfJournalRootPathGet(folder, sizeof folder, 0) < 0 || CheckVolume(folder, false) < 0 ||
      MakeFolder(folder) < 0)
    return -1;
  const std::string path = std::string(folder) + kJournal;
  struct stat status;
  const bool isNew = lstat(path.c_str(), &status) != 0;
  if (isNew && errno != ENOENT) return FAIL(kErrStat, "Failed to find %s, errno=%m", path.c_str());
  if (isNew ? MakeJournal(folder) < 0 : Run({"/usr/tebo/sbin/epck", "--vaaick", "log"}) != 0)
    return isNew ? -1 : FAIL(kErrCommand, "The journal %s is not consistent", path.c_str());
  if (WriteInto(Kernels("ext_jnl_path"), path + "\n") && WriteInto(Kernels("ext_jnl_enable"), "1\n")) return 0;
  const int result = FAIL(kErrWrite, "VAAI journal file(%s) is not workable, errno=%m", path.c_str());
  if (isNew) unlink(path.c_str());
  return result;
}

int TEBOiSCSIVAAIJournalRootPathChange(const char *folder) {
  char now[PATH_MAX];
  const std::string target = folder ? folder : kUsualFolder;
  if (target.size() < 2 || target[0] != '/' || target.find_first_of("\"\r\n") != std::string::npos)
    return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const ChangeLock lock(kLock, 60);
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock the journal, errno=%m");
  if (TEBOiSCSIJournalEnabled()) return FAIL(kErrNotReady, "Fail to change VAAI journal root path, journal is used");
  if (TEBOiSCSIConfJournalRootPathGet(now, sizeof now, 0) < 0) return -1;
  if (now == target) return 0;
  if (CheckVolume(now, true) < 0 || CheckVolume(target, false) < 0 || MakeFolder(target) < 0) return -1;

  const std::string from = std::string(now) + kJournal, to = target + kJournal;
  struct stat old, there;
  const bool exists = lstat(from.c_str(), &old) == 0;
  if (!exists && errno != ENOENT) return FAIL(kErrStat, "Failed to find %s, errno=%m", from.c_str());
  // The same folder under another name has it already.
  const bool isMoved =
      exists && !(lstat(to.c_str(), &there) == 0 && there.st_ino == old.st_ino && there.st_dev == old.st_dev);
  const auto drop = [&to] {
    const KeepRecord record;
    if (unlink(to.c_str()) != 0 && errno != ENOENT)
      LOG(LOG_ERR, "Failed to remove new VAAI journal %s, err=%m", to.c_str());
    return -1;
  };
  if (isMoved) {
    TEBOCopyArgs options{};
    options.overwrite = options.keepOwner = 1;
    if (TEBOFileCopy(from.c_str(), to.c_str(), &options) < 0 || !IsSynced(to) || !IsSynced(target)) {
      FAIL(kErrCopy, "Failed to copy VAAI journal from :%s, to :%s, errno=%m", from.c_str(), to.c_str());
      return drop();
    }
  }
  if (SetSetting(kFolderKey, folder ? target : "") < 0) return isMoved ? drop() : -1;
  if (isMoved && unlink(from.c_str()) != 0)
    return FAIL(kErrUnlink, "Failed to remove original VAAI journal %s, err=%m", from.c_str());
  return 0;
}
