/*
 * Changes groups through the SDK and checks that whatever goes by a group's name or number
 * follows: the account files, descriptions, preference folders, shares, applications and login
 * shells. Each test starts with PutTeams, which writes the same few users and groups, then
 * creates, renames or deletes some and reads the files back. Plug-in scripts log what they are
 * told, or alter a group in the middle of the operation. The last tests spoil the writes of a
 * change one by one and let eight processes create groups at once.
 */
#include <tebosdk/apppriv.h>
#include <tebosdk/group.h>

#include <functional>

#include "base/replace.h"
#include "tests/faults.h"
#include "tests/share/shares.h"

namespace {

void PutTeams() {
  Put("/etc/passwd",
      "root:x:0:0::/root:/bin/sh\nsmmsp:x:9:9::/:/bin/sh\nAnn:x:1026:100::/:/bin/sh\nbob:x:1027:100::/:/bin/sh\n");
  Put("/etc/shadow", "root:*:1::::::\nsmmsp:*:1::::::\nAnn:*:1::::::\nbob:*:1::::::\n");
  Put("/etc/tebouser.conf", "");
  // The first line holds the last gid given out, 65540, so the next group gets 65541. Sales is
  // also the beginning of Salesforce, which a comparison of the first letters alone would hit too.
  Put("/etc/group",
      "#$_@GID__INDEX@_$65540$\nroot:x:0:\nsmmsp:x:9:smmsp\nusers:x:100:\nadministrators:x:101:Ann\nSales:x:65539:Ann\n"
      "Salesforce:x:65540:bob\n");
  Put("/etc/gshadow", "root:*::\nsmmsp:*::smmsp\nSales:$6$x:Ann:Ann\nCrew:$6$old::bob\n");
  Put("/etc/group_desc", "Sales:all: of them\n");
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  Put("/usr/tebo/etc/private/smbpasswd",
      Format("Ann:1026:%032d:%032d:[U          ]:LCT-00000001:\nbob:1027:%032d:%032d:[U          ]:LCT-00000001:\n", 1,
             1, 2, 2));
  Shell("chmod 0640 /etc/gshadow; chgrp 42 /etc/gshadow");
}

int SetGroup(const char *old, const char *name, std::vector<const char *> members, uint32_t *gid = nullptr) {
  members.push_back(nullptr);
  TEBOGROUP *group = nullptr;
  // Without a gid, UINT32_MAX leaves the choice to the SDK; the number it chose is in the group
  // after the call and goes back through the pointer.
  EQUAL(TEBOGroupAlloc(&group, name, gid ? *gid : UINT32_MAX, members.data()), 0);
  const int result = TEBOGroupSet(old, group);
  if (gid) *gid = group->gid;
  TEBOGroupFree(group);
  return result;
}

// A plug-in that writes down what it hears, and asks the system for the group meanwhile.
void PutPlugin(const char *event) {
  // A plug-in is also asked for its version and then has to answer and stop. The variables are
  // sorted, without the shell's own, so that the log can be compared as one fixed text.
  Put(Format("/usr/libexec/%s/note", event),
      "#!/bin/sh\n[ \"$1\" = --sdk-mod-ver ] && echo 1.0 && exit\n(echo \"$1\"; env | grep -v -e ^PWD -e ^PATH -e ^_ "
      "-e ^SHLVL | sort) | "
      "tr '\\n' ' ' >> /tmp/heard\n");
}

// What it has heard; the last stage runs on after the change.
std::string Heard() {
  // Waits up to 5 seconds, 100 times 0.05, for the result of the post stage. The log is removed
  // afterwards, so that the next change starts an empty one.
  return Shell(
      "for i in $(seq 100); do grep -q 'post.* RESULT=' /tmp/heard && break; sleep .05; done; cat /tmp/heard; rm "
      "/tmp/heard");
}

std::string Description(const char *name) {
  char *text = nullptr;
  size_t size = 0;
  const ssize_t length = TEBOGroupDescGet(name, &text, &size);
  CHECK(length >= 0);
  const std::string copy(text, static_cast<size_t>(length));
  free(text);
  return copy;
}

// The groups of these tests that a file has, but for some.
std::string NamesIn(const char *path, std::string_view without = "") {
  std::string names;
  // The added newline lets the first line of the file match as well, and the colon in the pattern
  // keeps Salesforce from counting as Sales. In `without` each name ends with a space for the same
  // reason.
  const std::string text = '\n' + Text(path);
  for (const char *name : {"Sales", "Salesforce", "Staff", "new"})
    if (text.find(Format("\n%s:", name)) != std::string::npos &&
        without.find(std::string(name) + ' ') == std::string::npos)
      names += std::string(name) + ' ';
  return names;
}

}  // namespace

TEST("a new group gets the next free gid, and a renamed one stays what it was but for its name") {
  PutTeams();
  PutPlugin("group_set");
  uint32_t gid = UINT32_MAX;
  // ann and ANN are one user and go in once, spelled as in passwd; nobody-here doesn't exist and
  // is dropped.
  EQUAL(SetGroup(nullptr, "Crew", {"ann", "ANN", "nobody-here", "bob"}, &gid), 0);
  EQUAL(gid, 65541);
  EQUAL(Shell("getent group Crew; id -Gn bob; head -1 /etc/group"),
        "Crew:x:65541:Ann,bob\nusers Salesforce Crew\n#$_@GID__INDEX@_$65541$\n");
  EQUAL(Heard(),
        "--pre GROUP_NAME=Crew ORIGIN_GROUP_NAME= RESULT=0 --post GROUP_NAME=Crew ORIGIN_GROUP_NAME= RESULT=0 ");
  EQUAL(Shell("grep -c ^Crew: /etc/gshadow || true"), "0\n");  // an older one had a password
  Shell("mkdir -p /usr/tebo/etc/preference/@Sales/theirs");
  EQUAL(SetGroup("SALES", "Staff", {"bob"}), 0);
  EQUAL(Shell("cd /usr/tebo/etc/preference; echo *; ls @Staff"), "@Staff\ntheirs\n");
  // The rename keeps the gid, the password and the group's own administrator Ann, and replaces the
  // members by bob. The file must still have the mode and owner group that PutTeams gave it.
  EQUAL(Shell("getent group Staff; grep Staff /etc/gshadow; stat -c '%a %g' /etc/gshadow"),
        "Staff:x:65539:bob\nStaff:$6$x:Ann:bob\n640 42\n");
  EQUAL(Description("staff"), "all: of them");
  // Names are compared without regard to case, so staff collides with Staff. A colon would split
  // the line in /etc/group, and a newline would start another one.
  const struct {
    const char *old, *name, *member;
    int code;
  } refused[] = {{nullptr, "staff", "bob", kErrGroupExists},    {"Crew", "staff", "bob", kErrGroupExists},
                 {"gone", "x", "bob", kErrNoSuchGroup},         {nullptr, "a:b", "bob", kErrBadGroupName},
                 {nullptr, "x", "bob\nroot", kErrBadParameter}, {"users", "users", "bob", kErrReservedGroup}};
  const std::string before = Text("/etc/group");
  for (const auto &each : refused) {
    EQUAL(SetGroup(each.old, each.name, {each.member}), -1);
    EQUAL(TLIBCErrGet(), each.code);
  }
  gid = 65539;  // that of Staff
  for (const char *old : {static_cast<const char *>(nullptr), "Crew"}) {
    EQUAL(SetGroup(old, "other", {"bob"}, &gid), -1);
    EQUAL(TLIBCErrGet(), kErrExists);
  }
  EQUAL(Text("/etc/group"), before);
  // What the checker finds was there before: the index line, and groups that the other file lacks.
  EQUAL(Shell("grpck -r 2>&1 | grep -v -e '#\\$' -e 'no matching group file entry in /etc/gshadow' -e 'add group' -e "
              "'no changes' -e '^invalid group file entry' || true"),
        "");
}

TEST("a description can hold a colon, but no line of its own") {
  PutTeams();
  EQUAL(TEBOGroupDescSet("salesforce", "x: y"), 0);
  EQUAL(Text("/etc/group_desc"), "Sales:all: of them\nSalesforce:x: y\n");
  EQUAL(Description("SALESFORCE"), "x: y");
  EQUAL(TEBOGroupDescSet("Salesforce", "x\nroot:y"), -1);
  // An empty text removes the line, and reading the description then gives an empty text and no
  // error.
  EQUAL(TEBOGroupDescSet("Sales", ""), 0);
  EQUAL(Description("Sales"), "");
  EQUAL(TEBOGroupDescSet("gone", "x"), -1);
  EQUAL(TLIBCErrGet(), kErrNoSuchGroup);
  EQUAL(Text("/etc/group_desc"), "Salesforce:x: y\n");
}

TEST("members of the mail system's group come and go") {
  PutTeams();
  const auto members = [] { return Shell("getent group smmsp | cut -d: -f3-"); };
  // The last argument chooses the change: 1 adds the second user, 2 puts him in the place of the
  // first, 3 removes the first. With 3 and no user it fails.
  EQUAL(TEBOSmmspGroupSet(nullptr, "bob", 1), 0);
  EQUAL(members(), "9:smmsp,bob\n");
  EQUAL(TEBOSmmspGroupSet("BOB", "Ann", 2), 0);
  EQUAL(members(), "9:smmsp,Ann\n");
  EQUAL(TEBOSmmspGroupSet("ann", nullptr, 3), 0);
  EQUAL(members(), "9:smmsp\n");
  EQUAL(TEBOSmmspGroupSet(nullptr, nullptr, 3), -1);
}

TEST("each group of a batch is deleted or refused by itself, and takes all that it had along") {
  PutTeams();
  PutPlugin("group_delete");
  Shell("mkdir -p /usr/tebo/etc/preference/@Sales /tmp/PXMTaskMgr/@Sales/x /usr/tebo/etc/preference/@users");
  // The batch has reserved groups, one group twice in different spelling and one that doesn't
  // exist. Alone, users makes the call fail before a plug-in runs; among the five, the deletion of
  // sales makes the result 0, and the single names have their own result codes.
  const char *names[] = {"users", "sales", "SALES", "gone", "root"};
  EQUAL(TLIBAppPrivGroupAddOne("Sales", "TEBO.FTP") + TLIBAppPrivGroupAddOne("Salesforce", "TEBO.FTP"), 0);
  EQUAL(TEBOGroupDelete(names, 0), 0);
  EQUAL(TEBOGroupDelete(names, 1), -1);
  EQUAL(TLIBCErrGet(), kErrReservedGroup);
  CHECK(access("/tmp/heard", F_OK) != 0);
  EQUAL(TEBOGroupDelete(names, 5), 0);
  EQUAL(Shell("getent group Sales || echo none; grep -c -e ^Sales: /etc/gshadow /etc/group_desc || true"),
        "none\n/etc/gshadow:0\n/etc/group_desc:0\n");
  EQUAL(Shell("ls /usr/tebo/etc/preference /tmp/PXMTaskMgr"),
        "/tmp/PXMTaskMgr:\n\n/usr/tebo/etc/preference:\n@users\n");
  EQUAL(Shell("/usr/bin/python3 -c \"import sqlite3; print(sqlite3.connect('/etc/teboappprivilege.db').execute("
              "'SELECT Type, ID FROM AppPrivRule').fetchall())\""),
        "[(1, 65540)]\n");
  const std::string heard = Heard();
  const char *const codes =
      " GROUP_OP_RESULT_1=0xB700 GROUP_OP_RESULT_2=0x0000 GROUP_OP_RESULT_3=0xEE00 GROUP_OP_RESULT_4=0x1800 ";
  for (const char *fact :
       {"--pre GID_1=4294967295 ", " GID_2=65539 ", " GROUP_NAME_2=sales ", " GROUP_REAL_NAME_2=Sales ", codes})
    if (heard.find(fact) == std::string::npos) EQUAL(heard, fact);
}

// Here a plug-in makes the other one.
TEST("a change or a deletion of a group doesn't hit another one that has got its name meanwhile") {
  PutTeams();
  // The script changes gid 65539 to 65550 in the stage before the change, as if Sales had been
  // deleted and made again meanwhile, so the operation has to stop. The last deletion below
  // succeeds because sed finds no 65539 any more.
  for (const char *event : {"group_set", "group_delete"})
    Put(Format("/usr/libexec/%s/slow", event),
        "#!/bin/sh\n[ $1 != --sdk-mod-ver ] || exec echo 1.0\n"
        "[ $1 != --pre ] || sed -i s/^Sales:x:65539:/Sales:x:65550:/ /etc/group\n");
  const std::string before = Text("/etc/group");
  EQUAL(SetGroup("Sales", "Staff", {"bob"}), -1);
  EQUAL(TLIBCErrGet(), kErrNoSuchGroup);
  Put("/etc/group", before);
  const char *names[] = {"sales"};
  EQUAL(TEBOGroupDelete(names, 1), -1);
  EQUAL(Shell("getent group Sales Staff || true"), "Sales:x:65550:Ann\n");
  EQUAL(TEBOGroupDelete(names, 1), 0);
}

TEST("what a group may do with shares follows its name and goes with it, also where others have it in theirs") {
  PutTeams();
  // Only the @ in front marks a group: bob@sales and the plain sales in the read-only list must
  // stay as they are, while @SALES is the group in other spelling.
  TEBOSHARE share = {.szName = "data",
                     .szPath = "/volume1/data",
                     .szDeny = "bob@sales,@SALES",
                     .szReadWrite = "@Sales,Ann",
                     .szReadOnly = "@Salesforce,sales"};
  EQUAL(StoreShare(share), 0);
  const auto lists = [] {
    const TestShare now = ReadShare("data");
    return std::string(now->szDeny) + ' ' + now->szReadWrite + ' ' + now->szReadOnly;
  };
  EQUAL(SetGroup("Sales", "Staff", {"Ann"}), 0);
  EQUAL(lists(), "bob@sales,@Staff @Staff,Ann @Salesforce,sales");
  EQUAL(Shell("grep -c -e 'write list=.*,@Staff,' -e 'invalid users=.*,@Staff,' /usr/tebo/etc/smb.conf"), "2\n");
  const char *names[] = {"staff"};
  EQUAL(TEBOGroupDelete(names, 1), 0);
  EQUAL(lists(), "bob@sales Ann @Salesforce,sales");

  // A folder in the place of the database can't be opened, so the rights in it can't be changed.
  // Salesforce must then stay, which the refusal of salesForce shows.
  Shell("cd /usr/tebo/etc; rm teboshare.db; mkdir teboshare.db");
  names[0] = "Salesforce";
  EQUAL(TEBOGroupDelete(names, 1), -1);  // a later group of the name would have its rights
  EQUAL(SetGroup(nullptr, "salesForce", {"bob"}), -1);
  EQUAL(TLIBCErrGet(), kErrGroupExists);
}

TEST("groups that change names with each other in one step keep what they may do with shares") {
  PutTeams();
  EQUAL(StoreShare({.szName = "data",
                    .szPath = "/volume1/data",
                    .szDeny = "",
                    .szReadWrite = "@Sales",
                    .szReadOnly = "@Salesforce"}),
        0);
  GROUP_DB *db = TEBOGroupDbOpen();
  const char *const bob[] = {"bob", nullptr};
  // Two names can't be swapped directly, so Sales is called other for a moment, and each step
  // works on the names that the one before it left. In the end 65539 is Salesforce and 65540 is
  // Sales, so the read-write right of @Sales has to become one of @Salesforce.
  const struct {
    const char *old, *name;
    uint32_t gid;
  } changes[] = {{"SALES", "other", 65539}, {"SALESFORCE", "Sales", 65540}, {"OTHER", "Salesforce", 65539}};
  for (const auto &[old, name, gid] : changes) {
    TEBOGROUP *group = nullptr;
    EQUAL(TEBOGroupAlloc(&group, name, gid, bob), 0);
    EQUAL(TEBOGroupDbSet(db, old, group), 0);
    TEBOGroupFree(group);
  }
  EQUAL(TEBOGroupDbDump(db), 0);
  TEBOGroupDbClose(db);
  EQUAL(SetGroup(nullptr, "new", {"bob"}), 0);  // who comes next does what follows
  const TestShare now = ReadShare("data");
  EQUAL(std::string(now->szReadWrite) + ' ' + now->szReadOnly, "@Salesforce @Sales");
}

TEST("a group's applications go with it to another number, and the next one of the old number has none") {
  PutTeams();
  EQUAL(TLIBAppPrivGroupAddOne("Sales", "TEBO.FTP"), 0);
  uint32_t gid = 65600, old = 65539;
  EQUAL(SetGroup("Sales", "Sales", {"Ann"}, &gid) + SetGroup(nullptr, "new", {"bob"}, &old), 0);
  // Gid 65539 has passed from Sales to new. With 1 for Ann, whose group is now 65600, and 0 for
  // bob the difference is 1; if both had the application it would be 0.
  EQUAL(TLIBUserPrivilegeHas("Ann", "TEBO.FTP") - TLIBUserPrivilegeHas("bob", "TEBO.FTP"), 1);
}

TEST("nobody gets the number of a deleted group while applications still go by it") {
  PutTeams();
  // A folder with something in it can be neither opened as the database nor simply replaced by a
  // new file, so what is stored for gid 65539 can't be removed.
  Shell("rm -rf /etc/teboappprivilege.db; mkdir -p /etc/teboappprivilege.db/unreadable");
  Shell("sed -i 's/^#.*/#$_@GID__INDEX@_$65538$/' /etc/group");  // it would be the next one
  const char *names[] = {"Sales"};
  EQUAL(TEBOGroupDelete(names, 1), -1);
  uint32_t gid = 65539, next = UINT32_MAX;
  EQUAL(SetGroup(nullptr, "new", {"bob"}, &gid), -1);
  EQUAL(TLIBCErrGet(), kErrGroupExists);
  EQUAL(SetGroup("Salesforce", "Salesforce", {"bob"}, &gid), -1);
  EQUAL(TLIBCErrGet(), kErrGroupExists);
  // Counting goes on from 65538: 65539 is held back and 65540 is Salesforce's, so 65541 is next.
  EQUAL(SetGroup(nullptr, "new", {"bob"}, &next), 0);
  EQUAL(next, 65541);
}

TEST("who becomes an administrator can log in with a shell, and who is none no longer can't") {
  PutTeams();
  EQUAL(SetGroup("administrators", "administrators", {"bob"}), 0);
  EQUAL(Shell("getent passwd Ann bob | cut -d: -f1,7"), "Ann:/sbin/nologin\nbob:/bin/sh\n");
}

TEST("whatever interrupts a change of groups, all files have all of it or nothing") {
  PutTeams();
  const char *const paths[] = {"/etc/group", "/etc/group_desc", "/etc/gshadow"};
  std::string before[3];
  for (int i = 0; i < 3; i++) before[i] = Text(paths[i]);
  const auto create = [] { return SetGroup(nullptr, "new", {"bob"}); };
  const auto rename = [] { return SetGroup("Sales", "Staff", {"bob"}); };
  const auto remove = [] {
    const char *names[] = {"Sales", "Salesforce"};
    return TEBOGroupDelete(names, 2);
  };
  for (const std::function<int()> &change :
       {std::function<int()>(create), std::function<int()>(rename), std::function<int()>(remove)})
    for (const Fault fault : {kKilled, kRefused}) {
      // Lookups go through a database that must match the files, so it is built anew here and
      // again after the files have been put back; otherwise a round could see the groups of the
      // one before.
      EQUAL(TEBOGroupDbRebuild(), 0);
      SpoilEachWrite(
          fault, [&] { return change() == 0; },
          [&](bool ended, bool done) {
            // The next caller sees what the files say, and those agree.
            std::string known;
            for (const char *name : {"Sales", "Salesforce", "Staff", "new"}) {
              TEBOGROUP *group = nullptr;
              if (TEBOGroupGet(name, &group) == 0) known += std::string(name) + ' ';
              TEBOGroupFree(group);
            }
            EQUAL(NamesIn("/etc/group"), known);
            // Salesforce and new have no description and no gshadow line and are left out. What
            // remains is Sales, Staff or nothing, and the three files must agree on it.
            const std::string teams = NamesIn("/etc/group", "Salesforce new ");
            EQUAL(NamesIn("/etc/group_desc"), teams);
            EQUAL(NamesIn("/etc/gshadow"), teams);
            const bool changed = Text("/etc/group") != before[0];
            // A change that reported success must be in the file. The opposite isn't demanded: one
            // that was killed or failed may have gone through, but then in all the files.
            if (ended && done) CHECK(changed);
            for (int i = 0; i < 3; i++) {
              if (!changed) EQUAL(Text(paths[i]), before[i]);
              EQUAL(ReplaceFile(paths[i], before[i]), 0);
            }
            EQUAL(TEBOGroupDbRebuild(), 0);
          });
    }
}

TEST("groups that several processes create at once are all there, each with a gid of its own") {
  PutTeams();
  for (int process = 0; process < 8; process++) {
    // The parent goes straight on to the next fork, while a child makes its five groups and leaves
    // by _exit without running the rest of the test. Its count, at most 5, fits in an exit status,
    // and 8 times 5 gives the 40 below.
    if (fork() != 0) continue;
    int made = 0;
    for (int i = 0; i < 5; i++) made += SetGroup(nullptr, Format("group%d-%d", process, i).c_str(), {"bob"}) == 0;
    _exit(made);
  }
  int made = 0;
  for (int status; wait(&status) > 0;) made += WEXITSTATUS(status);
  EQUAL(made, 40);
  EQUAL(Shell("grep -c ^group /etc/group; grep ^group /etc/group | cut -d: -f3 | sort -u | wc -l"), "40\n40\n");
}
