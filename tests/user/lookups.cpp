/*
 * Looks accounts up by name and number and lists them, with local users, users of a domain and
 * users of a directory side by side. The tests write the system's account files, or a database of
 * domain users, and then call the library. Other programs change the files in between, so answers
 * must keep up with them. Further checks cover the time that a lookup takes among many users and
 * the folder for a user's preferences.
 */
#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "tests/test.h"

namespace {

// Local users, and two that a domain and a directory would give through the name service.
void PutPeople(int more = 0) {
  std::string passwd =
      "root:x:0:0::/root:/bin/sh\nadmin:x:1024:100::/:/bin/sh\nguest:x:1025:100::/:/bin/sh\nAdam:x:1026:100:A:/:/bin/"
      "sh\n"
      "late:x:1027:100::/:/bin/sh\nhidden:x:50000:100::/:/bin/sh\nLAB\\ann:x:30001:30000:Ann:/:/bin/sh\n"
      "eve@corp.test:x:30002:30000::/:/bin/sh\n";
  std::string shadow =
      "root:*:1::::::\nadmin:*:1::::::\nguest:*:1::::::\nAdam:$6$hash:1:0:99999:7::30000:\nhidden:*:1::::::\n"
      "LAB\\ann:$6$ann:1:0:99999:7::20:\n";
  // The number is padded in the name but not in the hash: i = 99 gives user00099 with uid 2099 and
  // "$6$hash99".
  for (int i = 0; i < more; i++) {
    passwd += Format("user%05d:x:%d:100::/:/bin/sh\n", i, 2000 + i);
    shadow += Format("user%05d:$6$hash%d:1::::::\n", i, i);
  }
  Put("/etc/passwd", passwd);
  Put("/etc/shadow", shadow);
  Put("/etc/tebouser.conf", "");
  Put("/usr/tebo/etc/private/smbpasswd", "");
  Shell("chmod 0600 /etc/shadow /usr/tebo/etc/private/smbpasswd");
}

// Without a text it lists all users of the given types, otherwise those that begin with the text
// or contain it. The count comes first, so a failure reads "-1".
std::string Names(uint32_t types, const char *text = nullptr, int prefix = 0, int ignoreCase = 0) {
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  const int count = !text    ? TLIBUserEnum(&names, types, nullptr)
                    : prefix ? TLIBUserEnumByPrefix(&names, types, nullptr, text, ignoreCase)
                             : TLIBUserEnumBySubstr(&names, types, nullptr, text, ignoreCase);
  std::string all = std::to_string(count);
  for (int i = 0; i < names->count; i++) all += std::string(" ") + names->items[i];
  TLIBCSzListFree(names);
  return all;
}

}  // namespace

TEST("a user is found by any spelling of the name and by number, with the hash that the system has") {
  PutPeople();
  // The last three columns are what the lookup must find. Without a shadow line the hash is empty
  // and the last day is -1, whereas failed lookups are checked for their error code alone.
  const struct {
    const char *name;
    int result, code;
    const char *stored, *hash;
    int expire;
  } cases[] = {{"ADAM", 0, 0, "Adam", "$6$hash", 30000},
               {"LAB\\ann", 0, 0, "LAB\\ann", "$6$ann", 20},
               {"eve@corp.test", 0, 0, "eve@corp.test", "", -1},
               {"nobody-here", -1, kErrNoSuchUser, "", "", 0},
               {"LAB\\bob", -1, kErrNoSuchUser, "", "", 0}};
  for (const auto &each : cases) {
    TEBOUSER *user = nullptr;
    EQUAL(TEBOUserGet(each.name, &user), each.result);
    if (each.result < 0) {
      EQUAL(TLIBCErrGet(), each.code);
      continue;
    }
    EQUAL(user->szName, each.stored);
    EQUAL(user->szPasswd, each.hash);
    EQUAL(user->expire, each.expire);
    // The second lookup gets the same pointer and may overwrite what it points to, so the number
    // is taken out first. One free at the end is enough.
    const uint32_t uid = user->uid;
    EQUAL(TEBOUserGetByUID(uid, &user), 0);
    EQUAL(user->szName, each.stored);
    TEBOUserFree(user);
  }
  Shell("echo 'Adam:new' | chpasswd -c SHA512");  // another program's change is seen at once
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserGet("adam", &user), 0);
  EQUAL(Shell("grep ^Adam /etc/shadow | cut -d: -f2"), user->szPasswd + std::string("\n"));
  TEBOUserFree(user);

  // Another program has made accounts whose names differ in case only: none is taken for the other.
  Shell("useradd -M -N -u 1999 ADAM; groupadd -g 1999 team; groupadd -g 1998 Team");
  // ADAM and Adam now both exist, so a search by number that went on by name regardless of case
  // could end at the wrong one.
  for (const uint32_t each : {1999U, 1026U}) {
    user = nullptr;
    EQUAL(TEBOUserGetByUID(each, &user), 0);
    EQUAL(user->uid, each);
    TEBOUserFree(user);
  }
  for (const uint32_t each : {1999U, 1998U}) {
    TEBOGROUP *group = nullptr;
    EQUAL(TEBOGroupGetByGID(each, &group), 0);
    EQUAL(group->gid, each);
    TEBOGroupFree(group);
  }

  // 4294967296 is not root, nor 4294967397 the gid of administrators.
  for (const char *line : {"ann:x:4294967296:100::/:", "ann:x:1026:4294967397::/:"})
    EQUAL(TEBOUserUnpackPasswd(line), nullptr);
  // Cut to 32 bits, 4294967397 would become 101 and 4294967296 would become 0, so numbers have to
  // be checked before they are narrowed.
  EQUAL(TEBOGroupUnpack("team:x:4294967397:ann"), nullptr);

  // With no name given, the buffer serves as input as well. The result is 0 for a local user, 1
  // for one of the directory and -1 when the name can't be settled.
  char name[64] = "adam";
  EQUAL(TEBOUserLoginNameConvert(nullptr, name, sizeof name), 0);
  EQUAL(TEBOUserLoginNameConvert("ann", name, sizeof name), -1);
  EQUAL(TLIBCErrGet(), kErrNoSuchUser);
  uint32_t gid = 0;
  EQUAL(TEBOUserGetUGID("ADAM", nullptr, &gid), 0);
  EQUAL(gid, 100);
  // These three files make the machine look bound to a directory. The suffix of the login name
  // comes from the base, in small letters: dc=Corp,dc=Test gives corp.test. Process 1 exists on
  // every running system, so the pid file seems valid.
  Put("/usr/tebo/etc/nslcd.conf", "base dc=Corp,dc=Test\n");
  Put("/etc/teboinfo.conf", "ldapbinded=\"yes\"\n");
  Put("/var/run/nslcd.pid", "1\n");
  EQUAL(TEBOUserLoginNameConvert("eve", name, sizeof name), 1);
  EQUAL(name, "eve@corp.test");
  // While nobody can tell whether she is a local user she is not taken for that one.
  Shell("rm /tmp/.db.user.name.9366; mkdir /tmp/.db.user.name.9366; rm /etc/passwd");
  EQUAL(TEBOUserLoginNameConvert("eve", name, sizeof name), -1);
}

TEST("looking a user up doesn't take longer with many others") {
  const auto lookUp = [](int people) {
    PutPeople(people);
    TEBOUSER *user = nullptr;
    EQUAL(TEBOUserGet("user00099", &user), 0);  // builds the caches
    // The best of 50 runs counts, measured in processor time of this thread, so that other work on
    // the machine hardly disturbs the comparison.
    int64_t best = INT64_MAX;
    for (int i = 0; i < 50; i++) {
      timespec start, end;
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &start);
      EQUAL(TEBOUserGet("user00099", &user), 0);
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &end);
      best = std::min<int64_t>(best, (end.tv_sec - start.tv_sec) * 1000000000LL + end.tv_nsec - start.tv_nsec);
    }
    EQUAL(user->szPasswd, "$6$hash99");
    TEBOUserFree(user);
    return best;
  };
  // A search through all lines would take far more than four times as long with 18000 users as
  // with 100, so the limit leaves room for noise and still catches it.
  const int64_t few = lookUp(100), many = lookUp(18000);
  if (many > 4 * few)  // a hundred times as many
    TestFailed(__FILE__, __LINE__,
               Format("%lld us, not %lld", static_cast<long long>(many / 1000), static_cast<long long>(few / 1000)));
}

TEST("a user's preferences have a folder that only he may enter") {
  PutPeople();
  char path[256];
  EQUAL(TEBOUserPreferenceDirGet("ADAM", path, sizeof path), 0);
  // The folder bears the stored spelling, Adam, although ADAM was asked for. Otherwise each
  // spelling would lead to a folder of its own.
  EQUAL(path, "/usr/tebo/etc/preference/Adam");
  EQUAL(Shell("stat -c '%a %u %g' /usr/tebo/etc/preference/Adam"), "700 1026 100\n");
}

TEST("lists hold the users asked for, also one without a shadow line, and pages count them all") {
  PutPeople();
  // The order disregards case, as Adam stands before admin. root, hidden and the users of the
  // domain and the directory are left out.
  EQUAL(Names(AUTH_LOCAL), "4 Adam admin guest late");
  EQUAL(Names(AUTH_LOCAL, "ad", 1, 1), "2 Adam admin");
  EQUAL(Names(AUTH_LOCAL, "AD", 1, 0), "0");
  EQUAL(Names(AUTH_LOCAL, "dm"), "1 admin");
  EQUAL(Names(AUTH_DOMAIN_USED), "0");
  EQUAL(Names(0x10), "-1");
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  // It is static so that the visitor can use it without capturing, as only a lambda without
  // captures turns into a plain function pointer.
  static std::string page;
  const auto visit = [](TEBOUSER *user, int index, void *) {
    page += std::to_string(index) + user->szName + ' ';
    return 0;
  };
  // Skips one of the four users and visits two. The index starts at 0 within the page, and the
  // result counts all four.
  EQUAL(TLIBUserInfoEnum(AUTH_LOCAL, nullptr, 1, 2, visit, nullptr), 4);
  EQUAL(page, "0admin 1guest ");
}

TEST("users of a domain come from its lists, and local ones are listed while those are missing") {
  PutPeople();
  // Without this line the domain's users can come from nowhere but the database made below.
  Shell("sed -i /LAB/d /etc/passwd");
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=ads\n\tworkgroup=LAB\n\trealm=LAB.TEST\n");
  Put("/etc.defaults/teboinfo.conf", "supporttrustdomain=\"yes\"\n");
  EQUAL(Names(AUTH_LOCAL | AUTH_DOMAIN), "4 Adam admin guest late");
  // Asked for the domain alone, the missing list is an error; asked together with local users, it
  // is passed over.
  EQUAL(Names(AUTH_DOMAIN), "-1");
  EQUAL(TLIBCErrGet(), kErrVanished);
  // The table bears the name of the workgroup. The backslash is built with chr(92), which spares
  // escaping it for C++, the shell and Python in turn.
  Shell(
      "/usr/bin/python3 -c \"import sqlite3; d = sqlite3.connect('/usr/tebo/etc/private/.db.domain_user'); "
      "d.execute('CREATE TABLE LAB (Id INTEGER PRIMARY KEY, Name VARCHAR(128) COLLATE NOCASE, distinguishedName)'); "
      "d.executemany('INSERT INTO LAB VALUES (null, ?, ?)', [('LAB' + chr(92) + n, 'x') for n in ('Zoe', 'a_b', "
      "'axb')]); "
      "d.commit()\"");
  EQUAL(Names(AUTH_DOMAIN), "3 LAB\\a_b LAB\\axb LAB\\Zoe");
  // In an SQL pattern the underscore stands for any character, so without escaping it "a_" would
  // find LAB\axb too.
  EQUAL(Names(AUTH_DOMAIN, "a_", 0), "1 LAB\\a_b");
  char name[64];
  EQUAL(TLIBUserRealNameGet("LAB\\zoe", name, sizeof name), 0);
  EQUAL(name, "LAB\\Zoe");
}
