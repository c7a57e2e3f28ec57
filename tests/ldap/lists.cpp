/*
 * Checks how the directory's users and groups get into the two list files, and when those are
 * asked for again. PutBinding writes what a bind would leave, so the lists are tested without one;
 * the names come from a real server or from a script in the place of ldapsearch. A list is
 * replaced only by a search that worked for the directory the machine is still bound to. Otherwise
 * the old one stays, even when it is no longer fresh.
 */
#include <tebosdk/ldap.h>
#include <tebosdk/user.h>

#include "tests/ldap/directory.h"
#include "tests/user/accounts.h"

namespace {

constexpr char kUsers[] = "/usr/tebo/etc/private/ldap_user", kGroups[] = "/usr/tebo/etc/private/ldap_group";

// As a bind leaves the machine.
void PutBinding(const std::string &more) {
  Put("/usr/tebo/etc/nslcd.conf", "uri ldap://127.0.0.1\nbase dc=corp,dc=test\n" + more);
  Put("/etc/teboinfo.conf", "ldapbinded=\"yes\"\n");
  Put("/var/run/nslcd.pid", "1\n");
  Shell("mkdir -p /usr/tebo/bin /usr/tebo/etc/private; ln -sf /usr/bin/ldapsearch /usr/tebo/bin/ldapsearch");
}

}  // namespace

TEST("the directory's users and groups are listed, and stay when it is down") {
  PutMachine({"tom"});
  EQUAL(TEBOLDAPBuildUGList(0), -1);  // not bound
  // Names that would be accounts of their own in the list, and two names of which the first has a suffix already.
  std::string entries;
  // The text grows with each round, so its size gives each entry a cn of its own. Two entries of
  // the same name would not load.
  for (const char *uid : {"uid:: eApyb290OngK", "uid: a:b", "uid: zoe@corp.test\nuid: zoe", "uid:: asO8cmc="})
    entries += Format(
        "dn: cn=x%zu,dc=corp,dc=test\nobjectClass: inetOrgPerson\nobjectClass: posixAccount\nsn: x\n%s\n"
        "uidNumber: 1\ngidNumber: 1\nhomeDirectory: /\n\n",
        entries.size(), uid);
  StartDirectory(entries);
  PutBinding("filter passwd (&(objectClass=posixAccount)(!(description=closed)))\n");
  const std::string users = "ann@corp.test:\nbob@corp.test:\nzoe@corp.test:\nj\xC3\xBCrg@corp.test:\n";
  // Of seven entries the filter shuts out eve, and two more have names that would break the list,
  // where a colon ends a name. Zoe's first name has the suffix already and doesn't get it twice.
  EQUAL(TEBOLDAPBuildUGList(0), 4);
  EQUAL(Text(kUsers), users);
  unlink(kUsers);
  // From here on the search binds with a name, so the stored password counts.
  Shell("echo 'binddn cn=admin,dc=corp,dc=test' >> /usr/tebo/etc/nslcd.conf");
  EQUAL(TEBOLDAPSecretSet("pass word"), 0);
  PutSpy("dirsvs_db_refresh");
  EQUAL(TLIBLdapRefreshUser(0), 0);
  EQUAL(Text(kUsers), users);
  EQUAL(Told("--post", "DB_TYPE RESULT SERVER_TYPE"), "DB_TYPE=user RESULT=0 SERVER_TYPE=ldap ");
  EQUAL(TLIBLdapRefreshGroup(1), 0);
  EQUAL(Text(kGroups), "team@corp.test:\n");

  EQUAL(TEBOLDAPSecretSet("wrong"), 0);
  EQUAL(TEBOLDAPBuildUGList(0), -1);
  EQUAL(TEBOLDAPSecretSet("pass word"), 0);
  Shell("echo 'ssl start_tls' >> /usr/tebo/etc/nslcd.conf");  // which this server can't
  // It fails rather than go on without encryption.
  EQUAL(TEBOLDAPBuildUGList(0), -1);
  Shell("sed -i /^ssl/d /usr/tebo/etc/nslcd.conf");
  // It hangs. The tool may wait, but not for ever: here it gives up sooner.
  Shell("rm /usr/tebo/bin/ldapsearch; kill -STOP $(cat /tmp/ldap/slapd.pid)");
  // The script replaces the caller's LDAPTIMEOUT with 1, but only if the caller has set one.
  // Without a limit it stays empty, and the test would hang with the server.
  Put("/usr/tebo/bin/ldapsearch", "#!/bin/sh\nLDAPTIMEOUT=${LDAPTIMEOUT:+1} exec /usr/bin/ldapsearch \"$@\"\n");
  EQUAL(TEBOLDAPBuildUGList(0), -1);
  Shell("kill -CONT $(cat /tmp/ldap/slapd.pid)");
  StopDirectory();
  EQUAL(TLIBLdapRefreshUser(0), 0);  // still fresh: nobody is asked
  // Ten minutes is past the five for which a list is fresh, so now the server is asked. The call
  // fails, and the old names stay.
  Shell(Format("touch -d '-10 minutes' %s", kUsers));
  EQUAL(TLIBLdapRefreshUser(0), -1);
  EQUAL(Text(kUsers), users);
}

TEST("a server that gives only some entries gives those") {
  // The directory has three users, and the server stops after two with an error. Those two are
  // still worth a list.
  StartDirectory("", "sizelimit 2\n");
  PutBinding("");
  EQUAL(TEBOLDAPBuildUGList(0), 2);
  StopDirectory();
}

TEST("a list is fresh for five minutes") {
  // The limit is 300 seconds: 290 is fresh and 302 is old. A time in the future counts as old too,
  // or a list from an hour ahead would stay fresh for 65 minutes.
  const struct {
    const char *time;
    int old;
  } times[] = {{"-290 seconds", 0}, {"-302 seconds", 1}, {"+1 hour", 1}};
  for (const auto &[time, old] : times) {
    Shell(Format("touch -d '%s' /tmp/list", time));
    EQUAL(TEBOLDAPIsListNeedToUpdate("/tmp/list"), old);
  }
  EQUAL(TEBOLDAPIsListNeedToUpdate("/tmp/none"), 1);
  EQUAL(TEBOLDAPIsListNeedToUpdate(nullptr), 1);

  PTLIBCBDB db = TLIBCBdbOpen("/tmp/cache", TLIBC_BDB_CREATE, 0);
  EQUAL(TEBOLDAPBdbIsNeedToRebuild(db), 1);
  EQUAL(TEBOLDAPBdbExpireTimeDelete(db), 0);
  Put(kUsers, "");
  EQUAL(TEBOLDAPBdbExpireTimeSet(db), 0);
  EQUAL(TEBOLDAPBdbIsNeedToRebuild(db), 1);  // one list is missing
  Put(kGroups, "");
  // The first attempt also gave 0, but the cache stayed due for a rebuild until both lists were
  // there and the time was set again.
  EQUAL(TEBOLDAPBdbExpireTimeSet(db), 0);
  EQUAL(TEBOLDAPBdbIsNeedToRebuild(db), 0);
  TLIBCBdbClose(db);
}

TEST("a list that arrives when the machine has left its directory is dropped") {
  // The script gives a good answer and, before it ends, removes the binding or moves the base to
  // dc=other. So the binding has to be looked at again after the search, not only before it.
  for (const char *change : {"echo > /etc/teboinfo.conf", "sed -i s/corp/other/ /usr/tebo/etc/nslcd.conf"}) {
    PutBinding("");
    // This is a link to the system's own tool, and writing through it would overwrite that one.
    unlink("/usr/tebo/bin/ldapsearch");
    Put("/usr/tebo/bin/ldapsearch", Format("#!/bin/sh\nprintf 'dn: uid=ann\\nuid: ann\\n\\n'\n%s\n", change));
    EQUAL(TEBOLDAPBuildUGList(0), -1);
    EQUAL(access(kUsers, F_OK), -1);
  }
}
