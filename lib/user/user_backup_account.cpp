#include <tebosdk/backup.h>
#include <tebosdk/crypt.h>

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

}  // namespace

void SetBackupAccount(const char *oldName, const char *name, const char *password) {
  const KeepRecord keep;
  if (!TLIBCSupportGet("netbkp")) return;
  const bool had = TEBONetBkpIsAuthUser(oldName);
  const bool has = TEBONetBkpIsAuthUser(name) && (!password || *password);  // nobody gets in without a password
  if ((!had && !has) || (had && has && !password && strcmp(oldName, name) == 0)) return;
  std::string entry = has && password ? BackupPassword(password) : "";
  if (char old[0xC02]; has && had && !password && TEBONetBackupGetServerPasswd(oldName, old, sizeof old) == 0)
    entry = old;
  const int mode = !has ? NETBACKUP_REMOVE : had ? NETBACKUP_CHANGE : NETBACKUP_ADD;
  // Without the password itself there is none for a user who becomes one of these.
  if ((has && entry.empty()) || TEBONetBackupSetServerPasswd(oldName, name, entry.c_str(), mode) < 0)
    LOG(LOG_ERR, "Failed to set the backup account of %s", has ? name : oldName);
}
