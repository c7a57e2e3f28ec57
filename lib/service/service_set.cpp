#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/share.h>
#include <tebosdk/volume.h>

#include "common/tree.h"
#include "service/service_internal.h"

namespace {

// A copy with its owners and modes, without which a database doesn't start. It takes its place when all of it is on the
// disk; what was there before stays beside it.
int CopyData(const std::string &from, const std::string &to, Place caller = Here()) {
  const std::string draft = to + ".new", aside = Format("%s.%lld", to.c_str(), static_cast<long long>(time(nullptr)));
  if (RemoveTree(draft, caller) < 0) return -1;
  const auto fail = [&](int code, const std::string &path) {
    FAIL_AT(caller, code, "Failed to make %s, errno=%m", path.c_str());
    const KeepRecord keep;
    return RemoveTree(draft), -1;
  };
  if (Run({"/bin/cp", "-a", "--", from, draft}, caller) != 0) return fail(kErrCopy, draft);
  const Fd copied = Open(draft.c_str(), O_RDONLY | O_DIRECTORY);
  if (!copied || syncfs(copied.Get()) != 0) return fail(kErrWrite, draft);
  if (rmdir(to.c_str()) != 0 && errno != ENOENT && rename(to.c_str(), aside.c_str()) != 0) return fail(kErrMove, aside);
  return rename(draft.c_str(), to.c_str()) == 0 ? 0 : fail(kErrMove, to);
}

int SetLink(const TEBO_SERVICE_SETTING &setting, const std::string &target, Place caller = Here()) {
  constexpr char kLinks[] = "/var/services";
  const std::string draft = std::string(setting.link) + ".new";
  if (mkdir(kLinks, 0755) != 0 && errno != EEXIST)
    return FAIL_AT(caller, kErrMakeFolder, "Failed to mkdir : %s, errno=%m", kLinks);
  unlink(draft.c_str());
  if (symlink(target.c_str(), draft.c_str()) == 0 && rename(draft.c_str(), setting.link) == 0) return 0;
  return FAIL_AT(caller, kErrWrite, "Failed to create link of %s, errno=%m", setting.link);
}

// Which external disk has the database, whatever number that gets next time.
int RememberVolume(const char *volume, Place caller = Here()) {
  char uuid[64];
  if (TEBOFSUuidGet(volume, uuid, sizeof uuid) == 0 && SetSetting("pgsql_fs_uuid", uuid) == 0) return 0;
  LogLine(LOG_ERR, caller.file, caller.line, "Fail to set pgsql FS UUID");
  return -1;
}

}  // namespace

int TEBOServiceSet(int id, const char *volumePath) {
  if (INVALID(!volumePath || !*volumePath)) return -1;
  TEBO_SERVICE_SETTING setting;
  if (TEBOServiceSettingGet(id, &setting) < 0) return FAILED_BY("Failed to Get info of service id = %d", id);
  if (id != SERVICE_DATA_PRINTER && id != SERVICE_DATA_PGSQL)
    return FAIL(kErrNotSupported, "%s can't be placed yet", setting.share);
  VOLUME_PATH_INFO volume;
  char bin[PATH_MAX], oldBin[PATH_MAX];
  if (VolumePathParseEx(volumePath, &volume) < 0 || TEBOShareBinPathGet(volume.root, bin, sizeof bin) < 0)
    return FAILED("Fail to get share repo path of volume [%s]", volumePath);
  const bool isThere = setting.onVolume && strcmp(setting.volumePath, volume.root) == 0;
  const std::string path = std::string(bin) + '/' + setting.sharePath, folder = path.substr(0, path.rfind('/'));
  constexpr uid_t kOwner = 1024;
  constexpr gid_t kGroup = 100;
  if (!isThere && !setting.onVolume && TEBOFSMkdirP(path.c_str(), nullptr, 0, kOwner, kGroup, 0755) < 0)
    return FAILED_BY("Failed to prepare path [%s]", path.c_str());
  if (!isThere && setting.onVolume) {
    if (TEBOShareBinPathGet(setting.volumePath, oldBin, sizeof oldBin) < 0) return -1;
    if (CheckTargetFolderSize(setting.sharePath, nullptr, oldBin, volume.root) != 0)
      return FAIL(kErrNoRoom, "Failed to get check free space. [Volume %s] ", volume.root);
    if (TEBOFSMkdirP(folder.c_str(), nullptr, 0, kOwner, kGroup, 0755) < 0 || CopyData(setting.target, path) < 0)
      return FAILED_BY("Failed to move %s to %s", setting.target, volume.root);
  }
  if (!isThere && SetLink(setting, path) < 0) return -1;
  if (TLIBCIsJackBrick() && id == SERVICE_DATA_PGSQL && RememberVolume(volume.root) < 0) return -1;
  if (!isThere && setting.onVolume && TEBOVolumeIsWritable(setting.volumePath) && RemoveTree(setting.target) < 0)
    LOG(LOG_ERR, "%s stays", setting.target);
  return 0;
}
