/* Makes a user, whose password is read from the standard input, and a shared folder that this user may write to:
 * share_folder photos /volume1/photos ann */
#include <string.h>
#include <sys/stat.h>
#include <tebosdk/share.h>
#include <tebosdk/user.h>

#include "example.h"

static int MakeUser(const char *name) {
  char password[128] = "";
  if (!fgets(password, sizeof password, stdin)) return -1;
  password[strcspn(password, "\n")] = '\0';
  TEBOUSER *user = NULL;
  int result = TEBOUserAlloc(&user, name, password, UINT32_MAX, UINT32_MAX, "", NULL, NULL, -1, 0, NULL);
  PTLIBCMRESULT codes = TLIBCMResultAlloc();
  if (result == 0) result = TEBOUserSetOne(NULL, user, &codes);
  TLIBCMResultFree(codes);
  TEBOUserFree(user);
  return result;
}

/* The database of shares and what Samba reads are written under one lock. Should this process be killed between the two, the
 * next one that reads shares tells Samba. */
static int MakeShare(const char *name, const char *folder, const char *user) {
  const TEBOSHARE share = {.szName = name, .szPath = folder, .szReadWrite = user, .browseable = 1, .keyLength = 32};
  if (TLIBCFileLock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 5) < 0) return -1;
  TEBOSHARE_DB *shares = TEBOShareDBOpen();
  const int result = shares && TEBOShareDBSet(shares, NULL, &share) == 0 ? TEBOShareDBDump(shares) : -1;
  TEBOShareDBClose(shares);
  TLIBCFileUnlock(LOCK_SHARE);
  return result;
}

int main(int count, char **arguments) {
  if (count != 4) return fprintf(stderr, "usage: %s NAME FOLDER USER < PASSWORD\n", arguments[0]), 2;
  const char *name = arguments[1], *folder = arguments[2], *user = arguments[3];
  if (MakeUser(user) < 0) return Fail("The user can't be made");
  umask(0); /* the share's lists tell who may write, not the folder's mode */
  if (TEBOShareSetDestFolder(folder, 1, 0777) < 0 || MakeShare(name, folder, user) < 0)
    return Fail("The folder can't be shared");
  printf("%s is shared; %s may write there.\n", folder, user);
  return 0;
}
