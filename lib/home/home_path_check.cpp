/*
 * Tells whether a path lies in a user's home and whose it is, and whether homes are on for a kind
 * of user. A check first splits the path into the link to the homes and the rest, and then reads
 * the owner from the rest. The findings go into one block of memory that the caller keeps and may
 * pass in again. After that the share and the account are compared, if the caller wants it.
 */
#include "common/common.h"

#include <tebosdk/share.h>
#include <tebosdk/user.h>
#include <tebosdk/volume.h>

#include "home/home_internal.h"

namespace {

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using User = Owned<TEBOUSER, TEBOUserFree>;

// Where a path stands among the homes.
struct HomesPath {
  std::string base, rest;  // the link to the homes, and what follows them
  // Stays true for a path that goes through the links and when the share isn't checked.
  bool inShare = true;
};

// 1, 0 when it is below no homes, or -1.
int FindHomes(const std::string &path, bool checkShare, HomesPath *homes) {
  for (const char *base : {kLocalHomes, kDirectoryHomes})
    if (path.starts_with(std::string(base) + '/')) {
      homes->base = base;
      homes->rest = path.substr(strlen(base) + 1);
      return 1;
    }
  VOLUME_PATH_INFO volume;
  // A path that is on no volume is simply not in a home, which is no error.
  if (VolumePathParseEx(path.c_str(), &volume) < 0) return 0;
  // "/volume1/homes/ann/x" with the root "/volume1" leaves "homes/ann/x". The minimum covers the
  // root itself, where the slash is missing and substr would throw.
  std::string rest = path.substr(std::min(path.size(), strlen(volume.root) + 1));
  constexpr std::string_view kShareBin = "@sharebin/";
  if (TLIBCIsJackBrick() && volume.type & (VOLUME_USB | VOLUME_SATA)) {
    if (!rest.starts_with(kShareBin)) return 0;
    rest.erase(0, kShareBin.size());
  }
  const size_t end = rest.find('/');
  // The folder of the homes itself, with nothing after it, is nobody's home.
  if (end == 0 || end == std::string::npos) return 0;
  const std::string name = rest.substr(0, end);
  const auto remote = KeyValue(kSettings, kRemoteHomes);
  // A setting that isn't there equals no name, so then only "homes" passes.
  if (name != "homes" && name != remote) return 0;
  // The volume's path is replaced by the link, because the homes of accounts are written with it
  // and are compared as text later.
  homes->base = name == "homes" ? kLocalHomes : kDirectoryHomes;
  homes->rest = rest.substr(end + 1);
  if (!checkShare) return 1;
  Share share;
  if (TEBOShareGet(name.c_str(), Out(share)) < 0) return TLIBCErrGet() == kErrNoSuchShare ? 0 : -1;
  // With the share in "/volume1/homes", a path in "/volume2/homes" has the right name but is
  // outside the share.
  homes->inShare = path.starts_with(std::string(share->szPath) + '/');
  return 1;
}

struct HomeOwner {
  uint32_t authType;
  std::string user, home;
};

// "@DH-CORP/61/ann-1000003" of a domain's user, "@LH-..." of a directory's, "ann" of a local one.
std::optional<HomeOwner> FindOwner(const HomesPath &homes) {
  const std::vector<std::string_view> parts = Split(std::string_view(homes.rest), "/");
  if (parts.empty()) return std::nullopt;
  const bool domain = parts[0].starts_with("@DH-");
  if (!domain && !parts[0].starts_with("@LH-"))
    return HomeOwner{AUTH_LOCAL, std::string(parts[0]), homes.base + '/' + std::string(parts[0])};
  const std::string suffix(parts[0].substr(4));
  // The last hyphen is the one before the uid: "ann-marie-1000003" belongs to "ann-marie".
  const size_t hyphen = parts.size() < 3 ? std::string_view::npos : parts[2].rfind('-');
  // Both numbers only have to be numbers; whether they fit each other or the user isn't tested
  // here.
  if (suffix.empty() || hyphen == std::string_view::npos || hyphen == 0 || !ParseNumber<uint32_t>(parts[1]) ||
      !ParseNumber<uint32_t>(parts[2].substr(hyphen + 1)))
    return std::nullopt;
  const std::string name(parts[2].substr(0, hyphen));
  std::string home = homes.base;
  for (int i = 0; i < 3; i++) home.append("/").append(parts[i]);
  return domain ? HomeOwner{AUTH_DOMAIN, suffix + '\\' + name, home} : HomeOwner{AUTH_LDAP, name + '@' + suffix, home};
}

}  // namespace

// Homes are on when the setting says so and the link leads somewhere. Without a uid the answer is
// for the kind as a whole.
int TEBOServiceUserHomeIsEnabled(int authType, const uint32_t *uid) {
  const AsRoot root;
  const HomeKind *kind = HomeKindOf(authType);
  if (!kind) return 0;
  // This has to come before the link is read: a move that was cut off leaves it leading nowhere,
  // and homes would seem to be off.
  FinishMoveOfHomes();
  const bool remote = TEBOServiceRemoteHomeCheck(authType, nullptr, 0);
  // Without a share of their own, directory users have their homes in that of the local ones,
  // which then has to be on as well.
  if (!remote && !IsHomeKindOn(*HomeKindOf(AUTH_LOCAL))) return 0;
  const char *link = remote ? kDirectoryHomes : kLocalHomes;
  struct stat status;
  if (lstat(link, &status) != 0 || !S_ISLNK(status.st_mode)) return 0;
  char target[PATH_MAX];
  const ssize_t length = readlink(link, target, sizeof target);
  if (length < 0) return FAILED("readlink(%s) failed (%m)", link), 0;
  // readlink() doesn't end the text with a zero, so its length has to be used.
  if (std::string_view(target, static_cast<size_t>(length)) == kNoHomes) return 0;
  if (authType != AUTH_LOCAL) return IsHomeKindOn(*kind);
  // Among local users, uids 1 to 1023 and 1025 have no home; 0, 1024 and those from 1026 on do.
  return !uid || *uid == 0 || *uid == 1024 || *uid > 1025;
}

// The texts lie right behind the structure in the same block, so one free() releases everything.
// *result has to be NULL or a block from an earlier call, as it may go to realloc(), and pointers
// into the old block are then no longer valid.
int TEBOHomeCheckResultAlloc(TEBO_HOME_CHECK_RESULT **result, PTLIBSZHASH values) {
  if (INVALID(!result) || INVALID(!values)) return -1;
  const char *user = TLIBCSzHashGetValue(values, "user name"), *home = TLIBCSzHashGetValue(values, "home path");
  if (!user || !home) return RECORD(kErrBadParameter);
  const size_t userSize = strlen(user) + 1, homeSize = strlen(home) + 1;
  // For "ann" and "/var/services/homes/ann" that is 4 + 24 bytes on top of the structure, with
  // both closing zeros.
  const size_t size = sizeof(TEBO_HOME_CHECK_RESULT) + userSize + homeSize;
  if (!*result || (*result)->size < size) {
    void *block = realloc(*result, size);
    // After a failed realloc() the old block is still there and still the caller's.
    if (!block) return FAIL(kErrNoMemory, "TLIBCCheckAndRealloc() failed!");
    *result = static_cast<TEBO_HOME_CHECK_RESULT *>(block);
  }
  TEBO_HOME_CHECK_RESULT &record = **result;
  record = {};
  record.size = static_cast<uint32_t>(size);
  record.userName = reinterpret_cast<char *>(&record + 1);
  record.homePath = record.userName + userSize;
  memcpy(record.userName, user, userSize);
  memcpy(record.homePath, home, homeSize);
  return 0;
}

void TEBOHomeCheckResultFree(TEBO_HOME_CHECK_RESULT *result) { free(result); }

// Gives 1 for a home, 0 for none and -1 for an error. A 0 can come after the block was allocated
// or filled, so the caller has to free it whatever the result.
int TEBOServiceHomePathCheck(const char *path, int checkShare, int checkUser, TEBO_HOME_CHECK_RESULT **result) {
  const AsRoot root;
  if (INVALID(!path) || INVALID(*path != '/') || INVALID(!result)) return -1;
  HomesPath homes;
  if (const int found = FindHomes(path, checkShare, &homes); found <= 0) return found;
  const auto owner = FindOwner(homes);
  if (!owner) return 0;
  StringHash values;
  if (!values.Set("user name", owner->user) || !values.Set("home path", owner->home) ||
      TEBOHomeCheckResultAlloc(result, values.get) < 0)
    return -1;
  TEBO_HOME_CHECK_RESULT &record = **result;
  record.checkShare = checkShare;
  record.checkUser = checkUser;
  record.authType = owner->authType;
  record.homeEnabled = TEBOServiceUserHomeIsEnabled(static_cast<int>(owner->authType), nullptr);
  // Only the value 1 makes these tests count, though any other than 0 has the share looked up.
  if (checkShare == 1 && (!homes.inShare || !record.homeEnabled)) return 0;
  if (checkUser != 1) return 1;
  User user;
  // A folder whose user no longer exists is no home, but not an error either.
  if (TEBOUserGet(owner->user.c_str(), Out(user)) < 0) return TLIBCErrGet() == kErrNoSuchUser ? 0 : -1;
  record.expired = TEBOUserIsExpired(user->expire);
  // The folder has to be the very one in the account; one left from an earlier name gives 0.
  return owner->home == user->szHomeDir;
}
