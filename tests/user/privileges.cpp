/*
 * Checks which applications users may use, as the rules for users, groups and everybody decide
 * together. Rules are stored first, either as text through SetRules or through the calls that set
 * a user's own list. Then single users are asked about, or everybody with or without an
 * application is listed page by page. Both ways of asking must agree, and users of a domain are
 * listed after the local ones.
 */
#include <tebosdk/user.h>

#include "tests/apppriv/rules.h"

namespace {

// Frees the list that it is given. A null pointer gives "none" and an empty list an empty text, so
// the two can be told apart.
std::string TakeApps(PTLIBSZLIST apps) {
  if (!apps) return "none";
  std::string text;
  for (int i = 0; i < apps->count; i++) text += std::string(i ? " " : "") + apps->items[i];
  TLIBCSzListFree(apps);
  return text;
}

PTLIBSZLIST AppList(const char *apps) {
  PTLIBSZLIST list = TLIBCSzListAlloc(0);
  TLIBCStrTok(apps, " ", &list);
  return list;
}

// The number in front counts all matches, not the names on the page: two names of six read "6 ann
// bob".
std::string Privileged(const char *app, int has, uint32_t types = AUTH_LOCAL, int start = 0, int limit = -1,
                       const char *search = nullptr) {
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  const int count = TEBOUserAppPrivilegePagingEnum(&names, start, limit, types, app, has, search, nullptr);
  return std::to_string(count) + " " + TakeApps(names);
}

}  // namespace

TEST("setting a user's applications denies him the others, and none leaves him his groups' rules") {
  PutStaff();
  // A rule names its kind, with 0 for a user, 1 for a group and 2 for everybody, then the number,
  // the application and a permission or refusal with its addresses.
  EQUAL(SetRules({"0 1026 Web +0.0.0.0", "0 1026 FTP +10.0.0.0/8", "1 65540 Mail +0.0.0.0", "0 1027 FTP +0.0.0.0"}), 0);
  PTLIBSZLIST apps = AppList("FTP Files");
  EQUAL(TLIBUserPrivilegeSetOne("ann", apps), 0);
  // Mail was not in the list that was set; it comes from the rule of group 65540. Web had a rule
  // of her own and is gone.
  EQUAL(TakeApps(TLIBUserPrivilegeGet("ann")), "FTP Files Mail");
  EQUAL(TLIBUserPrivilegeHas("ann", "Web"), 0);

  // An unknown user keeps the others as they were.
  char name[3][8] = {"ann", "bob", "carl"};
  char *const names[] = {name[0], name[1], name[2]};
  const PTLIBSZLIST lists[] = {nullptr, apps, apps};
  const std::string before = StoredRules();
  // carl comes last, yet ann and bob before him must not be changed either: the call does
  // everything or nothing.
  EQUAL(TLIBUserPrivilegeSet(names, lists, 3), -1);
  EQUAL(StoredRules(), before);
  // The null list takes away ann's own rules, so just the Mail of her group is left.
  EQUAL(TLIBUserPrivilegeSet(names, lists, 2), 0);
  EQUAL(TLIBUserPrivilegeExist("ann"), 0);
  EQUAL(TLIBUserPrivilegeExist("bob"), 1);
  EQUAL(TakeApps(TLIBUserPrivilegeGet("ann")), "Mail");
  EQUAL(TakeApps(TLIBUserPrivilegeGet("bob")), "FTP Files");

  // Here the list is what to take away, and bob ends with an empty list.
  EQUAL(TLIBUserPrivilegeModify(names + 1, nullptr, lists + 1, 1), 0);
  EQUAL(TakeApps(TLIBUserPrivilegeGet("bob")), "");
  EQUAL(TLIBUserPrivilegeModifyOne("carl", apps, nullptr), -1);
  TLIBCSzListFree(apps);

  EQUAL(TLIBUserPrivilegeHas("ADMIN", "Web"), 1);
  EQUAL(TLIBUserPrivilegeHas("Guest", "Mail"), 0);
  // 0x23 has three bits set, and each of them turns into one application.
  EQUAL(TakeApps(TLIBUserPrivilegeConvertOld(0x23)), "TEBO.FTP TEBO.OPX.App.DocuPort3.Instance TEBO.WebDav");
  EQUAL(TakeApps(TLIBUserPrivilegeGetDefault()), "TEBO.FTP TEBO.OPX.App.DocuPort3.Instance TEBO.Rsync TEBO.WebDav");
}

TEST("users are listed by what they may use, as the rules of users, groups and everybody say") {
  PutStaff();
  // carl4 has 65540 as his primary group and is in no member list, so group rules have to look at
  // the primary group too.
  Shell(
      "for i in 1 2 3 4; do echo \"carl$i:x:$((1100 + i)):$((i == 4 ? 65540 : 100))::/:/bin/sh\" >> /etc/passwd;"
      " echo \"carl$i:*:1::::::\" >> /etc/shadow; done");
  // A refusal wins wherever it stands: bob's own permission doesn't help against a refusal for
  // everybody, nor the permission of her group help ann against her own. A permission limited to
  // some addresses still counts as one.
  const struct {
    std::vector<std::string> rules;
    const char *with, *without;
  } cases[] = {
      {{"0 1027 FTP +10.0.0.0/8"}, "1 bob", "5 ann carl1 carl2 carl3 carl4"},
      {{"0 1027 FTP +0.0.0.0", "2 0 FTP -0.0.0.0"}, "0 ", "6 ann bob carl1 carl2 carl3 carl4"},
      {{"0 1027 FTP -0.0.0.0", "2 0 FTP +0.0.0.0"}, "5 ann carl1 carl2 carl3 carl4", "1 bob"},
      {{"0 1026 FTP -0.0.0.0", "1 65540 FTP +0.0.0.0", "0 1027 Web +0.0.0.0"},
       "1 carl4",
       "5 ann bob carl1 carl2 carl3"},
      {{"1 65540 FTP +0.0.0.0"}, "2 ann carl4", "4 bob carl1 carl2 carl3"},
      {{"1 100 FTP +0.0.0.0"}, "6 ann bob carl1 carl2 carl3 carl4", "0 "},
  };
  for (const auto &each : cases) {
    // The rules of the case before would otherwise still apply.
    unlink("/etc/teboappprivilege.db");
    EQUAL(SetRules(each.rules), 0);
    EQUAL(Privileged("FTP", 1), each.with);
    EQUAL(Privileged("FTP", 0), each.without);
    for (const char *user : {"ann", "bob"})
      EQUAL(TLIBUserPrivilegeHas(user, "FTP"), strstr(each.with, user) != nullptr);
  }
  EQUAL(Privileged("FTP", 1, AUTH_LOCAL, 2, 3), "6 carl1 carl2 carl3");
  // A limit of 0 asks for the count alone.
  EQUAL(Privileged("FTP", 1, AUTH_LOCAL, 0, 0), "6 ");
  EQUAL(Privileged("FTP", 1, AUTH_LOCAL, 0, -1, "CARL"), "4 carl1 carl2 carl3 carl4");
  EQUAL(Privileged(nullptr, 1, AUTH_LOCAL, 0, 2), "6 ann bob");
  EQUAL(Privileged("FTP", 1, AUTH_DOMAIN), "0 ");
  EQUAL(access("/usr/tebo/etc/private/.db.domain_user", F_OK), -1);  // nobody takes an empty one for a domain's
}

TEST("users of a domain follow the local ones, page by page") {
  PutStaff();
  Shell("printf 'LAB\\\\zoe:x:30001:30000::/:/bin/sh\\n' >> /etc/passwd");
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=ads\n\tworkgroup=LAB\n\trealm=LAB.TEST\n");
  Put("/etc.defaults/teboinfo.conf", "supporttrustdomain=\"yes\"\n");
  // The script goes into a file because its quotes would be hard to carry through a shell command.
  Put("/tmp/domain.py",
      "import sqlite3\n"
      "d = sqlite3.connect('/usr/tebo/etc/private/.db.domain_user')\n"
      "d.execute('CREATE TABLE LAB (Name VARCHAR(128) COLLATE NOCASE, distinguishedName)')\n"
      "d.executemany('INSERT INTO LAB VALUES (?, ?)', [('LAB' + chr(92) + n, 'x') for n in ('Ann', 'Ben', 'Zoe')])\n"
      "d.commit()\n");
  Shell("/usr/bin/python3 /tmp/domain.py");
  // The refusal goes by the number 30001, which the system gives for LAB\zoe, while the database
  // spells her Zoe. Ann and Ben have no number here, so the rule for everybody decides.
  EQUAL(SetRules({"2 0 FTP +0.0.0.0", "0 30001 FTP -0.0.0.0"}), 0);
  EQUAL(Privileged("FTP", 1, AUTH_LOCAL | AUTH_DOMAIN), "4 ann bob LAB\\Ann LAB\\Ben");
  // This page crosses the border: ann is skipped, bob is the last local user, and LAB\Ann fills
  // the second place.
  EQUAL(Privileged("FTP", 1, AUTH_LOCAL | AUTH_DOMAIN, 1, 2), "4 bob LAB\\Ann");
  EQUAL(Privileged("FTP", 1, AUTH_LOCAL | AUTH_DOMAIN, 3, 5), "4 LAB\\Ben");
  EQUAL(Privileged("FTP", 0, AUTH_LOCAL | AUTH_DOMAIN), "1 LAB\\Zoe");
}
