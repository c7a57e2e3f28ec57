#include <tebosdk/domainlist.h>

#include "tests/test.h"

TEST("winbind tells the domain's identifier and whom another one belongs to") {
  Put("/usr/bin/wbinfo",
      "#!/bin/sh\n"
      "case \"$*\" in\n"
      "'-D LAB') printf 'Name              : LAB\\nSID               : S-1-5-21-7-8-9\\n' ;;\n"
      "'-s S-1-5-21-7-8-9-512') echo 'LAB\\Domain Admins 2' ;;\n"
      "*) echo 'failed to call wbcDomainInfo: WBC_ERR_DOMAIN_NOT_FOUND' >&2; exit 1 ;;\n"
      "esac\n");
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=ads\n\tworkgroup=LAB\n\trealm=LAB.TEST\n");
  char text[64];
  EQUAL(TEBOWinsDomSIDGet(text, sizeof text), 0);  // the service is not enabled
  Put("/usr/tebo/etc/teboservice.d/winbindd.cfg",
      "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"winbindd\"]}}");
  EQUAL(TEBOWinsDomSIDGet(text, sizeof text), 1);
  EQUAL(text, "S-1-5-21-7-8-9");
  EQUAL(TEBOWinsDomSIDGet(text, 5), -1);
  EQUAL(TEBODomainNameGetBySid("S-1-5-21-7-8-9-512", text, sizeof text), 0);
  EQUAL(text, "LAB\\Domain Admins");
  EQUAL(TEBODomainNameGetBySid("S-1-5-21-7-8-9-1", text, sizeof text), -1);
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=user\n\tworkgroup=LAB\n");
  EQUAL(TEBOWinsDomSIDGet(text, sizeof text), 0);
}
