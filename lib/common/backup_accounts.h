#pragma once

#include "common/failure.h"

// TEBONetBackupSetServerPasswd in two steps, the second of which may have to wait for the server. 0, or -1 recorded.
int ChangeBackupAccount(const char *oldName, const char *newName, const char *password, int mode);
void CloseBackupConnections();  // of who is connected now
