/*
 * Checks the import of ready-made hashes: one for shadow and two for smbpasswd per user. Import
 * turns the table of a test into the parallel arrays of the library call. The tests then read the
 * account files, the report to a hook, and finally the logins at a real file server, since a hash
 * can be stored and still not admit its user.
 */
#include <crypt.h>

#include "tests/user/file_server.h"

namespace {

struct Stored {
  const char *name, *hash, *lm, *nt;
};

// The records are created in full at the start, so the pointers to them stay valid while the lists
// grow. Entry i of each list belongs to the same user.
int Import(std::initializer_list<Stored> passwords) {
  std::vector<TEBOUSER> records(passwords.size());
  std::vector<TEBOUSER *> users;
  std::vector<char *> fields[3];
  for (const Stored &each : passwords) {
    TEBOUSER &user = records[users.size()];
    user.szName = const_cast<char *>(each.name);
    users.push_back(&user);
    const char *const texts[] = {each.hash, each.lm, each.nt};
    for (size_t i = 0; i < 3; i++) fields[i].push_back(const_cast<char *>(texts[i]));
  }
  return TLIBUserImportPasswd(users.data(), fields[0].data(), fields[1].data(), fields[2].data(),
                              static_cast<int>(users.size()));
}

}  // namespace

TEST("passwords that were stored elsewhere are imported, and malformed ones change nothing") {
  PutMachine({"ann", "bob", "eve"});
  PutSpy("user_set");
  // Leaves eve with an account but no smbpasswd line, so even her valid hash can't be imported.
  Shell("sed -i /^eve/d /usr/tebo/etc/private/smbpasswd");
  const std::string none(32, 'X'), nt = "8846F7EAEE8FB117AD06BDD830B7586C";
  const std::string hash = crypt("password", "$y$j9T$saltsaltsalt$");
  const std::string others = Shell("grep -v ^ann /etc/shadow");
  EQUAL(Import({{"Ann", hash.c_str(), none.c_str(), nt.c_str()},
                {"bob", "", none.c_str(), nt.c_str()},
                {"eve", hash.c_str(), none.c_str(), nt.c_str()},
                {"eve", nullptr, none.c_str(), nt.c_str()}}),
        0);
  EQUAL(Shell("grep ^ann /etc/shadow"), "ann:" + hash + ":19000:0:99999:7:::\n");
  EQUAL(Shell("grep ^ann /usr/tebo/etc/private/smbpasswd"),
        "ann:1026:" + none + ":" + nt + ":[U          ]:LCT-00000001:\n");
  EQUAL(Shell("grep -v ^ann /etc/shadow"), others);
  EQUAL(Told("--pre", "NITEMS"), "NITEMS=4 ");
  // Ann alone succeeds, yet the call as a whole gives 0. PASSWORD_CHANGE follows whether a hash
  // was passed, so it is yes for eve's first entry, though that fails with 0x2A00.
  EQUAL(Told("--post", "="),
        "NITEMS=4 PASSWORD_CHANGE_1=yes PASSWORD_CHANGE_2=no PASSWORD_CHANGE_3=yes PASSWORD_CHANGE_4=no RESULT=0 "
        "USER_NAME_1=Ann USER_NAME_2=bob USER_NAME_3=eve USER_NAME_4=eve "
        "USER_OP_RESULT_1=0x0000 USER_OP_RESULT_2=0x2A00 USER_OP_RESULT_3=0x2A00 USER_OP_RESULT_4=0x2A00 ");

  const std::string before = Text("/etc/shadow");
  // Behind a valid hash comes a newline and a root line without a password, which would become a
  // line of its own in shadow.
  const std::string line = hash + "\nroot::0:0:99999:7:::";
  for (const char *bad : {"secret", "", "$6$salt$short", "a:b", line.c_str()})
    EQUAL(Import({{"bob", bad, none.c_str(), nt.c_str()}}), -1);
  EQUAL(Import({{"bob", hash.c_str(), none.c_str(), "8846:F7"}}), -1);
  EQUAL(Text("/etc/shadow"), before);

  // Nobody gets in without a password.
  for (const char *blank : {"31D6CFE0D16AE931B73C59D7E0C089C0", "31d6cfe0d16ae931b73c59d7e0c089c0"}) {
    // The hash must be recognised in capitals and in small letters; the D in the flags is what
    // disables the account.
    EQUAL(Import({{"bob", "!$1$salt$qJH7.N4xYta3aEG/dfqo/0", none.c_str(), blank}}), 0);
    EQUAL(Shell("grep ^bob /usr/tebo/etc/private/smbpasswd | cut -d: -f5"), "[DU         ]\n");
  }
}

TEST("a locked account that is imported gets into no file server until it is unlocked") {
  PutMachine({"ann", "bob"});
  StartFileServer();
  EQUAL(Set({{nullptr, "eve", "other"}}), "0 0000");
  const std::string hash = crypt("password", "$6$saltsalt$"), locked = "!" + hash, none(32, 'X');
  // The NT hash and the password are the same in each call, so a difference in the answer comes
  // from the mark in front of the shadow hash or from the account's state.
  const auto login = [&](const std::string &imported) {
    EQUAL(Import({{"eve", imported.c_str(), none.c_str(), "8846F7EAEE8FB117AD06BDD830B7586C"}}), 0);
    return Shell(
        "smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/data -U eve%password -c ls > /dev/null 2>&1 && echo in || "
        "echo out");
  };
  EQUAL(login(hash), "in\n");
  EQUAL(login(locked), "out\n");
  // A change that passes the locked hash back must not unlock the account by the way.
  EQUAL(Set({{"eve", "eve", locked.c_str()}}), "0 0000");  // something else changes
  EQUAL(login(locked), "out\n");
  EQUAL(login(hash), "in\n");
  Shell("smbpasswd -c /usr/tebo/etc/smb.conf -d eve");
  // Here the file server's own tool disabled eve, and importing an unlocked hash doesn't undo
  // that, unlike the lock by "!" before.
  EQUAL(login(hash), "out\n");
}
