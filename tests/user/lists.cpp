#include <tebosdk/group.h>

#include "tests/user/accounts.h"

namespace {

PTLIBSZHASH Replacements(std::initializer_list<std::pair<const char *, const char *>> pairs) {
  PTLIBSZHASH hash = TLIBCSzHashAlloc(0);
  for (const auto &[name, now] : pairs) TLIBCSzHashSetValue(&hash, name, now);
  return hash;
}

}  // namespace

TEST("accounts in a list are replaced whole, in any case, and removed by an empty name") {
  const struct {
    const char *list, *name, *now, *changed;
    int count;
  } cases[] = {{"alice,@staff,Bob", "BOB", "robert", "alice,@staff,robert", 1},
               {"alice,@staff,Bob", "ALICE", "", "@staff,Bob", 1},
               {"@bob,bobby,bob@sales", "BOB", "x", "@bob,bobby,bob@sales", 0},
               {"bob,@Sales", "@SALES", "@Staff", "bob,@Staff", 1},
               {"bob,BOB", "BOB", "", "", 2},
               {"", "BOB", "", "", 0}};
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
  Put("/etc/group",
      "users:x:100:bob\n# kept\nstaff:x:65537:ann,Bob,LAB\\eve\nsecret:x:65538:eve\nbroken\nbob:x:65539:\n");
  Put("/etc/gshadow", "staff:!:bob:ann,bob\n");
  PTLIBSZHASH hash = Replacements({{"ANN", "anna"}, {"BOB", ""}});
  EQUAL(TEBOUserModifyGroup(hash), 0);
  EQUAL(Text("/etc/group"),
        "users:x:100:\n# kept\nstaff:x:65537:anna,LAB\\eve\nsecret:x:65538:eve\nbroken\nbob:x:65539:\n");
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
  constexpr char kText[] =
      "[disk|1]\n\tpath=/volumeUSB1/usbshare\n\tinvalid users=nobody,%s,nobody\n\tftp disable list=no\n"
      "\twrite list=nobody,%s@staff,nobody\n\tcomment=\"ann,bob\"\n[photos]\n\tguid=disk|1\n";
  Put(kMap, Format(kText, "\"two words\"", "ann,bob,").c_str());
  EQUAL(Delete({"bob"}), "0 0000");
  EQUAL(Set({{"ann", "a nn"}, {"two words", "one"}}), "0 0000 0000");
  EQUAL(Text(kMap), Format(kText, "one", "\"a nn\","));
}
