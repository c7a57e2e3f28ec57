/*
 * Tries real logins after each change of an account, through PAM, Samba and SSH, instead of
 * looking at the stored files alone. Accounts are changed with Set and Delete, and outside
 * programs then report whether a name and password are taken. The servers have to run before the
 * first login, and Samba may take a while to see that an account has ended, so that check waits. A
 * login under an old name, an old password or a deleted account has to fail.
 */
#include "base/deadline.h"
#include "tests/user/file_server.h"

namespace {

// The exit status of the command becomes the word yes or no, since Shell hands back output. User
// and password stand between single quotes, so neither may contain one. For PAM, acct_mgmt follows
// authenticate, so an ended account fails even with the right password.
bool CanLogIn(const std::string &service, const std::string &user, const std::string &password) {
  const std::string command =
      service == "smb" ? "smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/data -U '" + user + '%' + password + "' -c ls"
                       : "echo '" + password + "' | pamtester nas '" + user + "' authenticate acct_mgmt";
  return Shell("(" + command + ") > /tmp/said 2>&1 && echo yes || echo no") == "yes\n";
}

}  // namespace

TEST("a user logs in with his password, and not when he has another, none, an ended account or no account any more") {
  PutMachine({});
  // The option nodelay spares the pause that pam_unix makes after a wrong password.
  Put("/etc/pam.d/nas", "auth required pam_unix.so nodelay\naccount required pam_unix.so\n");
  StartFileServer();
  const char *name = "Jörg Ö", *renamed = "george";
  // Both ways give "pam smb", none gives an empty text, and PAM alone would give "pam " with its
  // blank, so a failed check shows which one differs.
  const auto logins = [](const std::string &user, const std::string &password) {
    return std::string(CanLogIn("pam", user, password) ? "pam " : "") + (CanLogIn("smb", user, password) ? "smb" : "");
  };
  EQUAL(Set({{nullptr, name}}), "0 0000");
  EQUAL(logins(name, "secret"), "pam smb");
  EQUAL(logins(name, "wrong"), "");
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserGet(name, &user), 0);
  // Handing the stored hash back as the password keeps the password while other fields change. It
  // is copied because the structure is freed at once.
  const std::string hash = user->szPasswd;
  TEBOUserFree(user);
  // The last day is counted in days since 1970, hence the division by 86400 seconds. Two days to
  // either side leave room for midnight passing during the test.
  const int today = static_cast<int>(time(nullptr) / 86400);
  EQUAL(Set({{name, name, hash.c_str(), today - 2}}), "0 0000");
  const auto expectShutOut = [&] {  // soon: the file server reads its settings again
    // It tries until both logins fail or the 30 seconds are over. The check after the loop then
    // reports a login that still works.
    for (Deadline end(30); !logins(name, "secret").empty() && end.Sleep();) {
    }
    EQUAL(logins(name, "secret"), "");
  };
  expectShutOut();
  // His last day passes after the last change.
  EQUAL(Set({{name, name, hash.c_str(), today + 2}}), "0 0000");
  EQUAL(logins(name, "secret"), "pam smb");
  // chage writes the shadow file without passing through Set, so Samba has to learn of the ended
  // account by another way.
  Shell(Format("chage -E %d '%s'", today - 2, name));
  expectShutOut();
  // Leaving out the last day lifts the end that chage has set, so the renamed user gets in again.
  EQUAL(Set({{name, renamed, hash.c_str()}}), "0 0000");
  EQUAL(logins(renamed, "secret"), "pam smb");
  EQUAL(logins(name, "secret"), "");
  EQUAL(Set({{renamed, renamed, "new one"}}), "0 0000");
  EQUAL(logins(renamed, "secret"), "");
  EQUAL(logins(renamed, "new one"), "pam smb");
  EQUAL(Set({{renamed, renamed, nullptr}}), "0 0000");
  EQUAL(logins(renamed, "new one"), "");
  EQUAL(CanLogIn("smb", renamed, ""), false);

  // He is connected when he is deleted.
  EQUAL(Set({{renamed, renamed, "again"}}), "0 0000");
  // The sleeping program holds the input of smbclient open, which keeps the connection alive until
  // the user is deleted.
  Shell("sleep 60 | smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/data -U 'george%again' > /dev/null 2>&1 &");
  // Asks up to 50 times, a tenth of a second apart, and returns the last count, right or not. grep
  // fails when it counts 0, hence the "|| true".
  const auto connections = [](const char *wanted) {
    std::string count;
    for (int i = 0; i < 50 && count != wanted; i++, usleep(100'000))
      count = Shell("smbstatus -s /usr/tebo/etc/smb.conf -b --json | grep -c '\"uid\"' || true");
    return count;
  };
  EQUAL(connections("1\n"), "1\n");
  EQUAL(Delete({renamed}), "0 0000");
  EQUAL(connections("0\n"), "0\n");
  EQUAL(logins(renamed, "again"), "");
}

TEST("administrators log in over SSH under their names of the moment, each to his own home, and nobody else does") {
  PutMachine({"ann"});
  PutHomes();
  Put("/etc/passwd",
      Text("/etc/passwd") + "sshd:x:105:65534::/run/sshd:/usr/sbin/nologin\nnobody:x:65534:65534::/:/sbin/nologin\n");
  // ssh runs this program to get the password, as the test has no terminal to type at.
  Put("/tmp/password", "#!/bin/sh\necho secret\n");
  Shell(
      "install -d -m 700 -o 1026 /volume1/homes/ann; mkdir -p /run/sshd; ssh-keygen -q -t ed25519 -N '' -f /tmp/key; "
      "/usr/sbin/sshd -f /dev/null -o UsePAM=yes -p 2222 -h /tmp/key");
  // The word "in" marks the line to keep among whatever else the server prints; a refused login
  // leaves an empty text. With pwd -P the real folder is shown even if the home is reached through
  // a link.
  const auto home = [](const std::string &name) {
    return Shell(
        Format("SSH_ASKPASS=/tmp/password SSH_ASKPASS_REQUIRE=force timeout 60 ssh -F /dev/null -p 2222 -o "
               "StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null -o NumberOfPasswordPrompts=1 %s@127.0.0.1 "
               "'echo in $(pwd -P)' "
               "< /dev/null 2> /tmp/said | grep ^in || true",
               name.c_str()));
  };
  EQUAL(Set({{"ann", "ann"}}), "0 0000");
  EQUAL(home("ann"), "in /volume1/homes/ann\n");
  // In one call ann becomes eva and a new ann takes the freed name. The home moves along with eva,
  // and the new ann must not inherit the right to log in.
  EQUAL(Set({{"ann", "eva"}, {nullptr, "ann"}}), "0 0000 0000");
  EQUAL(TLIBUserRefreshShells(), 0);
  EQUAL(home("eva"), "in /volume1/homes/eva\n");
  EQUAL(home("ann"), "");
  EQUAL(Delete({"eva"}), "0 0000");
  EQUAL(home("eva"), "");
}

TEST("whatever password is set without a complaint opens everything") {
  PutMachine({});
  Put("/etc/pam.d/nas", "auth required pam_unix.so nodelay\naccount required pam_unix.so\n");
  StartFileServer();
  EQUAL(Set({{nullptr, "ann"}}), "0 0000");
  std::string longest, longer;
  // Gives 64 times x and 63 times ö, that is 127 characters but 190 bytes in UTF-8. This one is
  // taken and one more character is refused, so the limit goes by characters and not by bytes.
  for (int i = 0; i < 127; i++) longest += i % 2 ? "ö" : "x";
  longer = longest + "x";
  const struct {
    const char *password;
    bool isTaken;
  } cases[] = {{"$Summer$2026$my-new-long-pass-phrase_for_home", true},
               {"$6$Summer$2026$my/new/long/pass/phrase", true},
               {longest.c_str(), true},
               {longer.c_str(), false}};
  for (const auto &[password, isTaken] : cases) {
    EQUAL(Set({{"ann", "ann", password}}), isTaken ? "0 0000" : "-1 0D00");
    EQUAL(CanLogIn("pam", "ann", password), isTaken);
    EQUAL(CanLogIn("smb", "ann", password), isTaken);
  }
  // A field without a hash says nothing about Samba's password.
  const std::string smb = "/usr/tebo/etc/private/smbpasswd";
  Shell("sed -i 's/^ann:[^:]*/ann:/' /etc/shadow");
  const std::string before = Text(smb);
  EQUAL(Set({{"ann", "ann", ""}}), "0 0000");
  EQUAL(Text(smb), before);
}
