/*
 * These tests look groups up by name, number and identifier, list them, and ask for members and
 * for the groups of a user. PutPeople writes local and domain accounts into the same files, and
 * single tests remove the LAB lines, add a domain's list or put a script in place of wbinfo.
 * Joined, Names and Members turn the library's lists into one string, so that a single comparison
 * checks content, order and count.
 */
#include <tebosdk/group.h>

#include "tests/test.h"

namespace {

// Local groups, and what a domain and a directory would give through the name service.
void PutPeople() {
  Put("/etc/passwd",
      "root:x:0:0::/root:/bin/sh\nAnn:x:1026:100::/:/bin/sh\nbob:x:1027:100::/:/bin/sh\nLAB\\zoe:x:30001:30000::/:/bin/"
      "sh\n");
  Put("/etc/shadow", "root:*:1::::::\nAnn:*:1::::::\nbob:*:1::::::\n");
  Put("/etc/tebouser.conf", "");
  // Two lines are odd on purpose: "long" has a field too many, and the number of sysadm ends in a
  // letter but is still read as 65541.
  Put("/etc/group",
      "root:x:0:\nusers:x:100:\nadministrators:x:101:Ann\nlong:x:7:b:c\nStaff:x:65540:Ann,bob\nsysadm:x:65541x:bob\n"
      "LAB\\team:x:30000:LAB\\zoe\n");
  Put("/etc/group_desc", "");
}

// Takes over the list and frees it, so a caller must not use it afterwards.
std::string Joined(PTLIBSZLIST list) {
  CHECK(list);
  std::string all;
  for (int i = 0; i < list->count; i++) all += std::string(i ? " " : "") + list->items[i];
  TLIBCSzListFree(list);
  return all;
}

// Without a text all groups of the types are listed; with one, prefix chooses between names that
// begin with it and names that contain it. The count comes first in the result, so a failure shows
// as "-1 " and an empty list as "0 ".
std::string Names(uint32_t types, const char *text = nullptr, int prefix = 0) {
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  const int count = !text    ? TLIBGroupEnum(&names, types, nullptr)
                    : prefix ? TLIBGroupEnumByPrefix(&names, types, nullptr, text, 1)
                             : TLIBGroupEnumBySubstr(&names, types, nullptr, text, 1);
  return std::to_string(count) + ' ' + Joined(names);
}

std::string Members(const char *group) {
  PTLIBSZLIST members = TLIBCSzListAlloc(0);
  EQUAL(TEBOGroupListMember(group, &members), 0);
  return Joined(members);
}

}  // namespace

TEST("a group is found by any spelling of the name, by number and by its identifier") {
  PutPeople();
  const struct {
    const char *name, *stored;
    uint32_t gid;
    const char *member;
  } cases[] = {{"STAFF", "Staff", 65540, "Ann"},
               {"sysadm", "sysadm", 65541, "bob"},
               {"LAB\\team", "LAB\\team", 30000, "LAB\\zoe"}};
  // One record serves all the lookups of the loop and is freed once behind it; the pointer is then
  // cleared before the failing lookups get it.
  TEBOGROUP *group = nullptr;
  for (const auto &each : cases) {
    EQUAL(TEBOGroupGet(each.name, &group), 0);
    EQUAL(group->szName, each.stored);
    EQUAL(group->rgszMember[0], each.member);
    EQUAL(TEBOGroupGetByGID(each.gid, &group), 0);
    EQUAL(group->szName, each.stored);
    uint32_t gid = 0;
    EQUAL(TEBOGroupGetGID(each.name, &gid), 0);
    EQUAL(gid, each.gid);
  }
  TEBOGroupFree(group);
  group = nullptr;
  for (const char *name : {"nobody-here", "LAB\\nobody", "none@corp.test"}) {
    EQUAL(TEBOGroupGet(name, &group), -1);
    EQUAL(TLIBCErrGet(), kErrNoSuchGroup);
  }

  char text[64];
  uint32_t gid = 0;
  EQUAL(TLIBGroupRealNameGet("staff", text, sizeof text), 0);
  EQUAL(text, "Staff");
  // The identifier of a local group ends in its number, and the way back reads it from there.
  // Number 101 belongs to administrators and is refused as reserved.
  EQUAL(TEBOGroupSidGetByGid(65540, text, sizeof text), 0);
  EQUAL(text, "S-1-5-21-0-0-0-65540");
  EQUAL(TEBOGroupGidGetBySid(text, &gid), 0);
  EQUAL(gid, 65540);
  EQUAL(TEBOGroupGidGetBySid("S-1-5-21-0-0-0-101", &gid), -1);
  EQUAL(TLIBCErrGet(), kErrReservedGroup);
  // This script answers in place of wbinfo and knows one pair, 30000 and S-1-5-21-7-513. For
  // anything else it exits with 1, which is why group 5 further down has no identifier.
  Put("/usr/bin/wbinfo",
      "#!/bin/sh\ncase \"$*\" in '-G 30000') echo S-1-5-21-7-513 ;; '-Y S-1-5-21-7-513') echo 30000 ;; *) exit 1 ;; "
      "esac\n");
  EQUAL(TEBOGroupSidGetByGid(30000, text, sizeof text), 0);
  EQUAL(text, "S-1-5-21-7-513");
  EQUAL(TEBOGroupGidGetBySid(text, &gid), 0);
  EQUAL(gid, 30000);
  EQUAL(TEBOGroupSidGetByGid(5, text, sizeof text), -1);
  EQUAL(TLIBCErrGet(), kErrNoSid);

  char path[256];
  EQUAL(TEBOGroupPreferenceDirGet("Staff", path, sizeof path), 0);
  // The folder belongs to root and to the group's number, and others have no access.
  EQUAL(Shell("stat -c '%a %u %g' /usr/tebo/etc/preference/@Staff"), "770 0 65540\n");
}

TEST("groups are listed by text and page, without those of the system") {
  PutPeople();
  // With the domain's lines gone, what is listed can only come from local groups.
  Shell("sed -i /LAB/d /etc/group");
  // The file has six groups left; root and long, with the numbers 0 and 7, are not listed. The
  // order ignores case, so Staff stands between administrators and sysadm.
  EQUAL(Names(AUTH_LOCAL), "4 administrators Staff sysadm users");
  EQUAL(Names(AUTH_LOCAL, "adm", 1), "1 administrators");
  EQUAL(Names(AUTH_LOCAL, "adm"), "2 administrators sysadm");
  EQUAL(Names(AUTH_DOMAIN), "0 ");
  EQUAL(TEBOGroupTotalNum(AUTH_ALL), 4);
  // Static, because a lambda that is passed as a plain function pointer can't capture a local
  // variable.
  static std::string page;
  const auto visit = [](TEBOGROUP *group, int index, void *) {
    page += std::to_string(index) + group->szName + ' ';
    return 0;
  };
  UG_ENUM_OPTION option = {.authType = AUTH_LOCAL, .offset = 1, .limit = 2};
  // The result is the number of all groups, not of those visited. Offset 1 and limit 2 pick Staff
  // and sysadm out of the four, and the index starts at 0 on each page.
  EQUAL(TEBOGroupCoreEnum(&option, visit, nullptr), 4);
  EQUAL(page, "0Staff 1sysadm ");
}

TEST("members and the groups of a user are what the system says") {
  PutPeople();
  // The line of users names no members: Ann and bob belong to it through the group number 100 in
  // passwd.
  EQUAL(Members("USERS"), "Ann bob");
  EQUAL(Members("staff"), "Ann bob");
  EQUAL(Members("LAB\\team"), "LAB\\zoe");
  std::string groups = "root:x:0:\nusers:x:100:\n";
  // With these 70 groups and her primary one Ann is in 71, so a result cut off at 64 would differ
  // from what id prints.
  for (int i = 0; i < 70; i++) groups += Format("g%d:x:%d:Ann\n", i, 65540 + i);
  Put("/etc/group", groups);
  for (const char *name : {"Ann", "ANN"}) {  // any spelling has the same rights
    EQUAL(Joined(TLIBGroupInfoListGet(name, 0)) + '\n', Shell("id -G Ann"));
    EQUAL(Joined(TLIBGroupInfoListGet(name, 1)) + '\n', Shell("id -Gn Ann"));
  }
  const PTLIBSZHASH gids = TLIBGroupInfoHashGet("Ann", 1, 1);
  // G69 finds g69, whose number is 65540 + 69 = 65609.
  EQUAL(TLIBCSzHashGetValue(gids, "G69"), "65609");
  TLIBCSzHashFree(gids);
  EQUAL(TLIBGroupInfoListGet("nobody-here", 0), nullptr);
  EQUAL(TLIBCErrGet(), kErrNoSuchUser);
}

TEST("groups of a domain come from its list of groups, and local ones are listed while that is missing") {
  PutPeople();
  Shell("sed -i /LAB/d /etc/group");
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=ads\n\tworkgroup=LAB\n\trealm=LAB.TEST\n");
  Put("/etc.defaults/teboinfo.conf", "supporttrustdomain=\"yes\"\n");
  // The domain's list doesn't exist yet. Asked for both kinds, the call still gives the local
  // groups; asked for the domain alone, it fails.
  EQUAL(Names(AUTH_LOCAL | AUTH_DOMAIN), "4 administrators Staff sysadm users");
  EQUAL(Names(AUTH_DOMAIN), "-1 ");
  // Sqlite creates a database file but not the folder for it, so a file is put there first.
  Put("/usr/tebo/etc/private/x", "");
  // The backslash of the name is made with chr(92), as a literal one would have to pass through
  // the quoting of C++, the shell and Python.
  Shell(
      "/usr/bin/python3 -c \"import sqlite3; d = sqlite3.connect('/usr/tebo/etc/private/.db.domain_group'); "
      "d.execute('CREATE TABLE LAB (Id INTEGER PRIMARY KEY, Name VARCHAR(128) COLLATE NOCASE, distinguishedName)'); "
      "d.execute('INSERT INTO LAB VALUES (null, ?, ?)', ('LAB' + chr(92) + 'Big Team', 'x')); d.commit()\"");
  EQUAL(Names(AUTH_DOMAIN), "1 LAB\\Big Team");
  char name[64];
  EQUAL(TLIBGroupRealNameGet("lab\\big team", name, sizeof name), 0);
  EQUAL(name, "LAB\\Big Team");
}
