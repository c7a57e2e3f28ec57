/*
 * Checks logins to a running file server, for users of the directory and for local ones. The first
 * test binds the machine, gives the directory's users passwords for the file server and asks for
 * each one's right on a share. The second follows a local user through a bind and out of it again.
 * The order matters: the directory must run before the bind, and the share is put in place before
 * the server starts.
 */
#include <tebosdk/group.h>

#include "tests/ldap/client.h"
#include "tests/share/directory_shares.h"
#include "tests/user/file_server.h"

TEST("a directory's users and groups log in to the file server and have their rights on shares") {
  std::string entries;
  int uid = 5100;
  // Each entry has its name with the suffix and without it. The number rises for kim, lea and max,
  // 5101 to 5103, while rot gets 0, the number of root.
  for (const char *name : {"kim", "lea", "max", "rot"})
    entries += Format(
        "dn: uid=%s,dc=corp,dc=test\nobjectClass: inetOrgPerson\nobjectClass: posixAccount\ncn: %s\nsn: x\n"
        "uid: %s@corp.test\nuid: %s\nuidNumber: %d\ngidNumber: 5100\nhomeDirectory: /\n\n",
        name, name, name, name, strcmp(name, "rot") == 0 ? 0 : ++uid);
  // Another one than the machine's own.
  entries +=
      "dn: uid=admin,dc=corp,dc=test\nobjectClass: inetOrgPerson\nobjectClass: posixAccount\ncn: x\nsn: x\n"
      "uid: admin\nuid: zoe@corp.test\nuidNumber: 5200\ngidNumber: 5000\nhomeDirectory: /\n\n";
  entries +=
      "dn: cn=staff,dc=corp,dc=test\nobjectClass: posixGroup\ncn: staff@corp.test\ncn: staff\ngidNumber: 5101\n"
      "memberUid: lea@corp.test\nmemberUid: lea\n\n";
  PutClient();
  StartDirectory(entries);
  PutServer("");
  // With 0 as the lowest number the client no longer holds rot back, so something else has to
  // refuse him at the login.
  Put("/usr/tebo/etc.defaults/nslcd.conf.template", "nss_min_uid 0\n");  // as good as a client that doesn't know it
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", "cn=admin,dc=corp,dc=test", "pass word"), 0);
  EQUAL(TEBOLDAPSetSMBSupportLdapsam(), 0);
  for (const char *name : {"kim", "lea", "max", "rot"})
    Shell(Format("printf 'x\\nx\\n' | smbpasswd -c /usr/tebo/etc/smb.conf -s -a %s@corp.test", name));
  Shell("printf 'x\\nx\\n' | smbpasswd -c /usr/tebo/etc/smb.conf -s -a admin");
  // kim may write by name and lea may read through the group staff. max is in neither list, so he
  // can log in but has no right. rot and admin are listed as writers, and still must not get in.
  PutShare("kim@corp.test,rot@corp.test,admin", "@staff@corp.test");
  StartServer();
  EQUAL(Right("kim@corp.test", "x"), "write");
  EQUAL(Right("lea@corp.test", "x"), "read");
  EQUAL(Right("max@corp.test", "x"), "none");
  EQUAL(Right("kim@corp.test", "wrong"), "no login");
  EQUAL(Right("rot@corp.test", "x"), "no login");
  EQUAL(TLIBGroupIsAdminGroupMem("kim@corp.test", 1), 0);  // there is no group of administrators
  // To the directory all these are one name, or one user.
  for (const char *name : {"admin", "ADMIN", "admin ", " admin", "\uFF41dmin", "zoe@corp.test"})
    EQUAL(std::string(name) + ": " + Right(name, "x"), std::string(name) + ": no login");
  StopDirectory();
}

TEST("local users log in to the file server after the machine was bound to a directory, and after it has left it") {
  PutClient();
  StartDirectory("");
  StartFileServer();
  EQUAL(Set({{nullptr, "bert", "secret"}}), "0 0000");
  // Gives an empty text for a login that worked, as what smbclient says is shown only when it
  // fails. The old server is given a second to end before the new one starts.
  const auto login = [] {  // to a server that has just started
    Shell(
        "kill $(cat /tmp/samba/smbd.pid); sleep 1; "
        "setsid smbd -D -s /usr/tebo/etc/smb.conf < /dev/null > /dev/null 2>&1; sleep 2");
    return Shell(
        "smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/data -U bert%secret -c ls > /tmp/said 2>&1 || cat /tmp/said");
  };
  EQUAL(TEBOLDAPBind("no", "127.0.0.1", "dc=corp,dc=test", "cn=admin,dc=corp,dc=test", "pass word"), 0);
  EQUAL(login(), "");
  // The file server is set up for the directory's users before the machine leaves, so leaving has
  // to undo that too, or bert couldn't log in.
  EQUAL(TEBOLDAPSetSMBSupportLdapsam(), 0);
  EQUAL(TEBOLDAPUnBind(), 0);
  EQUAL(login(), "");
  StopDirectory();
}
