/*
 * Picks the name to log under: USERNAME from the environment, else the calling account's name,
 * else an empty string. Root appears as SYSTEM.
 */
#include "common/common.h"

#include <tebosdk/log.h>
#include <tebosdk/user.h>

const char *TEBOLogObtainUser() {
  static char name[256];
  const KeepRecord keep;  // a process without an account is no failure
  const char *user = getenv("USERNAME");
  Owned<TEBOUSER, TEBOUserFree> account;
  if ((!user || !*user) && TEBOUserGetByUID(AsRoot::Caller(), Out(account)) >= 0) user = account->szName;
  if (!user) user = "";
  CopyText(name, sizeof name, strcmp(user, "root") == 0 ? "SYSTEM" : user);
  return name;
}
