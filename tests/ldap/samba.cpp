/*
 * Switches Samba's password lookup to the directory and back, and checks what this does to
 * smb.conf. A switch takes the directory's address from the client's configuration and the
 * password from TEBOLDAPSecretSet, so both must be in place before it can return 0. The first test
 * lets the real pdbedit ask a running directory; the others start none and judge the text of
 * smb.conf and the output of not_local.
 */
#include <tebosdk/ldap.h>

#include "tests/ldap/directory.h"

namespace {

constexpr char kSamba[] = "/usr/tebo/etc/smb.conf";

void PutSamba() {
  Put(kSamba,
      "[global]\n\tworkgroup=CORP\n\t#old=1\n\tldap delete dn=yes\n\tprivate dir=/usr/tebo/etc/private\n"
      "\tencrypt passwords=yes\n\tpassdb backend=smbpasswd\n[data]\n\tpath=/volume1/data\n");
}

}  // namespace

TEST("Samba reads its users from the directory, with the password of the bind") {
  StartDirectory();
  PutSamba();
  const std::string before = Text(kSamba);
  Put(kClientConf, "uri ldap://127.0.0.1\nbase dc=corp,dc=test\nbinddn cn=admin,dc=corp,dc=test\nssl no\n");
  EQUAL(TEBOLDAPSetSMBSupportLdapsam(), -1);  // no password
  EQUAL(Text(kSamba), before);
  Shell("mkdir -p /usr/tebo/etc/private");
  EQUAL(TEBOLDAPSecretSet("x"), 0);
  // A folder in the place of secrets.tdb keeps the password from being stored.
  Shell("mkdir /usr/tebo/etc/private/secrets.tdb");
  EQUAL(TEBOLDAPSetSMBSupportLdapsam(), -1);  // Samba would not find the password
  EQUAL(Text(kSamba), before);
  Shell("rmdir /usr/tebo/etc/private/secrets.tdb");
  // The second round starts from a file that already names ldapsam and must replace the first
  // password: pdbedit below binds with the last one.
  for (const char *password : {"old", "pass word"}) {
    EQUAL(TEBOLDAPSecretSet(password), 0);
    EQUAL(TEBOLDAPSetSMBSupportLdapsam(), 0);
  }
  EQUAL(TEBOLDAPIsSMBSupportEnable(), 2);
  const std::string conf = Text(kSamba);
  for (const char *line : {"\tldap admin dn=cn=admin,dc=corp,dc=test\n", "\tldap ssl=Off\n",
                           "ldapsam:ldap://127.0.0.1\n", "\tworkgroup=CORP\n", "[data]\n\tpath=/volume1/data\n"})
    CHECK(conf.find(line) != std::string::npos);
  // smb.conf must not hold the password, and the ldap option that PutSamba wrote must be gone too.
  CHECK(conf.find("pass word") == std::string::npos && conf.find("delete dn") == std::string::npos);
  Shell(Format("pdbedit -d1 -s %s -L > /tmp/list 2>&1 || { cat /tmp/list; exit 1; }",
               kSamba));  // binds as the administrator, or fails

  const std::string ldapsam = Text(kSamba);
  EQUAL(TEBOLDAPSetSMBSupportPAM(), -1);
  EQUAL(Text(kSamba), ldapsam);
  EQUAL(TEBOLDAPSetSMBSupportDisable(), 0);
  EQUAL(TEBOLDAPIsSMBSupportEnable(), 0);
  CHECK(Text(kSamba).find("ldap") == std::string::npos);
  // Without a [global] section there is nothing to switch, which is a failure.
  Put(kSamba, "[data]\n");
  EQUAL(TEBOLDAPSetSMBSupportDisable(), -1);
  StopDirectory();
}

TEST("Samba's connection to the directory is as secret as the client's") {
  PutSamba();
  Shell("mkdir -p /usr/tebo/etc/private");
  EQUAL(TEBOLDAPSecretSet("x"), 0);
  // A null line means that no "ldap ssl" setting may be written at all.
  const struct {
    const char *ssl, *line;
  } kinds[] = {{"ssl start_tls\n", "\tldap ssl=start tls\n"}, {"", "\tldap ssl=Off\n"}, {"ssl yes\n", nullptr}};
  for (const auto &[ssl, line] : kinds) {
    Put(kClientConf, std::string("uri ldap://h\nbase dc=x\nbinddn cn=a\n") + ssl);
    EQUAL(TEBOLDAPSetSMBSupportLdapsam(), 0);
    EQUAL(Text(kSamba).find(line ? line : "ldap ssl") != std::string::npos, line != nullptr);
  }
}

TEST("where Samba knows several places for passwords, only the local ones let a local user in") {
  PutSamba();
  Put("/usr/tebo/etc/private/smbpasswd", "ann:1000:X\n");
  EQUAL(TEBOLDAPSecretSet("x"), 0);
  Put(kClientConf, "uri ldap://h\nbase dc=x\nbinddn cn=a\nssl no\n");
  Put("/usr/bin/pdbedit", "#!/bin/sh\ncat /tmp/found\n");  // whom this Samba finds by a name
  Put("/tmp/found", "");
  EQUAL(TEBOLDAPSetSMBSupportLdapsam(), 0);
  CHECK(Text(kSamba).find("multi:smbpasswd,ldapsam:") != std::string::npos);
  Put("/etc/passwd", "root:x:0:0::/:/bin/sh\nann:x:1000:100::/:/bin/sh\n");
  // What not_local prints for a typed name while pdbedit finds the given entry. Root is in
  // /etc/passwd but not in smbpasswd, so it gets "local:"; bob is in neither and gets nothing.
  const struct {
    const char *typed, *found, *given;
  } logins[] = {{"ann", "ann:1000:", ""}, {"ANN", "ann:1000:", ""},        {"ann ", "ann:1000:", "local:\n"},
                {"bob", "bob:5001:", ""}, {"root", "root:0:", "local:\n"}, {"zoe@corp", "ann:1000:", "local:\n"},
                {"LAB\\\\guest", "", ""}, {"nobody", "", "local:\n"}};
  for (const auto &[typed, found, given] : logins) {
    Put("/tmp/found", found);
    // The typed name is on both sides so that a failure shows which case it was.
    EQUAL(typed + (": " + Shell(Format("/usr/tebo/etc/private/not_local \"%s\"", typed))),
          typed + (": " + std::string(given)));
  }

  // They may be elsewhere than Samba was built for.
  Put("/tmp/local", "zoe:1001:X\n");
  Put("/tmp/found", "zoe:1001:");
  Put("/etc/passwd", "zoe:x:1001:100::/:/bin/sh\n");
  Put(kSamba, "[global]\n\tpassdb backend = smbpasswd:/tmp/local\n");
  const auto places = [] { return Shell("grep -o 'passdb backend.*' /usr/tebo/etc/smb.conf"); };
  // The second round reads the multi: line of the first and must not nest it.
  for (int times = 2; times--;) {
    EQUAL(TEBOLDAPSetSMBSupportLdapsam(), 0);
    EQUAL(places(), "passdb backend=multi:smbpasswd:/tmp/local,ldapsam:ldap://h\n");
    // Zoe is in /tmp/local and not in private/smbpasswd, so the configured path must have been
    // used.
    EQUAL(Shell("/usr/tebo/etc/private/not_local zoe"), "");
  }
  EQUAL(TEBOLDAPSetSMBSupportDisable(), 0);
  EQUAL(places(), "passdb backend=smbpasswd:/tmp/local\n");
}
