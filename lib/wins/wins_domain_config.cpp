// Membership in a domain beyond the Samba configuration: where accounts are looked up, and the service that maps them.
#include "common/common.h"

#include <tebosdk/service.h>

#include "common/directory/name_switch.h"
#include "wins/wins_internal.h"

int TEBOWinWinbindd(int on) {
  const AsRoot root;
  const bool directory = on == 1 || KeyValue(kSettings, "ldapbinded") == "yes";  // its users stay
  return ChangeNameSwitch([=](std::string &text) {
    for (const char *database : {"passwd", "shadow", "group"}) {
      text = WithService(text, database, "ldap", false);
      text = WithService(text, database, "winbind", on == 1);
      if (directory) text = WithService(text, database, "ldap", true);
    }
  });
}

int TEBOSetDomainConfig(int joined) {
  const AsRoot root;
  if (SetSetting("domainjoined", joined ? "yes" : "no") < 0) return -1;
  if (!joined) return TLIBServiceStop("winbindd", 0) < 0 ? -1 : 0;
  // A paused service starts when its last reason to pause is gone.
  const bool paused = ServiceIsContainPauseReason("winbindd") == 1;
  return (paused ? TLIBServicecfgRunKeySet("winbindd", 1) : TLIBServiceStart("winbindd", 0)) < 0 ? -1 : 0;
}
