#include <sys/inotify.h>

#include "base/change.h"
#include "tests/faults.h"
#include "tests/share/shares.h"
#include "tests/user/accounts.h"

namespace {

constexpr const char *kUsers[] = {"ann", "bob", "eve", "john", "john  smith", "john smith", "none"};

// Starts Samba with the configuration that the shares are written to.
void StartSamba() {
  std::string passwd = Text("/etc/passwd"), shadow = Text("/etc/shadow"), add;
  int uid = 1026;
  for (const std::string user : kUsers) {
    passwd += user + Format(":x:%d:100::/:/bin/sh\n", uid++);
    shadow += user + ":*:19000:0:99999:7:::\n";
    add += "printf 'x\\nx\\n' | smbpasswd -c /usr/tebo/etc/smb.conf -s -a '" + user + "'; ";
  }
  Put("/etc/passwd", passwd);
  Put("/etc/shadow", shadow);
  Put("/etc/group", Text("/etc/group") + "My Team:x:65536:bob\nodd  ones:x:65537:eve\nnone:x:65538:bob\n");
  Put("/etc/tebouser.conf", "");
  Put("/etc/group_desc", "");
  Put("/usr/tebo/etc/private/smbpasswd", "");
  Put("/usr/tebo/etc/smb.conf",
      "[global]\n\tstate directory=/run/smb\n\tcache directory=/run/smb\n\tlock directory=/run/smb\n"
      "\tpid directory=/run/smb\n\tprivate dir=/run/smb\n\tncalrpc dir=/run/smb/rpc\n\tlog file=/run/smb/log\n"
      "\tmap to guest=Bad User\n\tpassdb backend=smbpasswd:/usr/tebo/etc/private/smbpasswd\n[old share]\n\tpath=/\n");
  Shell("mkdir /run/smb; " + add + "smbd -D -s /usr/tebo/etc/smb.conf < /dev/null > /dev/null 2>&1");
  Shell("for i in $(seq 100); do smbclient -N -L //127.0.0.1 && exit; sleep 0.1; done; exit 1");
}

void WriteShares() {
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); }), 0);
  Shell("testparm -s /usr/tebo/etc/smb.conf > /dev/null 2>&1");
}

// What each user can really do: 1 read, 2 write, 4 nothing.
std::string RealRights(const std::string &share) {
  std::string tries;
  for (const char *user : kUsers)
    tries += Format("smbclient '//127.0.0.1/%s' -U '%s%%x' -c 'ls; put /tmp/file \"of %s\"' > '/tmp/out.%s' 2>&1 & ",
                    share.c_str(), user, user, user);
  return Shell("touch /tmp/file; " + tries +
               "wait; for out in /tmp/out.*; do case $(cat \"$out\") in *'tree connect failed'*) printf 4;; "
               "*ACCESS_DENIED*) printf 1;; *'putting file'*) printf 2;; *) cat \"$out\";; esac; done");
}

std::string Rights(const char *name) {
  const TestShare share = ReadShare(name);
  std::string rights;
  for (const char *user : kUsers) rights += std::to_string(TEBOShareUserPrivGet(user, share.get()));
  return rights;
}

bool IsTold(const char *name) {
  return Text("/usr/tebo/etc/smb.conf").find(Format("[%s]\n", name)) != std::string::npos;
}

template <class Change>
void ChangeAndDie(const Change &change) {
  const pid_t other = fork();
  if (other == 0) _exit(change());
  int status;
  CHECK(waitpid(other, &status, 0) == other && status == 0);
}

void StoreAndDie(const char *name) {
  ChangeAndDie([=] { return StoreShare(name, "/volume1/a"); });
}

}  // namespace

TEST("Samba's clients may do what the library says, and a change counts at once") {
  StartSamba();
  const struct {
    const char *name, *deny, *readWrite, *readOnly;
    uint32_t status;
    const char *rights;
  } cases[] = {{"Größe 1", "eve", "ann,@MY TEAM", "eve,john smith", 0, "2244414"},
               {"blank", "\"john smith\"", "@users", "", 0, "2222242"},
               {"blanks", "john  smith,@odd  ones", "@users", "", 0, "2242422"},
               {"unknown", "50%", "@users", "", 0, "4444444"},
               {"group", "@my team", "bob", "@Users", 0, "1411111"},
               {"frozen", "eve", "ann", "bob", SHARE_READ_ONLY, "1144444"},
               {"forbidden", "eve", "@users", "", SHARE_FORBIDDEN, "4444444"},
               {"locked", "eve", "@users", "", SHARE_ENCRYPTED | SHARE_LOCKED, "4444444"},
               {"percent", "", "%U", "", 0, "4444444"},
               {"homes", "", "ann", "", 0, "2444444"},
               // Samba has a "None" of its own, which everybody is in.
               {"no user", "none", "@users", "", 0, "2222224"},
               {"members", "", "@None", "none", 0, "4244441"}};
  for (const auto &each : cases) {
    const std::string path = std::string("/volume1/") + each.name;
    Shell("mkdir -p '" + path + "/bob' && chmod -R 0777 /volume1");
    EQUAL(StoreShare({.szName = each.name,
                      .szPath = path.c_str(),
                      .szDeny = each.deny,
                      .szReadWrite = each.readWrite,
                      .szReadOnly = each.readOnly,
                      .browseable = 1,
                      .status = each.status,
                      .keyLength = 32}),
          0);
  }
  StoreShare("glo bal", "/volume1");
  StoreShare("Printers", "/volume1");
  StoreShare("Gr\xF6\xDF", "/volume1");  // of a system with another encoding
  EQUAL(StoreShare({.szName = "noted", .szComment = "Gr\xF6\xDF", .szPath = "/volume1", .browseable = 1}), 0);
  WriteShares();
  for (const auto &each : cases) {
    const std::string name = each.name;
    EQUAL(name + " " + RealRights(name == "homes" ? "homes$" : name), name + " " + each.rights);
    if (name != "locked" && name != "unknown") EQUAL(name + " " + Rights(each.name), name + " " + each.rights);
  }
  const std::string list = Shell("smbclient -N -L //127.0.0.1 2>&1");
  CHECK(list.find("blanks") != std::string::npos && list.find("noted") != std::string::npos);
  EQUAL(RealRights("bob"), "4444444");  // nobody's home is a share by itself
  EQUAL(RealRights("old share"), "4444444");

  EQUAL(StoreShare({.szName = "Größe 2", .szPath = "/volume1/Größe 1", .szReadWrite = "eve"}, "Größe 1"), 0);
  WriteShares();
  EQUAL(RealRights("Größe 1") + RealRights("GRÖßE 2"), "44444444424444");
  Shell("kill $(cat /run/smb/smbd.pid)");
}

TEST("a share's section is written and read back") {
  Put("/usr/tebo/etc/smb.conf",
      "# first\n\n[global]\n\tworkgroup = W\n[gone]\n\tpath=/\n\n# ours\n[printers]\n\tpath = /p \\");
  Put("/etc/group", "users:x:100:\nstaff:x:65536:\n");
  const TEBOSHARE shares[] = {{.szName = "a",
                               .szComment = "\"A\" 50%",
                               .szPath = "/volume1/a",
                               .szDeny = "eve",
                               .szReadWrite = "carol",
                               .szReadOnly = "bob smith,carol,@STAFF",
                               .browseable = 1,
                               .ftpLimits = 5,
                               .status = SHARE_ACL | SHARE_RECYCLE_BIN,
                               .keyLength = 32},
                              {.szName = "hidden",
                               .szPath = "/volume1/hidden",
                               .szDeny = "john  smith,ann",
                               .status = SHARE_ENCRYPTED,
                               .keyLength = 16},
                              {.szName = "locked",
                               .szPath = "/volume1/locked",
                               .szReadWrite = "ann",
                               .browseable = 1,
                               .status = SHARE_ENCRYPTED | SHARE_LOCKED | SHARE_AUTO_DECRYPT,
                               .keyLength = 32},
                              {.szName = "shut",
                               .szPath = "/volume1/shut",
                               .szDeny = "eve",
                               .szReadWrite = "ann",
                               .szReadOnly = "bob",
                               .status = SHARE_FORBIDDEN | SHARE_READ_ONLY | SHARE_FILE_INDEX,
                               .keyLength = 32}};
  for (const TEBOSHARE &share : shares) EQUAL(StoreShare(share), 0);
  WriteShares();
  const std::string text = Text("/usr/tebo/etc/smb.conf");
  EQUAL(text.substr(0, text.find("\tguest ok")),
        "# first\n\n[global]\n\tworkgroup = W\n\n# ours\n[printers]\n\tpath = /p \\\n\n[a]\n\tinvalid "
        "users=nobody,eve,nobody\n"
        "\tvalid users=nobody,\"bob smith\",carol,@staff,nobody\n\tcomment=\"\"A\" 50%\"\n\tpath=/volume1/a\n");
  EQUAL(text.find("[gone]"), std::string::npos);
  CHECK(text.find("\tbrowseable=no\n\tencryption=show\n") != std::string::npos);  // the locked one
  for (const TEBOSHARE &share : shares) {
    PTLIBSZHASH section = TLIBCSzHashAlloc(0);
    CHECK(TLIBCFileGetSection("/usr/tebo/etc/smb.conf", share.szName, &section) > 0);
    const TestShare stored = ReadShare(share.szName), read(TLIBShareAllocFromConf(share.szName, section, 0));
    CHECK(read);
    stored->szReadOnly = strcmp(stored->szName, "a") == 0 ? "bob smith,carol,@staff" : stored->szReadOnly;
    CHECK(TLIBShareIsEqual(stored.get(), read.get()));
    TLIBCSzHashFree(section);
  }
  Put("/usr/tebo/etc/smb.conf", "nothing\n");
  EQUAL(ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); }), -1);
  EQUAL(Text("/usr/tebo/etc/smb.conf"), "nothing\n");
}

TEST("reserved sections are changed in place, and no others") {
  Put("/usr/tebo/etc/smb.conf",
      "[global]\n\tworkgroup = W ; old\n[a]\n\tpath=/a\n[Globals]\n\tlog level = 1\n[home]\n\tpath=/b\n");
  char value[8];
  EQUAL(TEBOShareRSectionGetValue("Global", " WorkGroup ", " ;", value, sizeof value), 1);
  EQUAL(value, "W");
  EQUAL(TEBOShareRSectionGetValue("global", "workgroup", nullptr, value, 7), -1);
  EQUAL(TLIBCErrGet(), kErrNoSpace);
  PTLIBSZHASH pairs = TLIBCSzHashAlloc(0);
  TLIBCSzHashSetValue(&pairs, "path", "/c");
  EQUAL(TEBOShareRSectionSet("Home", pairs), 1);
  EQUAL(TEBOShareRSectionSet("printers", pairs), 1);
  EQUAL(TEBOShareRSectionSet("a", pairs), -1);
  EQUAL(TLIBCErrGet(), kErrBadShareName);
  TLIBCSzHashFree(pairs);
  const char *names[] = {"a", "GLOBAL"};
  EQUAL(TEBOShareRSectionRemove(names, 2), 1);
  EQUAL(Text("/usr/tebo/etc/smb.conf"), "[a]\n\tpath=/a\n[home]\n\tpath = /c\n[printers]\n\tpath = /c\n");
}

TEST("lists keep whom the machine knows, each once") {
  Put("/etc/passwd", "root:x:0:0::/:/bin/sh\nalice:x:1026:100::/:/bin/sh\nbob smith:x:1027:100::/:/bin/sh\n");
  Put("/etc/group", "users:x:100:\nstaff:x:65536:\n");
  for (const char *file : {"/etc/tebouser.conf", "/etc/group_desc", "/usr/tebo/etc/private/smbpasswd"}) Put(file, "");
  const struct {
    char *(*clean)(const char *);
    const char *list, *result;
  } cases[] = {{TLIBShareGetValidUGList, "nobody,Alice,alice,\"Bob Smith\",@Staff,ghost,DOM\\x,nobody",
                "alice,bob smith,@staff"},
               {RemoveNobody, "nobody,nobody", ""},
               {RemoveNobody, "nobody", "nobody"},
               {RemoveNobody, "nobody,\"a b\",nobody,nobody", "a b,nobody"}};
  for (const auto &each : cases) {
    const std::unique_ptr<char, decltype(&free)> result(each.clean(each.list), free);
    EQUAL(result.get(), each.result);
  }
}

TEST("who may be denied is, and nobody leaves a list, while the accounts can't be asked") {
  PutMachine({"bob", "ann"});  // of whom bob is in the staff
  TEBOSHARE share = {};
  share.szName = "a", share.szPath = "/a", share.szDeny = "@staff", share.szReadWrite = "ann";
  EQUAL(TEBOShareUserPrivGet("ann", &share), SHARE_PRIV_WRITE);
  Shell("rm /etc/group /tmp/.db.*; mkdir /etc/group");
  EQUAL(TEBOShareUserPrivGet("ann", &share), SHARE_PRIV_NONE);
  CHECK(!TLIBShareGetValidUGList("ann,@staff"));
}

TEST("the next process tells Samba of a share for one that was killed, also when the machine starts") {
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tworkgroup=W\n");
  EQUAL(StoreShare("a", "/volume1/a"), 0);
  CHECK(ReadShare("a") && !IsTold("a"));  // this process may have more to change
  StoreAndDie("b");
  CHECK(!IsTold("b") && ReadShare("a") && IsTold("a") && IsTold("b"));
  ChangeAndDie([] { return ChangeShares([](TEBOSHARE_DB *db) { return TEBOShareDBDelete(db, "a"); }); });
  CHECK(ReadShare("b") && !IsTold("a") && IsTold("b"));
  StoreAndDie("c");
  TEBOUserDbRebuild();
  CHECK(IsTold("c"));
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  CHECK(ReadShare("c") && !IsTold("c"));  // nothing is left
}

TEST("of many who read the shares at once, one tells Samba what a killed process has left") {
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  const Fd changes(inotify_init1(IN_NONBLOCK));
  CHECK(inotify_add_watch(changes.Get(), "/usr/tebo/etc", IN_MOVE) >= 0);
  StoreAndDie("a");
  std::optional<ChangeLock> busy(std::in_place, "/usr/tebo/etc/smb.conf", 5);
  std::vector<pid_t> readers;
  for (int i = 0; i < 8; i++) {
    readers.push_back(fork());
    if (readers.back() == 0) _exit(ReadShare("a") && IsTold("a") ? 0 : 1);
  }
  sleep(1);
  busy.reset();
  for (const pid_t reader : readers) {
    int status;
    CHECK(waitpid(reader, &status, 0) == reader && status == 0);
  }
  char events[4096];
  EQUAL(read(changes.Get(), events, sizeof events),
        2 * (sizeof(inotify_event) + 16));  // its draft takes its place once
}

// What a copy of the settings, or a hand, has put in the mark's place.
TEST("shares change and Samba hears of it whatever stands where a change is marked") {
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  const std::string passwd = Text("/etc/passwd");
  for (const auto &[name, command] :
       {std::pair("a", "mkdir"), {"b", "ln -s /nowhere/at/all"}, {"c", "ln -s /etc/passwd"}, {"d", "cp /etc/passwd"}}) {
    Shell(command + std::string(" /usr/tebo/etc/.teboshare.changed"));
    StoreAndDie(name);
    CHECK(ReadShare(name) && IsTold(name));
    EQUAL(Shell("ls -d /usr/tebo/etc/.teboshare.changed 2> /dev/null || true"), "");
    EQUAL(Text("/etc/passwd"), passwd);
  }
}

TEST("Samba finds the shares as they were or as they are, whatever interrupts a change") {
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tworkgroup=W\n");
  const auto change = [](const char *users) {
    const TEBOSHARE share = {.szName = "a", .szPath = "/volume1/a", .szReadWrite = users};
    return ChangeShares([&](TEBOSHARE_DB *db) { return TEBOShareDBSet(db, "a", &share) | TEBOShareDBDump(db); });
  };
  EQUAL(change("bob"), 0);
  const std::string now = Text("/usr/tebo/etc/smb.conf");
  EQUAL(change("ann"), 0);
  const std::string old = Text("/usr/tebo/etc/smb.conf");
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [&] { return change("bob") == 0; },
        [&](bool ended, bool worked) {
          const std::string text = Text("/usr/tebo/etc/smb.conf");
          CHECK(text == now || (text == old && !worked));
          // Whoever looks next tells Samba what the other one hasn't.
          const std::string stored = ReadShare("a")->szReadWrite;
          EQUAL(Text("/usr/tebo/etc/smb.conf"), stored == "bob" ? now : old);
          if (ended && worked) EQUAL(stored, "bob");
          EQUAL(change("ann"), 0);
        });
}

// As the kernel does by itself when the system's disks fail for a moment.
TEST("shares are known while the system's partition can only be read") {
  EQUAL(StoreShare("music", "/volume1/music"), 0);
  Shell("mount --bind /usr/tebo /usr/tebo && mount -o remount,ro,bind /usr/tebo");
  EQUAL(ReadShare("music")->szPath, "/volume1/music");
  EQUAL(StoreShare("docs", "/volume1/docs"), -1);
}

TEST("a list of shares that a crash has emptied or cut takes none from Samba, whose configuration makes it again") {
  constexpr int kShares = 200;  // on several pages
  constexpr char kList[] = "/usr/tebo/etc/teboshare.db", kConf[] = "/usr/tebo/etc/smb.conf";
  Put(kConf, "[global]\n\tworkgroup=W\n");
  const auto dump = [](TEBOSHARE_DB *db) { return TEBOShareDBDump(db); };
  const auto fill = [&](TEBOSHARE_DB *db) {
    for (int i = 0; i < kShares; i++) {
      const std::string name = i ? Format("s%d", i) : "homes", path = "/volume1/" + name;
      const TEBOSHARE share = {
          .szName = name.c_str(), .szPath = path.c_str(), .szDeny = "eve", .szReadWrite = "ann", .keyLength = 32};
      EQUAL(TEBOShareDBSet(db, nullptr, &share), 0);
    }
    return TEBOShareDBDump(db);
  };
  EQUAL(ChangeShares(fill), 0);
  const std::string conf = Text(kConf), list = Text(kList);
  for (const size_t size : {size_t{0}, size_t{6000}, list.size() / 2, list.size() - 1}) {
    Put(kList, std::string_view(list).substr(0, size));
    CHECK(StoreShare("docs", "/volume1/docs") < 0 || ChangeShares(dump) < 0);
    TEBOSHARE *share = nullptr;
    EQUAL(TEBOShareGet("s1", &share), -1);
    CHECK(TLIBCErrGet() != kErrNoSuchShare);
    EQUAL(Text(kConf), conf);
  }

  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  EQUAL(TLIBCFileEnumSection(kConf, &names), kShares + 1);
  unlink(kList);
  const auto make = [&](TEBOSHARE_DB *db) {
    for (int i = 0; i < names->count; i++) {
      const std::string name = names->items[i];
      PTLIBSZHASH section = TLIBCSzHashAlloc(0);
      CHECK(TLIBCFileGetSection(kConf, name.c_str(), &section) > 0);
      const TestShare share(TLIBShareAllocFromConf(name == "homes$" ? "homes" : name.c_str(), section, 0));
      if (!ShareSectionTypeGet(name.c_str())) EQUAL(TEBOShareDBSet(db, nullptr, share.get()), 0);
      TLIBCSzHashFree(section);
    }
    return TEBOShareDBDump(db);
  };
  EQUAL(ChangeShares(make), 0);
  EQUAL(Text(kConf), conf);
  TLIBCSzListFree(names);
}
