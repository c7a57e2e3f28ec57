/*
 * Takes one machine through a whole membership in a single test: refused binds, a good one, one
 * without a password, leaving, and at last a bind whose client doesn't start in time. The steps
 * share the machine's files and the running server, so each relies on what the one before has
 * left. PutClient sets up the machine before StartDirectory, and the server runs until the end.
 */
#include "tests/ldap/client.h"
#include "tests/user/directory_accounts.h"

namespace {

constexpr char kServices[] = "/etc/nsswitch.conf", kAdmin[] = "cn=admin,dc=corp,dc=test";

}  // namespace

TEST("the machine is bound to a directory and leaves it") {
  PutClient();
  StartDirectory(
      "dn: uid=rot,dc=corp,dc=test\nobjectClass: inetOrgPerson\nobjectClass: posixAccount\ncn: x\nsn: x\nuid: rot\n"
      "uidNumber: 0\ngidNumber: 5000\nhomeDirectory: /\n\n");
  Put("/usr/tebo/etc.defaults/nslcd.conf.template", "login_suffix Corp\n TLS_ReqCert demand\n");
  // A name to bind with but no password is a bad parameter; leaving out both, as further down, is
  // a bind without a name.
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", kAdmin, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  PutSpy("dirsvs_join");
  PutSpy("dirsvs_leave");
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", kAdmin, "pass word"), 0);
  EQUAL(Told("--post", "DOMAIN HOST_URI RESULT"), "DOMAIN=corp.test HOST_URI=127.0.0.1 RESULT=0 ");
  pid_t pid = 0;
  EQUAL(TEBOLDAPIsBinded(&pid), 1);
  EQUAL(Shell("nslcd -c; echo $?"), "0\n");
  EQUAL(Text("/usr/tebo/etc/private/ldap_user"), "ann@Corp:\nbob@Corp:\neve@Corp:\nrot@Corp:\n");
  EQUAL(Text(kServices), "passwd: files ldap winbind\nshadow: files ldap winbind\ngroup: files ldap winbind\n");
  // grep -l names the files that hold the password. Another file in these places, or a mode wider
  // than 600, would fail here; kClientConf has the name only.
  EQUAL(Shell("grep -r 'pass word' /usr/tebo/etc /etc/nslcd.conf -l | xargs stat -c '%a %n'"),
        "600 /usr/tebo/etc/private/ldap.secret\n600 /etc/nslcd.conf\n");

  EQUAL(Shell("id -un bob; id rot 2> /dev/null || echo nobody"), "bob\nnobody\n");  // else he would be root
  // Nor where an older version has bound the machine, once the lists are refreshed.
  Shell("sed -i /nss_min_uid/d /usr/tebo/etc/nslcd.conf; /usr/tebo/etc/rc.d/S11nslcd.sh restart");
  EQUAL(Shell("id -u rot"), "0\n");
  EQUAL(TLIBLdapRefreshUser(1), 0);
  EQUAL(Shell("id -un bob; id rot 2> /dev/null || echo nobody"), "bob\nnobody\n");
  // The template's line keeps its leading blank and its capitals, while the time limit is added to
  // it.
  EQUAL(Shell("grep -i -e reqcert -e limit /usr/tebo/etc/nslcd.conf"), " TLS_ReqCert demand\ntimelimit 10\n");

  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "corp", nullptr, nullptr), -1);  // slips
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test\nssl no", nullptr, nullptr), -1);
  // The server answers and refuses this one, so the earlier binding and its password must stay in
  // force.
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", kAdmin, "pass wort"), -1);
  EQUAL(Shell("id -un ann; cat /usr/tebo/etc/private/ldap.secret"), "ann\npass word\n");
  EQUAL(TEBOLDAPIsBinded(nullptr), 1);
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", nullptr, nullptr), 0);
  CHECK(access("/usr/tebo/etc/private/ldap.secret", F_OK) != 0);
  CHECK(Text(kClientConf).find("binddn") == std::string::npos);

  EQUAL(TEBOLDAPBind("no", "127.0.0.9", "dc=corp,dc=test", kAdmin, "pass word"), 0);  // it may come back

  PutDirectoryAccounts("enableluserhome");
  EQUAL(TEBOLDAPUnBind(), 0);
  EQUAL(DirectoryAccounts("enableluserhome"), "no, [1024] [] []");
  EQUAL(Told("--post", "DOMAIN TYPE"), "DOMAIN=corp.test TYPE=ldap ");
  EQUAL(TEBOLDAPIsBinded(nullptr), 0);
  EQUAL(Shell("nslcd -c 2> /dev/null; echo $?"), "1\n");
  EQUAL(Text(kServices), "passwd: files\nshadow: files\ngroup: files\n");
  CHECK(access("/usr/tebo/etc/private/ldap_user", F_OK) != 0);

  // A client that isn't there in time lets nobody in later.
  Shell("sed -i 's|nslcd && ln .*|nslcd|' /usr/tebo/etc/rc.d/S11nslcd.sh");
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", nullptr, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrFeatureOff);
  // The failed bind must also stop the client it started, or ann could log in once it is ready.
  EQUAL(Shell("id ann 2> /dev/null || echo unknown; nslcd -c 2> /dev/null; echo $?"), "unknown\n1\n");
  StopDirectory();
}
