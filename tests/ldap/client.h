// A machine that can be bound to the directory: it has its own users root, admin and tom, and a file server.
#pragma once

#include <tebosdk/ldap.h>

#include "tests/ldap/directory.h"
#include "tests/service/services.h"
#include "tests/user/accounts.h"

inline void PutClient() {
  const std::string users = Shell("grep -E '^(nslcd|nobody):' /etc/passwd"), group = Shell("grep ^nslcd: /etc/group");
  PutMachine({"tom"});
  Put("/etc/passwd", Text("/etc/passwd") + users);
  Put("/etc/group", Text("/etc/group") + group);
  PutInit();
  Shell(
      "mkdir -p /usr/tebo/etc/rc.d /usr/tebo/bin; cp platform/tools/S11nslcd.sh /usr/tebo/etc/rc.d/; "
      "ln -s /usr/bin/ldapsearch /usr/tebo/bin/ldapsearch");
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=user\n");
  Put("/etc/nsswitch.conf", "passwd: files\nshadow: files\ngroup: files\n");
  Put("/etc/teboinfo.conf", "");
}
