#include "common/common.h"

#include <tebosdk/backup.h>
#include <tebosdk/crypt.h>

#include "common/accounts/backup_accounts.h"
#include "user/user_internal.h"

namespace {

// The hash that clients send, and the password itself for backups to other machines.
std::string BackupPassword(const char *password) {
  char hash[0x301];
  std::string encrypted((strlen(password) + 2) / 3 * 4 + 1, '\0');
  if (TEBONetBkpCryptPass(password, hash, sizeof hash) < 0 ||
      !TLIBCryptSzEncrypt(password, encrypted.data(), static_cast<int>(encrypted.size())))
    return {};
  return Format("%s|%s", hash, encrypted.c_str());
}

bool IsShutOut(USER_DB *db, const std::string &name) {
  const auto key = AccountKey(name);
  User user;
  return key && !key->empty() && TEBOUserDbGet(db, key->c_str(), Out(user), 1) == 0 &&
         (TEBOUserIsExpired(user->expire) || IsLockedHash(user->szPasswd));
}

}  // namespace

void FollowInBackups(const std::string &oldName, const std::string &name, const char *password, USER_DB *db,
                     Chores &chores) {
  const KeepRecord keep;
  if (!TLIBCSupportGet("netbkp")) return;
  const bool had = TEBONetBkpIsAuthUser(oldName.c_str());
  const bool has = TEBONetBkpIsAuthUser(name.c_str()) && (!password || *password);  // nobody gets in without a password
  const auto old = had ? FindBackupAccount(oldName.c_str()) : std::nullopt;
  if (!had && !has) return;
  const bool isShutOut = IsShutOut(db, name);
  if (had && has && !password && oldName == name && (!old || old->isShutOut == isShutOut)) return;
  const std::string entry = has && password ? BackupPassword(password) : old ? old->password : "";
  // Without the password itself there is none for a user who becomes one of these.
  if (has && entry.empty())
    LOG(LOG_ERR, "Failed to set the backup account of %s", name.c_str());
  else
    chores.push_back({"backup", had ? oldName : "", has ? name : "", entry, isShutOut ? "ended" : ""});
}

void ShutEndedOutOfBackups(USER_DB *db, Chores &chores) {
  const KeepRecord keep;
  for (const char *name : {"admin", "rsync"})
    if (IsShutOut(db, name)) FollowInBackups(name, name, nullptr, db, chores);
}

int SetBackupAccounts(Chores &chores) {
  const KeepRecord keep;
  std::erase_if(chores, [](const Chore &each) {
    if (each[2].empty() && !FindBackupAccount(each[1].c_str())) return true;  // there may be no such server
    const int mode = each[2].empty() ? NETBACKUP_REMOVE : each[1].empty() ? NETBACKUP_ADD : NETBACKUP_CHANGE;
    return ChangeBackupAccount(each[1].c_str(), each[2].c_str(), each[3].c_str(), mode, each[4] == "ended") == 0;
  });
  return 0;
}
