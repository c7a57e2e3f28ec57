#include "common/common.h"

#include "common/accounts/account_folders.h"

#include <sys/fsuid.h>
#include <tebosdk/home.h>
#include <tebosdk/share.h>

#include "common/accounts/homes.h"
#include "common/sqlite.h"
#include "index/index_internal.h"

namespace {

constexpr char kSwitch[] = "runpersonalpictoport", kPhotoDatabase[] = ".TEBOQPLDB";
constexpr char kSchema[] = "/usr/tebo/teboman/phpsrc/sql/pphoto.sql";

using User = Owned<TEBOUSER, TEBOUserFree>;

bool IsYes(const char *path, const char *key) { return TLIBCFileCheckKeyValue(path, key, "yes", 0); }

int MakeDatabase(const char *path) {
  const auto schema = ReadFile(kSchema);
  if (!schema) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kSchema);
  Sqlite database;
  if (sqlite3_open_v2(path, Out(database), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, nullptr) != SQLITE_OK ||
      sqlite3_exec(database.get(), schema->c_str(), nullptr, nullptr, nullptr) != SQLITE_OK || chmod(path, 0777) != 0)
    return FAIL(kErrOpen, "Failed to make %s: %s", path, sqlite3_errmsg(database.get()));
  return 0;
}

// The home is the user's, who may have put anything there: all is done with no more rights than that.
int MakeFolder(const TEBOUSER &user) {
  char folder[PATH_MAX], database[PATH_MAX];
  if (TEBOIndexQPLPhotoPathGet(user.szName, folder, sizeof folder) < 0 ||
      TEBOIndexQPLDBPathGet(user.szName, database, sizeof database) < 0)
    return -1;
  const AsRoot root;
  const AsUser self(user.szName, user.uid, user.gid);
  if (!self) return FAIL(kErrPermission, "Fail to seteuid(%u). %m", user.uid);
  const int state = SDKICheckFolderState(folder);
  if (state < 0) return -1;
  if (state == 0 && (unlink(folder), mkdir(folder, 0777)) != 0)
    return FAIL(kErrMakeFolder, "Failed to mkdir %s. %m", folder);
  const Fd opened = Open(folder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (!opened || fchmod(opened.Get(), 0777) != 0) return FAIL(kErrCommand, "Failed to chmod %s. %m", folder);
  return access(database, F_OK) == 0 ? 0 : MakeDatabase(database);
}

}  // namespace

int TEBOIndexQPLIsSupport() {
  TEBOInitSupportValue();
  return gfSupportPersonalPhoto;
}

int TEBOIndexQPLIsEnable() {
  const AsRoot root;
  return IsYes(kSettings, kSwitch);
}

int TEBOIndexQPLEnable(int on) {
  const AsRoot root;
  if (!TEBOIndexQPLIsSupport()) return RECORD(kErrModelLacks);
  if (TEBOIndexQPLIsEnable() == (on != 0)) return 0;
  if (on && !IsYes(kSettings, "userHomeEnable")) return FAIL(kErrFeatureOff, "users have no homes");
  return SetSetting(kSwitch, on ? "yes" : "no");
}

int TEBOIndexUserQPLIsEnable(const char *user) {
  const AsRoot root;
  return user && TEBOIndexQPLIsSupport() && TEBOIndexQPLIsEnable() && IsUserSettingOn(user, kSwitch);
}

int TEBOIndexUserQPLEnable(const char *user, int on) {
  const AsRoot root;
  if (INVALID(!user)) return -1;
  if (!TEBOIndexQPLIsSupport() || !TEBOIndexQPLIsEnable()) return RECORD(kErrModelLacks);
  User record;
  if (TEBOUserGet(user, Out(record)) < 0) return -1;
  if (TEBOUserIsExpired(record->expire)) return FAIL(kErrFeatureOff, "%s has expired", user);
  if (TEBOIndexUserQPLIsEnable(user) == (on != 0)) return 0;
  if (on &&
      (MakeFolder(*record) < 0 || Run({"/usr/tebo/bin/teboindex", "-R", std::string("user:") + record->szName}) < 0))
    return -1;
  return SetUserSetting(user, kSwitch, on ? "yes" : "no");
}

int TEBOIndexQPLPhotoPathGet(const char *user, char *path, int size) {
  if (INVALID(!user || !*user || strchr(user, '/') || !path || size < 1)) return -1;
  char homes[PATH_MAX];
  const ssize_t length = readlink(kLocalHomes, homes, sizeof homes);
  if (length < 0 || length == sizeof homes) return RECORD(kErrOpen);
  const std::string folder = std::string(homes, static_cast<size_t>(length)) + '/' + user + "/photo";
  return CopyText(path, static_cast<size_t>(size), folder) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOIndexQPLDBPathGet(const char *user, char *path, int size) {
  char folder[PATH_MAX];
  if (INVALID(!path || size < 1) || TEBOIndexQPLPhotoPathGet(user, folder, sizeof folder) < 0) return -1;
  const std::string database = std::string(folder) + '/' + kPhotoDatabase;
  return CopyText(path, static_cast<size_t>(size), database) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOIndexIsQPLUserPhotoPath(const char *path, char *user, int size) {
  if (INVALID(!path)) return 0;
  Owned<TEBOSHARE, TEBOShareFree> share;
  if (TEBOShareGetByAttrStr(path, 1, Out(share)) < 0) return 0;
  char homes[512] = "homes";
  if (const int type = user && size > 0 ? TEBOGetAuthType(user) : 0; type & (AUTH_DOMAIN | AUTH_LDAP))
    TEBOServiceRemoteHomeCheck(type, homes, sizeof homes);
  if (strcasecmp(share->szName, homes) != 0) return 0;
  const std::string_view rest = std::string_view(path).substr(std::min(strlen(path), strlen(share->szPath)));
  const std::vector<std::string_view> parts = Split(rest, "/");
  if (!rest.starts_with('/') || parts.size() < 2) return 0;
  if (user && size > 0) CopyText(user, static_cast<size_t>(size), parts[0]);
  return parts[1] == "photo";
}
