/*
 * These tests change and read groups through the database calls and compare the results with the
 * text of the files. PutGroups lays down the user, shadow, group and description files, and Set
 * makes one whole change, from opening the database to closing it. A refused change ends in an
 * error code, which the tests read right after it.
 */
#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "tests/test.h"

namespace {

void PutGroups() {
  Put("/etc/passwd", "root:x:0:0::/root:/bin/sh\nAnn:x:1026:100::/:/bin/sh\nbob:x:1027:100::/:/bin/sh\n");
  Put("/etc/shadow", "root:*:1::::::\nAnn:*:1::::::\nbob:*:1::::::\n");
  Put("/etc/tebouser.conf", "");
  // Of the seven members of staff two are left when it is read: ann and ANN are one user, bob is
  // another, and the rest have no line in passwd. The line "bad" has no fields and must outlive a
  // rewrite.
  Put("/etc/group",
      "root:x:0:\nusers:x:100:\nadministrators:x:101:Ann\nstaff:x:65540:ann,ANN,nobody,@admins,DOM\\x,eve,bob\nbad\n");
  Put("/etc/group_desc", "staff:All: of us\n");
}

int Set(const char *oldUpper, const char *name, uint32_t gid, std::vector<const char *> members) {
  members.push_back(nullptr);
  GROUP_DB *db = TEBOGroupDbOpen();
  CHECK(db);
  TEBOGROUP *group = nullptr;
  EQUAL(TEBOGroupAlloc(&group, name, gid, members.data()), 0);
  int result = TEBOGroupDbSet(db, oldUpper, group);
  // The dump runs only after a change that was accepted, so a refused one returns its -1 without a
  // dump.
  if (result == 0) result = TEBOGroupDbDump(db);
  TEBOGroupFree(group);
  TEBOGroupDbClose(db);
  return result;
}

}  // namespace

TEST("the members of a group are local users, each once and as the user is spelled") {
  PutGroups();
  GROUP_DB *db = TEBOGroupDbOpen();
  TEBOGROUP *group = nullptr;
  EQUAL(TEBOGroupDbGet(db, "STAFF", &group), 0);
  EQUAL(group->gid, 65540);
  EQUAL(group->rgszMember[0], "Ann");
  EQUAL(group->rgszMember[1], "bob");
  EQUAL(group->rgszMember[2], nullptr);
  std::string names;
  while (TEBOGroupDbGetByCursor(db, &group, AUTH_ALL, 0) == 0) names += std::string(group->szName) + ' ';
  EQUAL(TLIBCErrGet(), kErrNoMoreRecords);
  EQUAL(names, "administrators staff users ");
  TEBOGroupFree(group);
  TEBOGroupDbClose(db);
}

TEST("a renamed group keeps its description, and other lines of the files stay") {
  PutGroups();
  EQUAL(Set(nullptr, "Team Öl", 65541, {"Ann", "bob"}), 0);
  EQUAL(Set("STAFF", "crew", 65540, {"bob"}), 0);
  // The renamed group keeps its place in the file, while the new one goes to the end, behind the
  // line that can't be read.
  EQUAL(Text("/etc/group"),
        "#$_@GID__INDEX@_$65540$\nroot:x:0:\nusers:x:100:\nadministrators:x:101:Ann\ncrew:x:65540:bob\nbad\n"
        "Team Öl:x:65541:Ann,bob\n");
  EQUAL(Text("/etc/group_desc"), "crew:All: of us\n");
  // Names clash whatever their case, also beyond ASCII: "team öl" is refused because of "Team Öl".
  const struct {
    const char *old, *name;
    uint32_t gid;
    int code;
  } refused[] = {{"USERS", "people", 100, kErrReservedGroup},
                 {"USERS", "users", 100, kErrReservedGroup},
                 {"ADMINISTRATORS", "administrators", 5, kErrReservedGroup},
                 {nullptr, "CREW", 65545, kErrGroupExists},
                 {"CREW", "team öl", 65540, kErrGroupExists},
                 {nullptr, "a:b", 65545, kErrBadGroupName}};
  for (const auto &each : refused) {
    EQUAL(Set(each.old, each.name, each.gid, {}), -1);
    EQUAL(TLIBCErrGet(), each.code);
  }
}
