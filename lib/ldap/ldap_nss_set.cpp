#include "common/common.h"

#include <tebosdk/wins.h>

#include "common/directory/name_switch.h"
#include "ldap/ldap_internal.h"

int TEBOLDAPNssSet(const char *database, const char *service, int add) {
  if (INVALID(!database || !*database || !service || !*service || strpbrk(service, " \t\r\n[]#"))) return -1;
  if (add != 0 && add != 1) return 0;
  return ChangeNameSwitch([=](std::string &text) { text = WithService(text, database, service, add); });
}

int TEBOLDAPModuleSet(int on) {
  const bool domain = on == 1 || TEBOWinsIsJoined() == 1;
  return ChangeNameSwitch([=](std::string &text) {
    for (const char *database : {"passwd", "shadow", "group"}) {
      text = WithService(text, database, "winbind", false);
      text = WithService(text, database, "ldap", on == 1);
      if (domain) text = WithService(text, database, "winbind", true);
    }
  });
}
