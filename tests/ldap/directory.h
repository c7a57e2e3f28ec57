// A directory server to be a client of: dc=corp,dc=test with the users ann, bob and the closed eve, and the group team.
// Its administrator is cn=admin,dc=corp,dc=test with the password "pass word".
#pragma once

#include "tests/test.h"

inline constexpr char kClientConf[] = "/usr/tebo/etc/nslcd.conf";

// Entries are LDIF, each ended by an empty line. Settings stand before the database line, so they
// apply to the whole server.
inline void StartDirectory(const std::string &entries = "", const std::string &settings = "") {
  std::string conf = "include /etc/ldap/schema/core.schema\ninclude /etc/ldap/schema/cosine.schema\n";
  // slapd refuses a configuration that includes a missing file, so these are included only if they
  // can be read.
  for (const char *schema : {"/etc/ldap/schema/inetorgperson.schema", "/etc/ldap/schema/nis.schema",
                             "/usr/share/doc/samba/examples/LDAP/samba.schema"})
    if (access(schema, R_OK) == 0) conf += Format("include %s\n", schema);
  Put("/tmp/ldap/slapd.conf", conf + "moduleload back_mdb\npidfile /tmp/ldap/slapd.pid\n" + settings +
                                  "database mdb\ndirectory /tmp/ldap/db\nsuffix dc=corp,dc=test\n"
                                  "rootdn cn=admin,dc=corp,dc=test\nrootpw \"pass word\"\n");
  std::string data =
      "dn: dc=corp,dc=test\nobjectClass: domain\ndc: corp\n\n"
      "dn: cn=team,dc=corp,dc=test\nobjectClass: posixGroup\ngidNumber: 5000\nmemberUid: ann\n\n";
  // Raised before each use: ann gets 5001, bob 5002 and eve 5003, while 5000 is the group team.
  int uid = 5000;
  for (const char *name : {"ann", "bob", "eve"})
    data += Format(
        "dn: uid=%s,dc=corp,dc=test\nobjectClass: inetOrgPerson\nobjectClass: posixAccount\ncn: %s\nsn: x\n"
        "uid: %s\nuidNumber: %d\ngidNumber: 5000\nhomeDirectory: /home/%s\ndescription: %s\n\n",
        name, name, name, ++uid, name, strcmp(name, "eve") == 0 ? "closed" : "open");
  Put("/tmp/ldap/data.ldif", data + entries);
  // The data is loaded before the server starts, and the server starts only if loading went well.
  // Clients reach it over the loopback, which is brought up first.
  Shell(
      "mkdir -p /tmp/ldap/db; ip link set lo up; slapadd -q -f /tmp/ldap/slapd.conf -l /tmp/ldap/data.ldif && "
      "slapd -f /tmp/ldap/slapd.conf -h ldap://127.0.0.1 2> /dev/null");
}

inline void StopDirectory() {
  // slapd removes its pid file when it ends, so the port is free afterwards. A server that was
  // halted with STOP must get CONT first, or this waits for ever.
  Shell("kill $(cat /tmp/ldap/slapd.pid); while [ -e /tmp/ldap/slapd.pid ]; do sleep 0.05; done");
}
