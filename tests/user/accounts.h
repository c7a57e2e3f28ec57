// The account files of a machine for tests.
#pragma once

#include <tebosdk/user.h>

#include "tests/test.h"

// root, admin and these users, from uid 1026 on, without passwords; and the groups users, administrators and staff, of
// which the last two have admin and the first user as members.
inline void PutMachine(std::initializer_list<std::string> names) {
  std::string passwd = "root:x:0:0::/root:/bin/sh\nadmin:x:1024:100::/:/bin/sh\n";
  std::string shadow = "root:*:19000:0:99999:7:::\nadmin:*:19000:0:99999:7:::\n", smb, conf;
  int uid = 1026;
  const auto smbLine = [&](const std::string &name, int id) {
    smb += Format("%s:%d:%s:%s:[U          ]:LCT-00000001:\n", name.c_str(), id, std::string(32, 'X').c_str(),
                  std::string(32, 'A').c_str());
  };
  smbLine("admin", 1024);
  for (const std::string &name : names) {
    passwd += Format("%s:x:%d:100::/var/services/homes/%s:/bin/sh\n", name.c_str(), uid, name.c_str());
    shadow += name + ":$6$old$hash:19000:0:99999:7:::\n";
    conf += name + ":0:\n";
    smbLine(name, uid++);
  }
  const std::string members = "admin" + (names.size() ? "," + *names.begin() : "");
  Put("/etc/passwd", passwd);
  Put("/etc/shadow", shadow);
  Put("/etc/tebouser.conf", conf);
  Put("/usr/tebo/etc/private/smbpasswd", smb);
  Put("/etc/group", "root:x:0:\nusers:x:100:\nadministrators:x:101:" + members + "\nstaff:x:65537:" + members + "\n");
  Put("/etc/group_desc", "");
  Shell("rm -f /etc/gshadow; chmod 0600 /etc/shadow /usr/tebo/etc/private/smbpasswd");
}

// A plug-in of an event that notes what it was told.
inline void PutSpy(const std::string &event) {
  Put("/usr/libexec/" + event + "/spy",
      "#!/bin/sh\n[ $1 != --sdk-mod-ver ] || exec echo 1.0\nenv | grep -v -e ^PWD -e ^_ -e ^PATH | sort > "
      "/run/spy$1.new\n"
      "mv /run/spy$1.new /run/spy$1\n");
}

// What it was told at a stage, "--pre" or "--post", on one line. The second stage doesn't wait for plug-ins.
inline std::string Told(const std::string &stage) {
  return Shell("for i in $(seq 200); do [ ! -f /run/spy" + stage +
               " ] || break; sleep 0.05; done; tr '\\n' ' ' < /run/spy" + stage + "; rm /run/spy" + stage);
}
