#pragma once

#include "common/failure.h"

#include <optional>

// An account of the backup server. One that is shut out keeps its password until it is let in again.
struct BackupAccount {
  std::string password;
  bool isShutOut = false;
};
std::optional<BackupAccount> FindBackupAccount(const char *name);  // nothing: there is none

// TEBONetBackupSetServerPasswd in two steps, the second of which may have to wait for the server. 0, or -1 recorded.
int ChangeBackupAccount(const char *oldName, const char *newName, const char *password, int mode,
                        bool isShutOut = false);
void CloseBackupConnections();  // of all clients that are connected now
