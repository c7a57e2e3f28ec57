// Giving the data of a service a place, and moving it to another one.
#include "common/common.h"

#include "common/accounts/name_service.h"

#include <pwd.h>
#include <tebosdk/copy.h>
#include <tebosdk/fs.h>
#include <tebosdk/service.h>
#include <tebosdk/steps/copy.h>

#include "common/accounts/homes.h"
#include "common/foreign_disk.h"
#include "common/kernel/mounts.h"
#include "common/links.h"
#include "common/moves/move_place.h"
#include "common/moves/retire.h"
#include "common/outlive_caller.h"
#include "common/services/service_config.h"
#include "common/tree.h"
#include "servicedata/servicedata_internal.h"

namespace {

constexpr uid_t kOwner = 1024;
constexpr gid_t kGroup = 100;
constexpr char kReason[] = "data-move";

// What has the data open: the service of that name.
std::string ServiceOf(const TEBO_SERVICE_SETTING &setting) { return BaseName(setting.link); }

bool IsConfigured(const std::string &service) {
  return access(ServiceLayerPath(service, kShipped).c_str(), F_OK) == 0 || errno != ENOENT;
}

constexpr char kMySql[] = "/usr/tebo/etc/rc.d/S21mysql.sh";
bool RunsMySql(const TEBO_SERVICE_SETTING &setting) {
  return setting.id == SERVICE_DATA_MYSQL && KeyValue(kSettings, "runmysql") == "yes" && access(kMySql, X_OK) == 0;
}

int PauseUser(const TEBO_SERVICE_SETTING &setting) {
  const std::string service = ServiceOf(setting);
  if (IsConfigured(service)) return TLIBServicePauseByReason(service.c_str(), kReason);
  return RunsMySql(setting) && Run({kMySql, "stop"}) != 0 ? int{RECORD(kErrScript)} : 0;
}

int ResumeUser(const TEBO_SERVICE_SETTING &setting) {
  const std::string service = ServiceOf(setting);
  const KeepRecord record;
  const auto resume = [&] {
    if (IsConfigured(service)) return TLIBServiceResumeByReason(service.c_str(), kReason);
    return RunsMySql(setting) && Run({kMySql, "start"}) != 0 ? -1 : 0;
  };
  const int result = resume();
  return result < 0 ? resume() : result;  // what ran doesn't stay down for one failure
}

// Whether the service is still paused by a change that was interrupted.
bool IsWaiting(const TEBO_SERVICE_SETTING &setting) {
  const std::string service = ServiceOf(setting);
  const KeepRecord record;
  return IsConfigured(service) && TLIBServicecfgInfoFind(service.c_str(), kReason, TLIB_SERVICECFG_CUSTOM) == 1;
}

constexpr TEBOCopyArgs kAsItIs = {.keepOwner = 1, .copyACL = 1};

// What opens no disk, or acts for nobody, where the data comes from must not do so in its new place, which cp doesn't know.
bool Copy(const std::string &from, const std::string &to, Place caller) {
  const Fd folder = Open(from.c_str(), O_RDONLY | O_DIRECTORY);
  if (!folder || !IsMountedWithout(folder.Get(), ST_NODEV | ST_NOSUID))
    return Run({"/bin/cp", "-a", "--", from, to}, caller) == 0;
  return TEBOCopyWhole(from.c_str(), to.c_str(), &kAsItIs) == 0 && IsWhole(from, to);
}

std::string DraftOf(const std::string &path) { return path + ".new"; }

// A copy with its owners and modes, without which a database doesn't start. It takes its place when all of it is on the
// disk; what was there before stays beside it.
int CopyWhole(const std::string &from, const std::string &to, Place caller = Here()) {
  const std::string draft = DraftOf(to);
  std::string aside;
  if (RemoveTree(draft, caller) < 0) return -1;
  const auto fail = [&](int code, const std::string &path) {
    FAIL_AT(caller, code, "Failed to make %s, errno=%m", path.c_str());
    const KeepRecord keep;
    return RemoveTree(draft), -1;
  };
  if (!Copy(from, draft, caller)) return fail(kErrCopy, draft);
  const Fd copied = Open(draft.c_str(), O_RDONLY | O_DIRECTORY);
  MarkCopy(draft, from);
  if (!copied || syncfs(copied.Get()) != 0) return fail(kErrWrite, draft);
  if (MakeWay(to, from, &aside, caller) < 0) return fail(kErrMove, to);
  if (rename(draft.c_str(), to.c_str()) != 0) return fail(kErrMove, to);
  return syncfs(copied.Get()) == 0 ? 0 : fail(kErrWrite, to);
}

int CopyData(const TEBO_SERVICE_SETTING &setting, const std::string &path, int volumeType) {
  constexpr int kForeign = VOLUME_USB | VOLUME_SATA;
  // Such a disk may have no owners, and fewer letters for names.
  if (setting.shareKind != SERVICE_DATA_IN_FOLDER || !(volumeType & kForeign) || TLIBCIsJackBrick())
    return CopyWhole(setting.target, path);
  if (TEBOCopyDirToExternal(setting.target, path.c_str(), 1, &kAsItIs) < 0) return -1;
  MarkCopy(path, setting.target);
  return 0;
}

int SetLink(const TEBO_SERVICE_SETTING &setting, const std::string &target, Place caller = Here()) {
  constexpr char kLinks[] = "/var/services";
  if (!IsFolder(kLinks)) {
    unlink(kLinks);
    if (mkdir(kLinks, 0755) != 0 || chmod(kLinks, 01777) != 0)
      return FAIL_AT(caller, errno == ENOSPC ? kErrNoSpace : kErrMakeFolder, "Failed to mkdir : %s, errno=%m", kLinks);
  }
  if (ReplaceLink(setting.link, target)) return 0;
  return FAIL_AT(caller, kErrWrite, "Failed to create link of %s for share=%s, errno=%m", setting.link, setting.share);
}

std::string LinkTarget(const TEBO_SERVICE_SETTING &setting) {
  char place[PATH_MAX] = "";
  return readlink(setting.link, place, sizeof place - 1) > 0 ? place : "";
}

// Data is found by its link alone. The setting and the path must outlive what this gives.
Record RecordOf(const TEBO_SERVICE_SETTING &setting, const std::string &copy) {
  const auto leadsToCopy = [&] { return LinkTarget(setting) == copy; };
  const auto change = [&, leadsToCopy] {
    FinishCopy(copy);  // what is in use is never taken for a mere copy
    IsSynced(copy);
    SetLink(setting, copy);
    return leadsToCopy();  // also a change that fails may have been made
  };
  return {.leadsToCopy = leadsToCopy, .change = change, .leadsToName = true};
}

// Which external disk has the database, whatever number that gets next time.
int RememberVolume(const char *volume, Place caller = Here()) {
  char uuid[64];
  if (TEBOFSUuidGet(volume, uuid, sizeof uuid) == 0 && SetSetting("pgsql_fs_uuid", uuid) == 0) return 0;
  LogLine(LOG_ERR, caller.file, caller.line, "Fail to set pgsql FS UUID");
  return -1;
}

int MakeFolder(const TEBO_SERVICE_SETTING &setting, const std::string &path, Place caller = Here()) {
  const std::string parent = path.substr(0, path.rfind('/'));
  if (TEBOFSMkdirP(parent.c_str(), nullptr, 1, kOwner, kGroup, 0755) < 0 ||
      TEBOFSMkdirP(path.c_str(), nullptr, 1, kOwner, kGroup, 0755) < 0)
    return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to prepare path [%s]", path.c_str()), -1;
  if (setting.shareKind != SERVICE_DATA_IN_DATABASES) return 0;
  // The server takes a folder that is its own.
  const char *server = setting.id == SERVICE_DATA_PGSQL ? "postgres" : "mysql";
  passwd account{};
  Heap<char> texts;
  const KeepRecord record;
  if (FindEntry(getpwnam_r, "getpwnam_r", server, kErrNoSuchUser, account, texts) < 0) return 0;
  return chown(path.c_str(), account.pw_uid, account.pw_gid) == 0 && chmod(path.c_str(), 0700) == 0 ? 0 : -1;
}

bool IsAway(const std::string &volume) {
  const auto mounts = ReadMounts();
  return !mounts ||
         std::none_of(mounts->begin(), mounts->end(), [&](const Mount &each) { return each.path == volume; });
}

struct Destination {
  VOLUME_PATH_INFO volume;
  std::string path;
};

std::optional<Destination> DestinationOn(const char *volume, const TEBO_SERVICE_SETTING &setting,
                                         Place caller = Here()) {
  Destination to;
  char folder[PATH_MAX];
  if (VolumePathParseEx(volume, &to.volume) < 0 || TEBOShareBinPathGet(to.volume.root, folder, sizeof folder) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Fail to get share repo path of volume [%s]", volume);
    return std::nullopt;
  }
  to.path = std::string(folder) + '/' + setting.sharePath;
  return to;
}

// The link follows as soon as the data has arrived.
int MoveData(const TEBO_SERVICE_SETTING &setting, const Destination &to, Place caller = Here()) {
  const std::string_view target = setting.target;
  if (!target.ends_with(setting.sharePath))
    return FAIL_AT(caller, kErrBadPath, "%s is no data of ours", setting.target);
  const std::string oldFolder(target.substr(0, target.size() - strlen(setting.sharePath) - 1));
  if (CheckTargetFolderSize(setting.sharePath, nullptr, oldFolder.c_str(), to.volume.root) != 0)
    return FAIL_AT(caller, kErrNoRoom, "Failed to get check free space. [Volume %s] ", to.volume.root);
  if (JudgeMounts(setting.target, caller) < 0) return -1;
  const std::string parent = to.path.substr(0, to.path.rfind('/'));
  if (TEBOFSMkdirP(parent.c_str(), nullptr, 1, kOwner, kGroup, 0755) < 0) return -1;
  if (PauseUser(setting) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "%s can't be moved while it is in use", setting.target);
    return ResumeUser(setting), -1;
  }
  const Record record = RecordOf(setting, to.path);
  const Rest rest = {.clock = CopyClock()};
  const bool isCopied = CopyData(setting, to.path, to.volume.type) == 0;
  // The old data must be gone before the new one changes: nobody could tell which is which.
  const bool isMoved = isCopied && Retire(setting.target, to.path, rest, &record) == 0;
  if (!isMoved) LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to move %s", setting.target);
  if (isCopied && LinkTarget(setting) == setting.target) {
    const KeepRecord keep;
    RemoveTree(to.path);
  }
  const bool runs = ResumeUser(setting) == 0;
  if (!runs) LogLine(LOG_ERR, caller.file, caller.line, "%s doesn't run again", setting.share);
  return isMoved && runs ? 0 : -1;
}

// What a killed move has left on other volumes: its copy, or old data that was being deleted.
void FinishMove(const TEBO_SERVICE_SETTING &setting) {
  if (!setting.onVolume) return;
  const KeepRecord keep;
  for (const Mount &mount : ReadMounts().value_or(std::vector<Mount>())) {
    const auto old = mount.path.starts_with("/volume") ? DestinationOn(mount.path.c_str(), setting) : std::nullopt;
    if (!old || old->path == setting.target) continue;
    RemoveTree(DraftOf(old->path));
    DiscardCopy(old->path, setting.target);
    FinishRetiring(old->path, setting.target, {});
  }
}

}  // namespace

int TEBOServiceShareCreate(const TEBO_SERVICE_SETTING *setting, const char *path) {
  const AsRoot root;
  if (INVALID(!setting || setting->shareKind > SERVICE_DATA_IN_DATABASES || !path || !*path)) return -1;
  if (setting->shareKind != SERVICE_DATA_IN_SHARE) return MakeFolder(*setting, path);
  if (TLIBServiceShareDefaultShareCreateWrapper(setting->share, path) < 0 && TLIBCErrGet() != kErrShareExists)
    return FAILED_BY("failed to Set share");
  TLIBServiceTypeReload(SERVICE_TYPE_FILE_PROTOCOL);
  return 0;
}

int TEBOServiceVolumeChange(const TEBO_SERVICE_SETTING *setting, const char *volume) {
  const AsRoot root;
  if (INVALID(!setting || setting->shareKind > SERVICE_DATA_IN_DATABASES || !volume || !*volume)) return -1;
  if (setting->shareKind == SERVICE_DATA_IN_SHARE) return 0;
  const auto to = DestinationOn(volume, *setting);
  if (!to) return -1;
  if (!setting->onVolume) return MakeFolder(*setting, to->path);
  // Its service is paused meanwhile.
  const auto move = [&] {
    const DataLock lock(static_cast<int>(setting->id));
    return lock ? MoveData(*setting, *to) : -1;
  };
  return OutliveCaller(move).value_or(-1);
}

static int SetData(int id, const char *volume) {
  TEBO_SERVICE_SETTING setting;
  const DataLock lock(id);
  if (!lock) return -1;
  if (TEBOServiceSettingGet(id, &setting) < 0) return FAILED_BY("Failed to Get info of service id = %d", id);
  auto to = DestinationOn(volume, setting);
  if (!to) return -1;
  if (setting.shareKind != SERVICE_DATA_IN_SHARE) FinishMove(setting);
  const bool isThere = setting.onVolume && strcmp(setting.volumePath, to->volume.root) == 0;
  if (setting.shareKind == SERVICE_DATA_IN_SHARE) {
    Share share;
    if (TEBOShareGet(setting.share, Out(share)) == 0)
      to->path = share->szPath;  // wherever it is
    else if (TLIBCErrGet() != kErrNoSuchShare || TEBOServiceShareCreate(&setting, to->path.c_str()) < 0)
      return -1;
    if (to->path != setting.target && SetLink(setting, to->path) < 0) return -1;
  } else if (setting.onVolume && !isThere) {
    if (MoveData(setting, *to) < 0) return -1;
  } else if (!isThere) {
    if ((!IsFolder(to->path) && MakeFolder(setting, to->path) < 0) || SetLink(setting, to->path) < 0) return -1;
  } else if (IsWaiting(setting) && ResumeUser(setting) < 0) {
    return -1;
  }
  return TLIBCIsJackBrick() && id == SERVICE_DATA_PGSQL ? RememberVolume(to->volume.root) : 0;
}

int TEBOServiceSet(int id, const char *volume) {
  const AsRoot root;
  if (INVALID(!volume || !*volume)) return -1;
  if (id < kFirstService || id > kLastService) return RECORD(kErrBadParameter);
  return OutliveCaller([=] { return SetData(id, volume); }).value_or(-1);
}

static int PlaceData(int id) {
  TEBO_SERVICE_SETTING setting;
  char volume[PATH_MAX];
  const DataLock lock(id);  // else what is moving now would come back
  if (!lock) return -1;
  if (TEBOServiceSettingGet(id, &setting) < 0) return -1;
  CopyText(volume, sizeof volume, setting.volumePath);
  // What lies on a disk that is away would be hidden for good by another place.
  if (!setting.onVolume && *volume && strcmp(setting.target, kNoHomes) != 0 && IsAway(volume))
    return FAIL(kErrNoVolume, "The data of %s is on %s, which is away", setting.share, volume);
  if (!setting.onVolume && TEBOServiceNewVolumeDecide(&setting, volume, sizeof volume) < 1) return -1;
  if (SetData(id, volume) == 0) return 0;
  return FAILED_BY("Failed to set service share %s: volume = %s", setting.share, volume);
}

int TEBOServiceShareSet(int id) {
  const AsRoot root;
  return OutliveCaller([=] { return PlaceData(id); }).value_or(-1);
}

int TEBOServiceShareSetByName(const char *share) {
  if (INVALID(!share)) return -1;
  const int id = TEBOServiceShareIDGetByShareName(share);
  return id == SERVICE_DATA_NONE ? int{RECORD(kErrBadParameter)} : TEBOServiceShareSet(id);
}

int TEBOServiceLinkSet(int id, const char *target) {
  const AsRoot root;
  TEBO_SERVICE_SETTING setting;
  if (INVALID(!target || !*target)) return -1;
  if (TEBOServiceSettingGet(id, &setting) < 0) return FAILED_BY("Failed to get service info : id = %d", id);
  return SetLink(setting, target);
}

int TEBOServiceLinkRemove(int id) {
  const AsRoot root;
  TEBO_SERVICE_SETTING setting;
  if (TEBOServiceSettingGet(id, &setting) < 0) return FAILED_BY("Failed to get service info : id = %d", id);
  if (unlink(setting.link) == 0 || errno == ENOENT) return 0;
  return FAIL(kErrUnlink, "unlink : %s, errno=%m", setting.link);
}

int TEBOServiceShareGen(const TEBO_SERVICE_SETTING *setting, char *name, int size) {
  if (INVALID(!setting || setting->shareKind > SERVICE_DATA_IN_DATABASES || !name || size < 1)) return -1;
  constexpr const char *kFolders[] = {"@", "", "@database/"};
  const std::string text = std::string(kFolders[setting->shareKind]) + setting->share;
  return CopyText(name, static_cast<size_t>(size), text) ? 0 : (RECORD(kErrNoMemory), static_cast<int>(text.size()));
}

int TEBOServiceShareUpdate(const char *oldShare, const char *newShare, const char *path) {
  if (INVALID(!oldShare || !newShare || !path)) return -1;
  const int old = TEBOServiceIDGet(oldShare), now = TEBOServiceIDGet(newShare);
  if (old && TEBOServiceLinkRemove(old) < 0) FAILED("Failed to remove the link of %s", oldShare);
  if (now && TEBOServiceLinkSet(now, path) < 0) FAILED("Failed to link %s to %s", newShare, path);
  return 0;
}
