/*
 * Checks how a user record is filled, filled again and released. One pointer goes through several
 * calls: it starts as null, the library allocates the record, and later calls reuse or enlarge it,
 * so the caller has to go on with the pointer as the last call left it.
 */
#include <tebosdk/user.h>

#include "tests/test.h"

TEST("a user id gives its account") {
  Put("/etc/passwd", "root:x:0:0::/root:/bin/sh\nann:x:1026:100:Ann,Office:/home/ann:/bin/bash\n");
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserGetByUID(1026, &user), 0);
  EQUAL(user->szName, "ann");
  EQUAL(user->szPasswd, "");
  EQUAL(user->uid, 1026);
  EQUAL(user->gid, 100);
  EQUAL(user->szRealName, "Ann,Office");
  EQUAL(user->szHomeDir, "/home/ann");
  EQUAL(user->szShell, "/bin/bash");
  EQUAL(user->expire, -1);
  EQUAL(user->szMisc, "");
  EQUAL(TEBOUserGetByUID(0, &user), 0);  // the record is filled anew
  EQUAL(user->szName, "root");
  EQUAL(user->szRealName, "");
  // A lookup that fails leaves the record as it was, so root is still in it.
  EQUAL(TEBOUserGetByUID(1027, &user), -1);
  EQUAL(TLIBCErrGet(), kErrNoSuchUser);
  EQUAL(user->szName, "root");
  free(user);
}

TEST("an account with a very long entry is read whole") {
  // The entry is far longer than a usual line buffer, so a reader with a fixed size would cut the
  // name short.
  Put("/etc/passwd", "ann:x:1026:100:" + std::string(20000, 'x') + ":/home/ann:/bin/sh\n");
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserGetByUID(1026, &user), 0);
  EQUAL(strlen(user->szRealName), 20000);
  TEBOUserFree(user);
}

TEST("a user record grows, and is never filled from itself") {
  TEBOUSER *user = nullptr;
  // The backslash decides before the @ does: this name is a domain's, the one with just an @ is
  // LDAP's, and one with neither is local.
  EQUAL(TEBOUserAlloc(&user, "OFFICE\\ann@home", nullptr, 1, 2, nullptr, nullptr, nullptr, -1, 0, nullptr), 0);
  EQUAL(user->authType, AUTH_DOMAIN);
  EQUAL(user->szMisc, "");
  // The name lies in the record that is about to be overwritten, so the call is refused before
  // anything changes.
  EQUAL(TEBOUserAlloc(&user, user->szName, nullptr, 1, 2, nullptr, nullptr, nullptr, -1, 0, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  const std::string name = std::string(500, 'a') + "@home";
  EQUAL(TEBOUserAlloc(&user, name.c_str(), "pw", 1, 2, "", nullptr, "/bin/sh", 9, 1, "misc"), 0);
  EQUAL(user->szName, name.c_str());
  EQUAL(user->authType, AUTH_LDAP);
  EQUAL(user->szPasswd, "pw");
  EQUAL(user->szHomeDir, "");
  EQUAL(user->szMisc, "misc");
  // Short values after long ones: nothing of the previous contents, such as misc, may remain.
  EQUAL(TEBOUserAlloc(&user, "ann", nullptr, 1, 2, nullptr, nullptr, nullptr, -1, 0, nullptr), 0);
  EQUAL(user->szMisc, "");
  EQUAL(user->authType, AUTH_LOCAL);
  TEBOUserFree(user);
}
