/*
 * Translates uids to identifiers and back and expects to arrive where it began. Local numbers are
 * translated without help, while the others go through wbinfo, which a script replaces here.
 */
#include <tebosdk/user.h>

#include "tests/test.h"

TEST("a local user's identifier ends in the uid, and winbind is asked about all others") {
  // Knows a single pair, 30001 and the identifier ending in 1106, and fails for anything else, as
  // for the one ending in 1 below.
  Put("/usr/bin/wbinfo",
      "#!/bin/sh\n"
      "case \"$*\" in\n"
      "'-U 30001') echo S-1-5-21-7-8-9-1106 ;;\n"
      "'-S S-1-5-21-7-8-9-1106') echo 30001 ;;\n"
      "*) echo 'failed to call wbcUidToSid' >&2; exit 1 ;;\n"
      "esac\n");
  const struct {
    uint32_t uid;
    const char *sid;
  } cases[] = {{1024, "S-1-5-21-0-0-0-1024"}, {20000, "S-1-5-21-0-0-0-20000"}, {30001, "S-1-5-21-7-8-9-1106"}};
  for (const auto &each : cases) {
    char sid[64];
    uint32_t uid = 0;
    EQUAL(TEBOUserSidGetByUid(each.uid, sid, sizeof sid), 0);
    EQUAL(sid, each.sid);
    EQUAL(TEBOUserUidGetBySid(each.sid, &uid), 0);
    EQUAL(uid, each.uid);
    // The size leaves no room for the closing null: the 19 characters for uid 1024 need 20 bytes.
    EQUAL(TEBOUserSidGetByUid(each.uid, sid, strlen(each.sid)), -1);  // half an identifier is somebody else's
  }
  const struct {
    const char *sid;
    int code;
  } refused[] = {{"S-1-5-21-0-0-0-50000", kErrReservedUser},
                 {"S-1-5-21-0-0-0-ann", kErrMalformed},
                 {"S-1-5-21-7-8-9-1", kErrNoUidAnswer}};
  for (const auto &each : refused) {
    uint32_t uid;
    EQUAL(TEBOUserUidGetBySid(each.sid, &uid), -1);
    EQUAL(TLIBCErrGet(), each.code);
  }
}
