// A machine whose file systems have no such ACLs: no file is under one, and there is nothing to copy or to set.
#include "teboacl.h"

#include <pwd.h>

#include "tebocore.h"

int TEBOACLIsSupport(const char *, int, int, int) { return 0; }
int TEBOACLAdd(const char *, const TEBOACLENTRY *) { return 0; }

TEBOACLENTRY *TEBOACLGet(const char *, int, int) {
  TLIBCErrSetEx(0xD700, __FILE_NAME__, __LINE__);
  return nullptr;
}

int TEBOACLAceNameToID(int, const char *name) {
  const passwd *account = name ? getpwnam(name) : nullptr;
  if (account) return static_cast<int>(account->pw_uid);
  TLIBCErrSetEx(name ? 0x1D00 : TLIBC_ERR_BAD_PARAMETER, __FILE_NAME__, __LINE__);
  return -1;
}

int TEBOACLArchiveEnable(const char *, int, int) { return 0; }
int TEBOACLCopy(const char *, const char *) { return 0; }
int TEBOACLArchiveCopy(const char *, const char *) { return 0; }
int TEBOACLEnforceInherit(const char *) { return 0; }
int TEBOACLSetEADirACL(const char *) { return 0; }
