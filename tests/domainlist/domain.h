// The domain LAB as the tool net tells of it: a server at 10.0.0.5 that answers with /tmp/LAB.user and /tmp/LAB.group, and
// one of the domain SUB, which LAB trusts. A server whose file is missing is down. Questions are noted in /tmp/asked.
#pragma once

#include <tebosdk/domainlist.h>

#include "tests/test.h"

inline void PutDomain(const char *trusted = "no") {
  Put("/usr/tebo/etc/smb.conf",
      "[global]\n\tsecurity=ads\n\tworkgroup=Lab\n\trealm=LAB.TEST\n\tpassword server=10.0.0.5:389,*\n");
  Put("/etc.defaults/teboinfo.conf", "supporttrustdomain=\"yes\"\n");
  Put("/etc/teboinfo.conf", Format("enabletrustdomain=\"%s\"\n", trusted));
  Shell("mkdir -p /usr/tebo/etc/private");
  Put("/usr/bin/net",
      "#!/bin/bash\n"
      "[ \"$1\" != getauthuser ] || exec echo 'LAB\\query%pass word'\n"
      "case \"$*\" in *trustedDomain*) exec cat /tmp/trusts ;; 'ads info'*) exec cat /tmp/info ;; esac\n"
      "echo \"$* $PASSWD\" >> /tmp/asked\n"
      "case \"$*\" in *user*|*sAMAccountType*) type=user ;; *) type=group ;; esac\n"
      "case \"$*\" in *sub.test*|*SUB.TEST*) exec cat /tmp/SUB.$type ;; *'-S 10.0.0.5'*) exec cat /tmp/LAB.$type ;; "
      "esac\n"
      "exit 255\n");
  Put("/usr/bin/wbinfo",
      "#!/bin/bash\n"
      "printf '%-16s%-65s%s\\n' 'Domain Name' 'DNS Domain' 'Trust Type' BUILTIN '' Local LAB lab.test "
      "Workstation\n");
  Put("/tmp/trusts", "Got 1 replies\n\nflatName: SUB\ntrustPartner: sub.test\n\n");
}

// What an Active Directory answers, each account with its distinguished name.
inline void PutAnswer(const char *file, const std::vector<std::string> &names) {
  std::string text = Format("Got %zu replies\n\n", names.size());
  for (const std::string &name : names)
    text += Format("sAMAccountName: %s\ndistinguishedName: CN=%s,OU=%s,DC=lab,DC=test\n\n", name.c_str(), name.c_str(),
                   name < "m" ? "Sales" : "Lab_1");
  Put(std::string("/tmp/") + file, text);
}
