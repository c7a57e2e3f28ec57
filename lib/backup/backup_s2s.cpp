/*
 * Keeps the S2S helper programs informed about shares and looks after the S2S state file. Deleting
 * or changing a share compares the old and new settings and runs the helpers for removing, adding
 * or syncing it. TEBOUISetS2S writes the switch and the pairing into the state file while it holds
 * a semaphore; TEBOS2SIsSyncedShare reads that switch and the share's own section without it.
 */
#include "common/common.h"

#include <tebosdk/backup.h>

namespace {

constexpr char kState[] = "/usr/tebo/etc/teboS2S.info", kPaired[] = "PairedClientInfo", kEnabled[] = "s2sEnabled";
constexpr char kRemove[] = "/usr/tebo/bin/s2s_rmWatchedShare", kAdd[] = "/usr/tebo/bin/s2s_addWatchedShare",
               kSync[] = "/usr/tebo/bin/s2s_syncShareRealtimeTask";

// All tools that the caller needs must be there. The callers take a missing one as nothing to do
// and give 0, not an error.
bool HasTools(std::initializer_list<const char *> tools) {
  return TLIBCSupportGet("support_s2s") == 1 &&
         std::all_of(tools.begin(), tools.end(), [](const char *tool) { return access(tool, F_OK) == 0; });
}

const char *EncryptionFlag(const TEBOSHARE &share) { return share.status & SHARE_ENCRYPTED ? "1" : "0"; }

// Where the share's data lies; nothing when that can't be told.
std::optional<std::string> DataFolder(const TEBOSHARE &share) {
  // An unencrypted share's data lies at its own path; only for an encrypted one is the path asked
  // for. A share without a path gives nothing.
  if (!share.szPath || !(share.status & SHARE_ENCRYPTED))
    return share.szPath ? std::optional<std::string>(share.szPath) : std::nullopt;
  char path[PATH_MAX];
  if (TLIBShareEncryptPathGet(share.szPath, path, sizeof path) == 0) return path;
  return FAILED("get encpath [%s] failed.", share.szPath), std::nullopt;
}

// Any status of 0 or more from the helper counts as success.
int Tell(const char *what, const char *name, const Arguments &command, Place caller = Here()) {
  const int result = Run(command, caller);
  if (result >= 0) return 0;
  LogLine(LOG_ERR, caller.file, caller.line, "%s shareName:[%s]  ret:[%d]", what, name, result);
  return -1;
}

// isDeleted is "1" when the share goes for good and "0" when it is about to be added again. A
// missing path is passed as "" so that the later arguments keep their places.
int Forget(const TEBOSHARE &share, const char *isDeleted, Place caller = Here()) {
  return Tell("Failed to remove S2S fake shares.", share.szName,
              {kRemove, share.szName, share.szPath ? share.szPath : "", EncryptionFlag(share), isDeleted}, caller);
}

// A value of the state file, "" when it is absent; nothing when it can't be read.
std::optional<std::string> StateValue(const char *section, const char *key, Place caller = Here()) {
  char value[256];
  if (TLIBCFileGetSectionValue(kState, section, key, value, sizeof value) >= 0) return value;
  // An absent section or key is an ordinary state and gives "", which callers can tell from a file
  // that could not be read.
  if (TLIBCErrGet() == kErrSectionAbsent || TLIBCErrGet() == kErrKeyAbsent) return "";
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TLIBCFileGetSectionValue error. key:[%s]", key);
  return std::nullopt;
}

class StateLock {
 public:
  // semaphore_ must stay declared before taken_, whose initializer uses it: members are
  // initialized in the order of their declaration.
  StateLock() : semaphore_(TLIBCSemOpen(0x2980298)), taken_(semaphore_ >= 0 && TLIBCSemLock(semaphore_) >= 0) {}
  ~StateLock() {
    // Unlocked only if the lock was taken, but closed even when locking failed.
    if (taken_) TLIBCSemUnlock(semaphore_);
    if (semaphore_ >= 0) TLIBCSemClose(semaphore_);
  }
  StateLock(const StateLock &) = delete;
  StateLock &operator=(const StateLock &) = delete;
  explicit operator bool() const { return taken_; }

 private:
  int semaphore_;
  bool taken_;
};

}  // namespace

int TEBOBackupS2SWatchedshareDelete(const TEBOSHARE *share) {
  const AsRoot root;
  if (!share) return RECORD(kErrBadParameter);
  return HasTools({kRemove}) ? Forget(*share, "1") : 0;
}

int TEBOBackupS2SWatchedshareUpdate(const TEBOSHARE *old, const TEBOSHARE *now) {
  const AsRoot root;
  if (!old || !now) return RECORD(kErrBadParameter);
  if (!old->szName || !*old->szName || !HasTools({kRemove, kAdd, kSync})) return 0;
  const auto from = DataFolder(*old), to = DataFolder(*now);
  // A folder that can't be told counts as changed, so the share is added anew rather than left as
  // it was. Turning encryption on or off comes through here when it changes where the data lies.
  if (!from || !to || *from != *to) {
    // The old entry has to go before the new one is added; if that fails, nothing is added.
    if (Forget(*old, "0") < 0) return -1;
    return Tell("Failed to create S2S fake shares.", now->szName,
                {kAdd, old->szName, now->szName, now->szPath ? now->szPath : "", EncryptionFlag(*now)});
  }
  // The exclusive or leaves the bit set only when old and new differ in it, so the sync runs for a
  // switch in either direction.
  if (!((old->status ^ now->status) & SHARE_AUTO_DECRYPT)) return 0;
  return Tell("Sync AutoMount-changed share error.", now->szName, {kSync, now->szName});
}

int TEBOS2SIsSyncedShare(const char *name) {
  const AsRoot root;
  if (!name || !*name) return RECORD(kErrBadParameter), 0;
  const auto enabled = StateValue(kPaired, kEnabled);
  // Only "no" switches it off. An absent key reads as "" and goes on to the share's RunningID,
  // which then decides.
  if (!enabled || *enabled == "no") return 0;
  const auto running = StateValue((std::string("SHARE_") + name).c_str(), "RunningID");
  return running && !running->empty();
}

int TEBOUISetS2S(int enable, const char *clientId, const char *serverName) {
  // Enabling gives 1 and changes nothing while use_rsyncd_conf is "yes". Disabling is not held
  // back by it.
  if (enable) {
    const auto usesConf = KeyValue(kSettings, "use_rsyncd_conf");
    if (usesConf && strcasecmp(usesConf->c_str(), "yes") == 0) return 1;
  }
  const AsRoot root;
  const StateLock lock;
  if (!lock) return -1;
  // Makes sure that the file exists and can be written; without O_TRUNC its content stays.
  if (!Open(kState, O_WRONLY | O_CREAT)) return FAIL(kErrOpen, "Failed to create %s, errno=%m", kState);
  StringHash pairs;
  if (!pairs || !pairs.Set(kEnabled, enable ? "yes" : "no")) return -1;
  // The pairing is stored only when both its parts are given; with one of them missing just the
  // switch is written.
  if (clientId && serverName && (!pairs.Set("clientID", clientId) || !pairs.Set("serverName", serverName))) return -1;
  // Only a result of 0 goes on to add the section; a negative one is kept as the failure.
  int result = TLIBCIFileModifySection(kState, kPaired, pairs.get, 1);
  if (result == 0) result = TLIBCFileAddSection(kState, kPaired, pairs.get, nullptr);
  return result < 0 ? -1 : 0;
}
