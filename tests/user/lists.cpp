/*
 * Follows what happens to lists of account names when accounts are renamed or deleted: members of
 * groups, rights of shares, and the map that keeps rights while a disk is away. The tests lay down
 * the files first, then change names either through a table of old and new names or through Set
 * and Delete, and compare the stored text or the shares read back. In the table an empty new name
 * stands for a deletion. Several tests also make a new account or group under a freed name, which
 * must not get the old rights.
 */
#include <tebosdk/group.h>

#include "tests/user/accounts.h"

namespace {

// The setter takes the address of the pointer, so the table returned is the one left after the
// last insertion. It belongs to the caller, who frees it with TLIBCSzHashFree.
PTLIBSZHASH Replacements(std::initializer_list<std::pair<const char *, const char *>> pairs) {
  PTLIBSZHASH hash = TLIBCSzHashAlloc(0);
  for (const auto &[name, now] : pairs) TLIBCSzHashSetValue(&hash, name, now);
  return hash;
}

}  // namespace

// An entry counts only when it matches from end to end, the @ of a group included: BOB leaves
// "@bob,bobby,bob@sales" alone with a count of 0, while "bob,BOB" loses both entries and gives 2.
// In "alice, bob" the blank after the comma goes with the name.
TEST("accounts in a list are replaced whole, in any case, and removed by an empty name") {
  const struct {
    const char *list, *name, *now, *changed;
    int count;
  } cases[] = {{"alice,@staff,Bob", "BOB", "robert", "alice,@staff,robert", 1},
               {"alice,@staff,Bob", "ALICE", "", "@staff,Bob", 1},
               {"@bob,bobby,bob@sales", "BOB", "x", "@bob,bobby,bob@sales", 0},
               {"bob,@Sales", "@SALES", "@Staff", "bob,@Staff", 1},
               {"bob,BOB", "BOB", "", "", 2},
               {"alice, bob", "BOB", "", "alice", 1},
               {"", "BOB", "", "", 0}};
  // The buffer and its size are carried from one case to the next and freed once after the loop,
  // so a result may not be kept across calls.
  char *text = nullptr;
  int size = 0;
  for (const auto &each : cases) {
    PTLIBSZHASH hash = Replacements({{each.name, each.now}});
    EQUAL(TLIBUGListReplace(each.list, hash, &text, &size), each.count);
    EQUAL(text, each.changed);
    TLIBCSzHashFree(hash);
  }
  free(text);
}

TEST("a renamed user stays in his groups, a deleted one leaves them, and every other byte stays") {
  PutMachine({"anna"});  // ann until now
  // The file also holds a group called bob, a comment and a line without colons. Only member lists
  // may change, so the group bob survives the deletion of the user bob.
  Put("/etc/group",
      "users:x:100:bob\n# kept\nstaff:x:65537:ann,Bob,LAB\\eve\nsecret:x:65538:eve\nbroken\nbob:x:65539:\n");
  Put("/etc/gshadow", "staff:!:bob:ann,bob\n");
  PTLIBSZHASH hash = Replacements({{"ANN", "anna"}, {"BOB", ""}});
  EQUAL(TEBOUserModifyGroup(hash), 0);
  EQUAL(Text("/etc/group"),
        "users:x:100:\n# kept\nstaff:x:65537:anna,LAB\\eve\nsecret:x:65538:eve\nbroken\nbob:x:65539:\n");
  // In gshadow two fields hold users, the administrators and the members, and bob has to go from
  // both: "bob:ann,bob" becomes ":anna".
  EQUAL(Text("/etc/gshadow"), "staff:!::anna\n");
  GROUP_DB *groups = TEBOGroupDbOpen();
  TEBOGROUP *group = nullptr;
  EQUAL(TEBOGroupDbGet(groups, "STAFF", &group), 0);
  EQUAL(group->rgszMember[0], "anna");
  TEBOGroupFree(group);
  TEBOGroupDbClose(groups);
  TLIBCSzHashFree(hash);
}

TEST(
    "a share whose disk is away comes back without the users who were deleted meanwhile, and to those who were "
    "renamed") {
  PutMachine({"ann", "bob", "two words"});
  constexpr char kMap[] = "/usr/tebo/etc/share_right.map";
  // The two gaps take the lists that change. The names in the comment are plain text and must come
  // through untouched.
  constexpr char kText[] =
      "[disk|1]\n\tpath=/volumeUSB1/usbshare\n\tinvalid users=nobody,%s,nobody\n\tftp disable list=no\n"
      "\twrite list=nobody,%s@staff,nobody\n\tcomment=\"ann,bob\"\n[photos]\n\tguid=disk|1\n";
  Put(kMap, Format(kText, "\"two words\"", "ann,bob,").c_str());
  // The answer is the result of the whole call followed by a code for each account, so two
  // accounts give "0 0000 0000".
  EQUAL(Delete({"bob"}), "0 0000");
  EQUAL(Set({{"ann", "a nn"}, {"two words", "one"}}), "0 0000 0000");
  // Quotes follow the blank in a name: "two words" loses them as one, and ann gains them as "a
  // nn".
  EQUAL(Text(kMap), Format(kText, "one", "\"a nn\","));
}

TEST(
    "whatever its rights are, a share comes back with its disk to the accounts that it had, also where others have "
    "their names") {
  // The percent sign in 50% also begins Samba's own substitutions in smb.conf, so such a name has
  // to survive the way into the map and back.
  PutMachine({"ann", "bob", "50%", "nobody"});
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  const TEBOSHARE plain = {.szName = "usbshare1",
                           .szPath = "/volumeUSB1/usbshare",
                           .szDeny = "bob,ann,@staff",
                           .szReadWrite = "bob,ann,@staff",
                           .szReadOnly = "bob,ann,@staff",
                           .keyLength = 32};
  std::vector<TEBOSHARE> shares(4, plain);
  shares[1].szName = "usbshare2", shares[1].status = SHARE_FORBIDDEN;
  shares[2].szName = "usbshare3", shares[2].status = SHARE_READ_ONLY;
  shares[3].szName = "usbshare4", shares[3].szDeny = "50%,bob,ann,@staff";
  // ShareMapSet is given nothing but a name here, so the shares must be stored before it runs and
  // deleted only after it.
  TEBOSHARE_DB *db = TEBOShareDBOpen();
  for (const TEBOSHARE &share : shares) EQUAL(TEBOShareDBSet(db, nullptr, &share), 0);
  EQUAL(TEBOShareDBDump(db), 0);
  for (const TEBOSHARE &share : shares) {
    EQUAL(ShareMapSet(share.szName, nullptr, nullptr), 0);
    EQUAL(TEBOShareDBDelete(db, share.szName), 0);
  }
  EQUAL(TEBOShareDBDump(db), 0);
  TEBOShareDBClose(db);

  EQUAL(Delete({"bob"}), "0 0000");
  EQUAL(Set({{"ann", "a nn"}, {"nobody", "somebody"}}), "0 0000 0000");
  // The new bob and ann bear names that the saved lists once held. Neither may turn up in them,
  // though the renamed a nn must.
  EQUAL(Set({{nullptr, "bob"}, {nullptr, "ann"}}), "0 0000 0000");
  char staff[] = "staff", *groups[] = {staff};
  EQUAL(TEBOGroupDelete(groups, 1), 0);
  // The group staff is made again under its old name, and the lists below must come back without
  // it.
  TEBOGROUP again{};
  again.szName = staff, again.gid = UINT32_MAX;
  EQUAL(TEBOGroupSet(nullptr, &again), 0);
  for (const TEBOSHARE &share : shares) {
    TEBOSHARE *mapped = nullptr;
    EQUAL(ShareMapGet(share.szName, &mapped), 1);
    // The loop goes by reference, so comparing addresses picks out the fourth share, the one that
    // also denies 50%.
    EQUAL(mapped->szDeny, &share == &shares[3] ? "50%,a nn" : "a nn");
    EQUAL(mapped->szReadWrite, "a nn");
    EQUAL(mapped->szReadOnly, "a nn");
    TEBOShareFree(mapped);
  }
}

TEST("a user's program may change the accounts in the lists of shares") {
  constexpr char kMap[] = "/usr/tebo/etc/share_right.map";
  // Untouched lines keep their carriage returns, while the changed one is written anew: its list
  // is put between two nobody entries and it ends in a plain newline.
  Put(kMap, "# kept\r\n\n[disk|1]\r\n\tread list = ann, bob\r\n");
  PTLIBSZHASH hash = Replacements({{"BOB", "rob"}});
  // Only the effective user changes, so the process can become root again after the call.
  EQUAL(seteuid(1000), 0);
  EQUAL(TEBOUserModifySmbConf(hash), 0);
  EQUAL(seteuid(0), 0);
  EQUAL(Text(kMap), "# kept\r\n\n[disk|1]\r\n\tread list =nobody,ann,rob,nobody\n");
  TLIBCSzHashFree(hash);
}

TEST("while the rights to shares on other disks can't be changed, a deleted user's name is nobody's") {
  PutMachine({"ann", "bob"});
  PutHomes();
  // A folder in the place of the map makes it impossible to read or write as a file. The list that
  // still names bob waits in kept.
  Shell("cd /usr/tebo/etc; echo 'write list=nobody,bob,nobody' > kept; mkdir share_right.map");
  EQUAL(Delete({"bob"}), "-1 0000");
  // A new bob is refused as long as the old name may still stand in the map, for he would get the
  // rights of the deleted one.
  EQUAL(Set({{nullptr, "bob"}}), "-1 1C00");
  TEBOSHARE *photos = nullptr;
  EQUAL(TEBOShareGet("photos", &photos), 0);
  EQUAL(photos->szReadWrite, "ann,@staff");
  TEBOShareFree(photos);
  Shell("cd /usr/tebo/etc; rmdir share_right.map; mv kept share_right.map");
  // With the map back, making bob first clears the leftover: "nobody,bob,nobody" becomes
  // "nobody,nobody".
  EQUAL(Set({{nullptr, "bob"}}), "0 0000");
  EQUAL(Text("/usr/tebo/etc/share_right.map"), "write list=nobody,nobody\n");
}
