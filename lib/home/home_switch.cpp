// Switching the homes of a kind of users on and off.
#include "common/common.h"

#include "common/plugin_event.h"

#include <tebosdk/fs.h>
#include <tebosdk/service.h>
#include <tebosdk/servicedata.h>
#include <tebosdk/share.h>
#include <tebosdk/volume.h>

#include "common/accounts/account_chores.h"
#include "common/folders.h"
#include "common/links.h"
#include "common/moves/move_place.h"
#include "common/samba/sections.h"
#include "home/home_internal.h"

namespace {

using Share = Owned<TEBOSHARE, TEBOShareFree>;

constexpr const char *kHomeSection[] = {"home"};

// The order of the tests stops at the first argument that can't be set.
int SetFacts(TLIBPLUGIN *plugin, bool enable, const HomeKind &kind, int result) {
  return TLIBPluginSetArg(plugin, "TEBO_HOME_ACTION", enable ? "enable" : "disable") < 0 ||
                 TLIBPluginSetArg(plugin, "TEBO_AUTH_TYPE", kind.word) < 0 ||
                 TLIBPluginSetArgByInt(plugin, "RESULT", result) < 0
             ? -1
             : 0;
}

// Homes change one by one; plug-ins run before and after that, when no lock is in their way.
template <class Change>
int ChangeHomes(bool enable, const HomeKind &kind, const Change &change) {
  // Tells only that the change was tried, not that it worked. Until then plug-ins hear -1, also
  // when the lock below isn't had.
  bool isDone = false;
  return ChangeWithPlugins(
      "service", "user_home_service",
      [&](TLIBPLUGIN *plugin, int result) { return SetFacts(plugin, enable, kind, isDone ? result : -1); },
      [&] {
        isDone = true;
        int result;
        {
          const HomesLock lock(30);
          if (lock.Code()) return int{FAIL(lock.Code(), "Failed to lock the homes, errno=%m")};
          // The change has to start from links and shares that are settled, so an older move that
          // was cut off is finished under the same lock.
          FinishMoveOfHomes();
          result = change();
        }
        const KeepRecord keep;
        FinishAccounts();  // whose homes were away until now
        return result;
      });
}

// Call it with the homes locked, because any file whose name is the link's plus a dot and eight
// characters is removed. Homes are switched off by the target kNoHomes.
int PointTo(const char *link, const char *target) {
  // Drafts of processes that were killed: nobody else has the lock.
  for (const std::string &left : Glob(std::string(link) + ".????????").value_or(std::vector<std::string>()))
    unlink(left.c_str());
  return ReplaceLink(link, target) ? 0 : int{FAIL(kErrWrite, "Failed to symlink '%s' to '%s', %m", link, target)};
}

// Where the share with homes is; nothing: there is none.
std::optional<std::string> HomesShare(const char *name, bool *failed) {
  // A share that doesn't exist and a failed query both give no path; only *failed tells them
  // apart, and callers must not create a share after the latter.
  Share share;
  *failed = TEBOShareGet(name, Out(share)) < 0 && TLIBCErrGet() != kErrNoSuchShare;
  if (*failed) FAILED_BY("Failed to get share '%s'", name);
  return share ? std::optional<std::string>(share->szPath) : std::nullopt;
}

struct Wanted {
  // Refers to an entry of kHomeKinds, which lives as long as the program.
  const HomeKind &kind;
  std::string volume, folder;  // where the volume is mounted, and its folder for shares
  bool isRemote;
  // Handed on unchanged to the move of the share.
  uint32_t first, second;

  // Both names follow the volume and not the kind of user: directory users on an ordinary volume
  // use "homes" and its link too.
  const char *Name() const { return isRemote ? "dirhomes" : "homes"; }
  const char *Link() const { return isRemote ? kDirectoryHomes : kLocalHomes; }
};

// An unlocked one is that of a move that was cut off.
Fd NoteMove(const Wanted &wanted) {
  // The note has the share's name in its first line and the new folder after it, such as "homes"
  // and "/volume2". It is flushed to disk before the move begins, so that it is there after a
  // power cut. If it can't be written, the move goes on without it.
  Fd note = KeptFromForks::Opened([] { return Open(kHomesMove, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW, 0600); });
  if (!note || !SetLock(note, F_WRLCK) ||
      !WriteAll(note.Get(), Format("%s\n%s", wanted.Name(), wanted.folder.c_str())) || fsync(note.Get()) != 0)
    LOG(LOG_ERR, "Failed to write %s, errno=%m", kHomesMove);
  // The caller has to hold on to this during the move. Closing it gives up the lock, and another
  // process would then take the move for one that was cut off.
  return note;
}

int MakeLocalHome(TEBOUSER *user, int, void *) {
  constexpr uint32_t kGuest = 1025;
  // The guest is skipped, and so is a home that exists, so this can run again over all users.
  if (user->uid == kGuest || HaveHome(Format("%s/%s", kLocalHomes, user->szName).c_str(), user->uid, user->gid) == 0)
    return 0;
  return TLIBCErrGet() == kErrNoVolume ? 0 : -1;  // one home that is away holds up no other
}

// Users who were created while the homes moved have none yet.
int MakeLocalHomes() { return TLIBUserInfoEnum(AUTH_LOCAL, nullptr, 0, -1, MakeLocalHome, nullptr); }

// What clients have open would go on in the old folder: so the link goes, and then they do.
int MoveHomes(const Wanted &wanted) {
  if (PointTo(wanted.Link(), kNoHomes) < 0) return -1;
  CloseSections({"home", "homes$", "dirhomes"});
  return TLIBServiceShareMoveWraper(wanted.Name(), wanted.folder.c_str(), wanted.first, wanted.second) < 0
             ? FAILED_BY("Failed to move '%s'", wanted.Name())
             : 0;
}

// Brings the share to the wanted volume and then points the link at it. A share that is there
// already is moved only if its volume differs: with "/volume1/homes" and "/volume1" just the link
// is set. A missing one is created, unless it is remote.
int PlaceHomes(const Wanted &wanted) {
  bool failed;
  std::optional<std::string> path = HomesShare(wanted.Name(), &failed);
  if (failed) return -1;
  int result = 0;
  Fd note;
  if (path) {
    VOLUME_PATH_INFO old;
    if (VolumePathParseEx(path->c_str(), &old) < 0) return RECORD(kErrBadPath);
    // Volumes are compared by where they are mounted, not by the share's full path.
    if (wanted.volume != old.root) {
      note = NoteMove(wanted);
      result = MoveHomes(wanted);
    }
  } else if (wanted.isRemote) {
    return FAIL(kErrNoSuchShare, "Home share on remote volume '%s' should be created first.", wanted.volume.c_str());
  } else if (TLIBServiceShareDefaultShareCreateWrapper(wanted.Name(), (wanted.folder + '/' + wanted.Name()).c_str()) <
             0) {
    return FAILED_BY("Failed to create service share '%s'", wanted.Name());
  }
  {
    const KeepRecord record;
    // The path is asked for again, since creating or moving has changed it. After a failed move
    // this gives the place where the homes really are.
    path = HomesShare(wanted.Name(), &failed);
  }
  if (!path || PointTo(wanted.Link(), path->c_str()) < 0) return -1;  // also back to where a failed move left them
  // The note goes only after the link is right: a process killed in between leaves it, and the
  // next call finishes the work.
  if (result == 0 && note) unlink(kHomesMove);
  if (result < 0) {
    // Closing the note releases its lock, which FinishMoveOfHomes has to get for itself. It can
    // then clear away what the failed move left.
    note.Reset();
    FinishMoveOfHomes();
  }
  return result;
}

// Everything a home needs is there before the setting says "yes", so nobody finds homes on that
// can't be reached. Killed earlier, the process leaves this kind as it was, and the call can be
// repeated.
int Enable(const Wanted &wanted) {
  const bool isLocal = wanted.kind.authType == AUTH_LOCAL;
  if (PlaceHomes(wanted) < 0) return -1;
  if (isLocal && MakeLocalHomes() < 0) return FAILED_BY("Failed to create local user home folders");
  if (TEBOServiceSmbHomeSectionCreate() < 0) return FAILED_BY("Failed to create 'home' section in smb.conf");
  // A remote share is noted by name. Directory users on an ordinary volume drop that name and the
  // second link, as they use "homes" now. Local users leave both alone, since others may depend on
  // them.
  if (wanted.isRemote
          ? SetSetting(kRemoteHomes, wanted.Name()) < 0
          : !isLocal && (SetSetting(kRemoteHomes, std::nullopt) < 0 || PointTo(kDirectoryHomes, kNoHomes) < 0))
    return -1;
  if (SetSetting(wanted.kind.runkey, "yes") < 0) return FAILED_BY("Failed to set runkey '%s'", wanted.kind.runkey);
  return wanted.kind.authType == AUTH_DOMAIN ? TEBODomainUserHomeInclude(1) : 0;
}

// The setting is changed last: when a process is killed before, the call can be repeated.
int Disable(const HomeKind &kind) {
  // The kind being switched off is still counted, so 1 means that it is the last one.
  const auto count = std::count_if(std::begin(kHomeKinds), std::end(kHomeKinds), IsHomeKindOn);
  const bool isDirectory = kind.authType != AUTH_LOCAL, isRemote = TEBOServiceRemoteHomeCheckAll(nullptr, 0);
  // The sum less one kind is the other: taking away the domain's leaves that of LDAP.
  const bool isOtherOn = isDirectory && IsHomeKindOn(*HomeKindOf(AUTH_DOMAIN + AUTH_LDAP - kind.authType));
  // What is mounted inside the homes has to go while their links still lead there. If it can't,
  // nothing has been changed yet.
  if (TEBOFSISORemoteUnmountHomeMp(static_cast<unsigned>(kind.authType),
                                   FS_FILTER_ISO9660 | FS_FILTER_UDF | FS_FILTER_CIFS) < 0)
    return FAILED_BY("Un-mount failed (auth=0x%04x)", static_cast<unsigned>(kind.authType));
  if (count == 1 && TEBOShareRSectionRemove(kHomeSection, 1) < 0)
    return FAILED_BY("Failed to remove 'home' section from smb.conf");
  // A link goes only when nobody else needs it. With a remote share, that of directory users stays
  // while the other directory kind is on, and the local link serves local users alone. Without one
  // all kinds share the local link, so it goes with the last.
  if (isRemote && isDirectory) {
    if (!isOtherOn && PointTo(kDirectoryHomes, kNoHomes) < 0) return -1;
  } else if ((count == 1 || isRemote) && PointTo(kLocalHomes, kNoHomes) < 0) {
    return -1;
  }
  // The name of the remote share is needed until both directory kinds are off.
  if (isDirectory && !isOtherOn && SetSetting(kRemoteHomes, std::nullopt) < 0)
    return FAILED_BY("Failed to remove '%s'", kRemoteHomes);
  if (SetSetting(kind.runkey, "no") < 0) return FAILED_BY("Failed to set runkey '%s'", kind.runkey);
  return kind.authType == AUTH_DOMAIN ? TEBODomainUserHomeInclude(0) : 0;
}

// 1 or 0 for a failure.
int EnableForDirectory(int authType) {
  // A kind that is on already is a success, and its homes aren't touched.
  if (IsHomeKindOn(*HomeKindOf(authType))) return 1;
  bool failed;
  const auto path = HomesShare("homes", &failed);
  VOLUME_PATH_INFO volume;
  // There has to be a "homes" share already, as its volume decides where the homes go; without one
  // this fails.
  if (!path) return 0;
  if (VolumePathParseEx(path->c_str(), &volume) < 0) return RECORD(kErrBadPath), 0;
  return TLIBServiceHomeEnablePure(volume.root, authType, 0, 0) == 0;
}

}  // namespace

// The type has to match exactly, so a mask of several finds nothing.
const HomeKind *HomeKindOf(int authType) {
  for (const HomeKind &kind : kHomeKinds)
    if (kind.authType == authType) return &kind;
  return nullptr;
}

// The note tells of a move, and its lock tells whether the process behind it still lives. If the
// lock can be had, the move was cut off, and this puts the link back, clears the copy away and
// makes homes that are missing. On a failure the note stays, so that a later call tries again.
void FinishMoveOfHomes() {
  // Without a note, which is the usual case, this returns before it takes any lock. The file is
  // opened for writing too, because a write lock needs that.
  const Fd note = KeptFromForks::Opened([] { return Open(kHomesMove, O_RDWR | O_NOFOLLOW); });
  if (!note) return;
  const KeepRecord record;
  const HomesLock lock(0);
  // Another process may have finished the work and deleted the note between the opening and the
  // lock; this one would then hold a file that is no longer there.
  if (lock.Code() || !SetLock(note, F_WRLCK) || !IsStillAt(note, kHomesMove)) return;  // it goes on
  const std::string text = ReadAll(note.Get()).value_or("");
  // A note without a line end was cut off while it was written and names nothing to finish, so it
  // is just removed.
  if (const size_t end = text.find('\n'); end != std::string::npos) {
    const std::string name = text.substr(0, end), folder = text.substr(end + 1);
    bool failed;
    // Each call finishes the moves of shares that were cut off: what is in the old place now may be another folder.
    TLIBServiceShareMoveWraper("", "", 0, 0);
    const auto path = HomesShare(name.c_str(), &failed);
    if (!path || !IsFolder(*path)) return;  // its volume may come back
    // With a note of "homes" and "/volume2" and the share still in "/volume1/homes", the folder
    // "/volume2/homes" is the copy that was cut off.
    DiscardCopy(folder + '/' + name, *path);
    // If no kind is on, the link is left as it is, since pointing it at the share would bring the
    // homes back.
    if (std::any_of(std::begin(kHomeKinds), std::end(kHomeKinds), IsHomeKindOn) &&
        PointTo(name == "homes" ? kLocalHomes : kDirectoryHomes, path->c_str()) < 0)
      return;
    if (IsHomeKindOn(*HomeKindOf(AUTH_LOCAL))) MakeLocalHomes();
  }
  unlink(kHomesMove);
}

bool IsHomeKindOn(const HomeKind &kind) { return TLIBCFileCheckKeyValue(kSettings, kind.runkey, "yes", 0) == 1; }

int TEBOServiceIHomePlugin(int stage, PTLIBPLUGIN plugin, int enable, int authType, int result) {
  if (INVALID(stage != SDK_PLUGIN_PRE && stage != SDK_PLUGIN_POST) || INVALID(!plugin)) return -1;
  // Only the value 1 counts as enabling, and a type that isn't exactly one kind gives -1.
  const HomeKind *kind = HomeKindOf(authType);
  return !kind || SetFacts(plugin, enable == 1, *kind, result) < 0 || TLIBPluginAction(stage, plugin) < 0 ? -1 : 0;
}

// The path is only used to find its volume and the folder for shares there. All of this is checked
// before plug-ins run and the lock is taken. Other services aren't told: the caller has to do that
// with TLIBServiceHomeReload.
int TLIBServiceHomeEnablePure(const char *path, int authType, uint32_t first, uint32_t second) {
  const AsRoot asRoot;
  const HomeKind *kind = HomeKindOf(authType);
  if (INVALID(!path || !*path) || INVALID(!kind)) return -1;
  VOLUME_PATH_INFO volume;
  char folder[PATH_MAX];
  if (VolumePathParseEx(path, &volume) < 0) return RECORD(kErrBadPath);
  if (TEBOShareBinPathGet(path, folder, sizeof folder) < 0)
    return FAILED_BY("Fail to get share bin path from '%s'", path);
  const bool isRemote = volume.type & VOLUME_GLUSTER;
  // Local homes can't be on a remote volume; TEBOServiceRemoteHomeCheck refuses local users as
  // well.
  if (isRemote && authType == AUTH_LOCAL) return RECORD(kErrNotSupported);
  const Wanted wanted = {*kind, volume.root, folder, isRemote, first, second};
  return ChangeHomes(true, *kind, [&] { return Enable(wanted); });
}

// Gives 1 when homes were switched off, 0 when they were off already and -1 for a failure, so that
// callers know whether services have to be told.
int TLIBServiceHomeDisablePure(int authType) {
  const AsRoot root;
  const HomeKind *kind = HomeKindOf(authType);
  if (INVALID(!kind)) return -1;
  if (!IsHomeKindOn(*kind)) return 0;
  return ChangeHomes(false, *kind, [&] { return Disable(*kind); }) < 0 ? -1 : 1;
}

int TEBOUserHomeEnable(const char *path, const uint32_t *moveOptions) {
  // The options must have at least nine elements, as the last two of them are read; NULL stands
  // for zeros.
  return TLIBServiceHomeEnablePure(path, AUTH_LOCAL, moveOptions ? moveOptions[7] : 0,
                                   moveOptions ? moveOptions[8] : 0);
}

// The 1 for a change becomes 0 here, so callers can't tell it from homes that were off before.
int TEBOUserHomeDisable() { return TLIBServiceHomeDisablePure(AUTH_LOCAL) < 0 ? -1 : 0; }

// Stops at the first kind that fails, but still tells the services about those already off: if
// local homes went off and the domain's failed, there is a reload and the result is -1.
int TEBOHomeDisable() {
  bool changed = false;
  int result = 0;
  for (const HomeKind &kind : kHomeKinds) {
    result = TLIBServiceHomeDisablePure(kind.authType);
    changed |= result == 1;
    if (result < 0) break;
  }
  const KeepRecord record;
  if (changed) TLIBServiceHomeReload(0);
  return result < 0 ? -1 : 0;
}

// Unlike most functions here it gives 1 for success and 0 for failure.
int TEBOUpdateDomainUserHome(int enable) {
  const AsRoot root;
  return enable ? EnableForDirectory(AUTH_DOMAIN) : TLIBServiceHomeDisablePure(AUTH_DOMAIN) >= 0;
}

int TEBOUpdateLdapUserHome(int enable) {
  const AsRoot root;
  return enable ? EnableForDirectory(AUTH_LDAP) : TLIBServiceHomeDisablePure(AUTH_LDAP) >= 0;
}

int TEBODomainUserHomeInclude(int include) {
  const AsRoot root;
  if (IsHomeKindOn(*HomeKindOf(AUTH_DOMAIN)) != (include != 0)) Run({"/bin/touch", "/usr/tebo/etc/smb.conf"});
  return 0;
}

// The lock covers reading and writing, so that no other holder changes the file in between. A
// section that is there stays, unless it has the old path.
int TEBOServiceSmbHomeSectionCreate() {
  const FileLock lock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAILED_BY("Lock smb failed.");
  StringHash pairs;
  const int found = TEBOShareRSectionGet(*kHomeSection, &pairs.get);
  // %U is the name in lower case: "Bob" didn't find his home where older versions had written that.
  const char *const path = found > 0 ? pairs["path"] : nullptr;
  const bool isOld = path && strcmp(path, "/var/services/homes/%U") == 0;
  if (found != 0 && !isOld) return found < 0 ? -1 : 0;
  // In an old section only the path is replaced, so the other values keep what an administrator
  // has set. A new one gets all of them.
  for (const auto &[key, value] : {std::pair("path", "/var/services/homes/%u"),
                                   {"comment", "home"},
                                   {"browseable", "no"},
                                   {"valid users", "%U"},
                                   {"create mode", "0777"},
                                   {"writable", "yes"},
                                   {"directory mode", "0777"}})
    if ((!isOld || strcmp(key, "path") == 0) && !pairs.Set(key, value)) return RECORD(kErrNoMemory);
  return TEBOShareRSectionSet(*kHomeSection, pairs.get) < 0 ? FAILED_BY("Cannot add reserved section home.") : 0;
}
