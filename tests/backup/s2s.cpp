/*
 * Scripts in place of the synchronisation tools note how they are called when a share is renamed,
 * moved or deleted. The second case works on the state file that tells whether a share is kept in
 * step, and switches the whole on and off.
 */
#include <tebosdk/backup.h>

#include "tests/test.h"

TEST("the tools that keep shares in step hear of what has changed") {
  Put("/etc.defaults/teboinfo.conf", "support_s2s=\"yes\"\n");
  TEBOSHARE old = {}, now = {};
  old.szName = "a b", old.szPath = "/volume1/a b", old.status = SHARE_ENCRYPTED;
  now = old;
  EQUAL(TEBOBackupS2SWatchedshareUpdate(&old, &now), 0);  // without tools
  // The arguments are put in angle brackets, so that "a b" can be seen to arrive as one.
  for (const char *tool : {"s2s_rmWatchedShare", "s2s_addWatchedShare", "s2s_syncShareRealtimeTask"})
    Put(std::string("/usr/tebo/bin/") + tool,
        "#!/bin/bash\n{ printf '%s' \"${0##*_}\"; printf ' <%s>' \"$@\"; echo; } >> /tmp/told\n");
  // With the share encrypted and a new name alone, no tool is called. Once SHARE_AUTO_DECRYPT is
  // set, the same call runs the realtime tool.
  now.szName = "c";
  EQUAL(TEBOBackupS2SWatchedshareUpdate(&old, &now), 0);
  EQUAL(access("/tmp/told", F_OK), -1);
  now.status |= SHARE_AUTO_DECRYPT;
  EQUAL(TEBOBackupS2SWatchedshareUpdate(&old, &now), 0);
  now.szPath = "/volume2/c", now.status = 0;
  EQUAL(TEBOBackupS2SWatchedshareUpdate(&old, &now), 0);
  EQUAL(TEBOBackupS2SWatchedshareDelete(&now), 0);
  EQUAL(Text("/tmp/told"),
        "syncShareRealtimeTask <c>\nrmWatchedShare <a b> </volume1/a b> <1> <0>\n"
        "addWatchedShare <a b> <c> </volume2/c> <0>\nrmWatchedShare <c> </volume2/c> <0> <1>\n");
}

TEST("shares are kept in step while that is on") {
  constexpr char kState[] = "/usr/tebo/etc/teboS2S.info";
  // A share counts as kept in step if its RunningID has a value: "b" has an empty one and "c" no
  // section.
  Put(kState, "[SHARE_a]\n\tRunningID=7\n[SHARE_b]\n\tRunningID=\n");
  EQUAL(TEBOS2SIsSyncedShare("a"), 1);
  EQUAL(TEBOS2SIsSyncedShare("b") + TEBOS2SIsSyncedShare("c"), 0);
  EQUAL(TEBOUISetS2S(1, "id", "nas"), 0);
  EQUAL(TEBOUISetS2S(0, nullptr, nullptr), 0);
  EQUAL(TEBOS2SIsSyncedShare("a"), 0);
  const std::string state = Text(kState);
  CHECK(state.find("clientID=id") != std::string::npos && state.find("serverName=nas") != std::string::npos);
  // While this setting is on, switching on answers 1 and leaves the state file untouched.
  Put("/etc/teboinfo.conf", "use_rsyncd_conf=\"YES\"\n");
  EQUAL(TEBOUISetS2S(1, nullptr, nullptr), 1);
  EQUAL(Text(kState), state);
}
