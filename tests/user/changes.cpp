#include "base/replace.h"
#include "tests/faults.h"
#include "tests/user/accounts.h"

namespace {

std::string PhotosLists() {
  TEBOSHARE *share = nullptr;
  EQUAL(TEBOShareGet("photos", &share), 0);
  std::string lists = std::string(share->szReadWrite) + ' ' + share->szDeny;
  TEBOShareFree(share);
  return lists;
}

constexpr const char *kAccountFiles[] = {"/etc/passwd", "/etc/shadow", "/etc/tebouser.conf",
                                         "/usr/tebo/etc/private/smbpasswd"};

// Whether there is such a user: all files and the caches agree on it.
bool IsThere(const char *name) {
  TEBOUSER *user = nullptr;
  const bool found = TEBOUserGetLocal(name, &user) == 0;  // the next caller completes what was interrupted
  TEBOUserFree(user);
  for (const char *path : kAccountFiles)
    EQUAL(('\n' + Text(path)).find('\n' + std::string(name) + ':') != std::string::npos, found);
  return found;
}

// Kills the work, or refuses it a write, at each of them. The names are those before and after it.
void Interrupt(bool (*work)(), const std::vector<std::pair<const char *, const char *>> &names) {
  PutMachine({"ann", "bob", "eve", "joe", "kim", "lee"});
  std::string before[4];
  for (int i = 0; i < 4; i++) before[i] = Text(kAccountFiles[i]);
  Put("/etc/group", "users:x:100:\nadministrators:x:101:admin\nstaff:x:65537:ann,bob\n");
  const std::string groups = Text("/etc/group");
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, work,
        [&](bool ended, bool done) {
          size_t changed = 0;
          for (const auto &[old, now] : names) {
            if (old && now) EQUAL(IsThere(old), !IsThere(now));
            changed += now ? IsThere(now) : !IsThere(old);
          }
          const std::string members = ',' + Shell("sed -n s/^staff.*://p /etc/group | tr '\\n' ,");
          for (const char *name : {"ann", "bob"})
            EQUAL(members.find(Format(",%s,", name)) != std::string::npos, IsThere(name));
          EQUAL(ReplaceFile("/etc/group", groups), 0);
          if (!ended) CHECK(changed == 0 || changed == names.size());  // one that is refused a write leaves the others
          if (done) EQUAL(changed, names.size());
          for (int i = 0; i < 4; i++) EQUAL(ReplaceFile(kAccountFiles[i], before[i]), 0);
        },
        17);
}

}  // namespace

TEST("a list that follows the changes is the one that the files give") {
  PutMachine({"ann", "Ann-2", "bob", "zoe"});
  const auto names = [] {
    PTLIBSZLIST list = TLIBCSzListAlloc(0);
    std::string all = std::to_string(TLIBUserEnum(&list, AUTH_LOCAL, nullptr));
    for (int i = 0; i < list->count; i++) all.append(" ").append(list->items[i]);
    TLIBCSzListFree(list);
    return all;
  };
  EQUAL(names(), "5 admin ann Ann-2 bob zoe");
  EQUAL(Set({{nullptr, "Zz"}, {nullptr, "aa"}, {nullptr, "Ann-1"}, {"bob", "Yan"}, {"zoe", "ZOE"}}),
        "0 0000 0000 0000 0000 0000");
  EQUAL(Delete({"ann"}), "0 0000");
  EQUAL(names(), "7 aa admin Ann-1 Ann-2 Yan ZOE Zz");
  EQUAL(TEBOUserDbRebuild(), 0);
  EQUAL(names(), "7 aa admin Ann-1 Ann-2 Yan ZOE Zz");
}

TEST("a batch creates, changes and renames users, and what is refused leaves the others") {
  PutMachine({"ann", "bob", "eve"});
  PutHomes();
  PutSpy("user_set");
  Shell(
      "cd /volume1/homes; mkdir ann taken bob; touch ann/letter; mkdir -p /usr/tebo/etc/preference/ann/mail "
      "/usr/tebo/etc/preference/Anna");
  EQUAL(Set({{nullptr, "new"},
             {nullptr, "postMaster"},
             {"ANN", "Anna"},
             {"bob", "taken"},
             {"eve", "eve", nullptr},
             {"Eve", "eve"},
             {"none", "none"},
             {nullptr, "BOB"},
             {nullptr, "a:b"}}),
        "-1 0000 B800 0000 A300 0000 0D00 1D00 1C00 1A00");
  EQUAL(Shell("tail -n +3 /etc/passwd | cut -d: -f1,3-6"),
        "Anna:1026:100::/var/services/homes/Anna\nbob:1027:100::/var/services/homes/bob\n"
        "eve:1028:100::/var/services/homes/eve\nnew:1029:100::/var/services/homes/x\n");
  EQUAL(Shell("id -Gn Anna; stat -c '%n %U %a' /volume1/homes/*; ls /usr/tebo/etc/preference/* "
              "/volume1/homes/Anna"),
        "users administrators staff\n/volume1/homes/Anna root 755\n/volume1/homes/bob root 755\n"
        "/volume1/homes/new new 700\n/volume1/homes/taken root "
        "755\n/usr/tebo/etc/preference/Anna:\nmail\n\n/volume1/homes/Anna:\nletter\n");
  EQUAL(PhotosLists(), "Anna,@staff,Bob bob");
  EQUAL(Shell("grep -o -i -w -e ann -e anna /usr/tebo/etc/smb.conf | sort -u"), "Anna\n");
  EQUAL(Shell("pwck -r | grep -v -e 'directory' -e 'no changes' || true"), "");
  EQUAL(Told("--pre", "UID_1 NITEMS RESULT_1"), "NITEMS=9 UID_1=4294967295 USER_OP_RESULT_1=0x2A00 ");
  EQUAL(Told("--post", "_1= ORIGIN RESULT="),
        "EXPIRE_STATE_1=unchanged ORIGIN_USER_NAME_3=ANN ORIGIN_USER_NAME_4=bob ORIGIN_USER_NAME_5=eve "
        "ORIGIN_USER_NAME_6=Eve ORIGIN_USER_NAME_7=none PASSWORD_CHANGE_1=no RESULT=-1 UID_1=1029 USER_EXPIRE_1=-1 "
        "USER_NAME_1=new USER_OP_RESULT_1=0x0000 ");
}

TEST("a deleted user leaves nothing behind, and who is refused stays as he was") {
  PutMachine({"ann", "bob", "eve"});
  PutHomes();
  PutSpy("user_delete");
  Shell(
      "mkdir -p /volume1/homes/bob /volume1/homes/eve /usr/tebo/etc/preference/bob /tmp/PXMTaskMgr/bob "
      "/volume1/@tmp/webfm/FBSearch/bob; sed -i s/staff.*/staff:x:65537:ann,bob/ /etc/group");
  EQUAL(Delete({"admin", "BOB", "bob"}), "0 B800 0000 2F00");
  EQUAL(
      Shell(
          "grep -rl bob /etc/passwd /etc/shadow /etc/group /etc/tebouser.conf /usr/tebo/etc/private/smbpasswd || true"),
      "");
  EQUAL(PhotosLists(), "ann,@staff ");
  EQUAL(Shell("grep -c -i bob /usr/tebo/etc/smb.conf || true"), "0\n");
  EQUAL(Shell("ls /volume1/homes /volume1/@tmp"), "/volume1/@tmp:\nwebfm\n\n/volume1/homes:\neve\n");
  EQUAL(Shell("ls /usr/tebo/etc/preference /tmp/PXMTaskMgr /volume1/@tmp/webfm/FBSearch | grep bob || true"), "");
  EQUAL(Told("--post", "_2= RESULT="),
        "GID_2=100 RESULT=0 UID_2=1027 USER_NAME_2=BOB USER_OP_RESULT_2=0x0000 USER_REAL_NAME_2=bob ");
  EQUAL(Delete({"eve", "nobody-here"}), "-1 2A00 1D00");
  EQUAL(Delete({"ann", "eve", "LAB\\eve"}), "-1 2A00 2A00 0D00");
  EQUAL(Delete({"root", nullptr}), "-1 B800 0D00");
  EQUAL(Shell("id -un eve"), "eve\n");

  // What is mounted in a home is somebody else's.
  Shell(
      "mkdir /volume1/homes/eve/disk; mount -t tmpfs disk /volume1/homes/eve/disk; touch /volume1/homes/eve/disk/kept");
  EQUAL(Delete({"eve"}), "0 0000");
  EQUAL(Shell("ls /volume1/homes/eve/disk"), "kept\n");
}

TEST("plug-ins learn whose account ends, and one administrator always stays") {
  PutMachine({"ann", "bob"});
  PutSpy("user_set");
  const std::string before = Text("/etc/shadow");
  EQUAL(Set({{"ann", "ann", "x", 20}, {"Admin", "admin", "x", 20}}), "-1 2A00 2A00");
  EQUAL(TLIBCErrGet(), kErrNoAdministrator);
  EQUAL(Text("/etc/shadow"), before);
  EQUAL(Told("--post", "STATE RESULT"), "RESULT=-1 USER_OP_RESULT_1=0x2A00 USER_OP_RESULT_2=0x2A00 ");
  EQUAL(Set({{"ann", "ann", "$6$old$hash", 20}, {"bob", "bob", "$6$old$hash", -1}, {nullptr, "eve"}}),
        "0 0000 0000 0000");
  EQUAL(Told("--post", "STATE CHANGE"),
        "EXPIRE_STATE_1=disabled EXPIRE_STATE_2=unchanged EXPIRE_STATE_3=unchanged "
        "PASSWORD_CHANGE_1=no PASSWORD_CHANGE_2=no PASSWORD_CHANGE_3=no ");
  EQUAL(Set({{"admin", "admin", "x", 20}}), "-1 2A00");
  EQUAL(Told("--post", "RESULT="), "RESULT=-1 ");
  EQUAL(Set({{"ann", "ann", "$6$old$hash", 21}}), "0 0000");  // her account had ended before: no administrator goes
  EQUAL(Told("--post", "RESULT="), "RESULT=0 ");
  EQUAL(Set({{"ann", "ann", "new", 40000}}), "0 0000");
  EQUAL(Told("--post", "STATE CHANGE"), "EXPIRE_STATE_1=enabled PASSWORD_CHANGE_1=yes ");
  EQUAL(Set({{"admin", "admin", "x", 20}}), "0 0000");
  EQUAL(Set({{nullptr, "toor", "x", -1, 0}, {"eve", "eve", "x", -1, 1027}}), "-1 0800 0800");  // somebody else's uids
  EQUAL(Delete({"ann", "bob"}), "-1 2A00 2A00");
  EQUAL(TLIBCErrGet(), kErrNoAdministrator);
  EQUAL(Delete({"bob"}), "0 0000");
}

TEST("a user who is created is in all account files or in none, whatever interrupts it") {
  Interrupt([] { return Set({{nullptr, "new"}}) == "0 0000"; }, {{nullptr, "new"}});
}

TEST("a user who is renamed or deleted is so in all account files or in none, whatever interrupts it") {
  Interrupt([] { return Set({{"ann", "anna"}}) == "0 0000"; }, {{"ann", "anna"}});
  Interrupt([] { return Delete({"bob"}) == "0 0000"; }, {{"bob", nullptr}});
}

TEST("a user's rights to shares follow his name, whatever interrupts it, and nobody else has them") {
  PutMachine({"ann", "bob", "eve"});
  PutHomes();
  SpoilEachWrite(
      kKilled,
      [] {
        return Set({{"bob", "rob"}}) == "0 0000";
      },
      [](bool, bool) {
        EQUAL(Set({{"eve", "eve"}}), "0 0000");  // the next change by anybody completes it
        const std::string lists = PhotosLists();
        if (IsThere("rob")) {
          EQUAL(lists, "ann,@staff,rob rob");
          EQUAL(Set({{"rob", "bob"}}), "0 0000");
        } else if (lists != "ann,@staff,Bob bob") {
          EQUAL(lists, "ann,@staff,bob bob");
        }
      });
  Shell("cd /usr/tebo/etc; mv teboshare.db kept; mkdir teboshare.db");
  EQUAL(Delete({"bob"}), "-1 0000");
  EQUAL(Set({{nullptr, "Bob"}, {"ann", "bob"}}), "-1 1C00 1C00");
  Shell("cd /usr/tebo/etc; rmdir teboshare.db; mv kept teboshare.db");
  EQUAL(Set({{nullptr, "Bob"}}), "0 0000");
  EQUAL(PhotosLists(), "ann,@staff ");
}

TEST("a batch of changes that is killed is made as a whole or not at all") {
  const auto change = [] {
    return Set({{nullptr, "new"}, {"ann", "anna"}, {nullptr, "two"}, {"bob", "rob"}, {"eve", "eve"}}) ==
           "0 0000 0000 0000 0000 0000";
  };
  Interrupt(change, {{nullptr, "new"}, {"ann", "anna"}, {nullptr, "two"}, {"bob", "rob"}});
}

TEST("a batch of deletions that is killed is made as a whole or not at all") {
  Interrupt(
      [] {
        return Delete({"eve", "bob", "joe", "kim", "lee"}) == "0 0000 0000 0000 0000 0000";
      },
      {{"eve", nullptr}, {"bob", nullptr}, {"joe", nullptr}, {"kim", nullptr}, {"lee", nullptr}});
}

TEST("users that eight processes create at once are all there, each with a uid of its own") {
  PutMachine({});
  for (int process = 0; process < 8; process++) {
    if (fork() != 0) continue;
    int made = 0;
    for (int i = 0; i < 50; i++) made += Set({{nullptr, Format("u%d-%d", process, i).c_str()}}) == "0 0000";
    _exit(made);
  }
  int made = 0;
  for (int status; wait(&status) > 0;) made += WEXITSTATUS(status);
  // On a busy machine one may wait for the lock in vain, and is told so.
  EQUAL(Shell("grep -c ^u /etc/passwd; grep ^u /etc/passwd | cut -d: -f3 | sort -u | wc -l"),
        Format("%d\n%d\n", made, made));
  CHECK(made > 300);
}

TEST("who gets a name has no place in a group that somebody of that name has left") {
  PutMachine({"ann", "bob", "carl"});
  PutHomes();
  Shell("mkdir /volume1/homes/ann /volume1/homes/bob /volume1/homes/carl");
  Put("/etc/group", "users:x:100:\nadministrators:x:101:admin,Ghost,eve,dan\nstaff:x:65537:bob,dan,carl\n");
  EQUAL(Set({{nullptr, "ghost"}, {"carl", "dan"}, {"bob", "carl"}, {"ann", "BOB"}}), "0 0000 0000 0000 0000");
  EQUAL(Shell("tail -n 2 /etc/group"), "administrators:x:101:admin,eve\nstaff:x:65537:carl,dan\n");
  EQUAL(Shell("stat -c '%n %i' /volume1/homes/* | wc -l; ls /volume1/homes | tr '\\n' ' '"), "4\nBOB carl dan ghost ");
}
