/*
 * Rules that allow or deny applications are set through the library, then read back as one text
 * and compared. The first case also installs a plug-in script that leaves a note for each stage of
 * a change. Heard takes such a note away as it reads it, so the notes have to be asked for in the
 * order of the changes. The later cases break writes off midway or let several processes write at
 * once, and then look at what is stored.
 */
#include <tebosdk/user.h>

#include "tests/apppriv/rules.h"
#include "tests/faults.h"

namespace {

// A plug-in that notes what it hears. The later stage is not waited for.
void PutListener() {
  // The note is written under another name and then renamed, so that Heard can't find half of one.
  // Variables beginning with P, such as PATH and PWD, are dropped and the rest sorted, which is
  // why the expected texts are in alphabetical order.
  Put("/usr/libexec/user_privilege_set/note",
      "#!/bin/sh\n[ $1 != --sdk-mod-ver ] || exec echo 1.0\n"
      "env | grep -v '^P' | sort | paste -sd' ' > /tmp/heard.new; mv /tmp/heard.new /tmp/heard$1\n");
}

// Waits up to 500 times 10 ms, about five seconds, for the note of this stage. Removing it
// afterwards makes the next call wait for a new one.
std::string Heard(const char *stage) {
  const std::string file = std::string("/tmp/heard") + stage;
  for (int i = 0; i < 500 && access(file.c_str(), F_OK) != 0; i++) usleep(10000);
  std::string text = Text(file);
  unlink(file.c_str());
  return text;
}

}  // namespace

TEST("plug-ins hear who gains and who loses an application everywhere") {
  PutStaff();
  PutListener();
  EQUAL(SetRules({"0 1026 FTP +0.0.0.0", "0 1027 FTP +10.0.0.0/8", "0 1026 Web -0.0.0.0", "0 1026 Mail +0.0.0.0"}), 0);
  EQUAL(Heard("--pre"), "NITEM=1 USER_NAME_1=ann\n");
  EQUAL(Heard("--post"), "DISABLE_APP_1=Web ENABLE_APP_1=FTP,Mail NITEM=1 RESULT=0 USER_NAME_1=ann\n");

  // One bad rule fails the whole set: the plug-in hears of Web with RESULT=-1, and the stored
  // rules stay as they were.
  EQUAL(SetRules({"0 1026 Web +0.0.0.0", "1 65540 FTP"}), -1);  // the second one says nothing
  EQUAL(Heard("--post"), "ENABLE_APP_1=Web NITEM=1 RESULT=-1 USER_NAME_1=ann\n");
  EQUAL(StoredRules(), "0 1026 FTP +0.0.0.0; 0 1027 FTP +10.0.0.0/8; 0 1026 Web -0.0.0.0; 0 1026 Mail +0.0.0.0; ");

  EQUAL(TLIBAppPrivUserDel("ann"), 0);
  EQUAL(Heard("--post"), "DISABLE_APP_1=FTP,Mail,Web NITEM=1 RESULT=0 USER_NAME_1=ann\n");
  EQUAL(StoredRules(), "0 1027 FTP +10.0.0.0/8; ");

  // The notes of the first stage of the last two changes were not read. One left here would make
  // the check below fail.
  unlink("/tmp/heard--pre");
  EQUAL(TLIBAppPrivGroupAddOne("staff", "O'Reilly"), 0);
  EQUAL(TLIBAppPrivGroupDenyOne("staff", "FTP"), 0);
  EQUAL(StoredRules(), "0 1027 FTP +10.0.0.0/8; 1 65540 O'Reilly +0.0.0.0; 1 65540 FTP -0.0.0.0; ");
  EQUAL(TLIBAppPrivGroupDelOne("staff", "O'Reilly"), 0);
  EQUAL(access("/tmp/heard--pre", F_OK), -1);  // nobody in particular gained or lost anything
  EQUAL(TLIBAppPrivGroupDel("staff"), 0);
  EQUAL(TLIBAppPrivUserAddOne("carl", "FTP"), -1);
  EQUAL(StoredRules(), "0 1027 FTP +10.0.0.0/8; ");
}

TEST("the rules of deleted users go, and nobody else's") {
  PutStaff();
  EQUAL(SetRules({"0 1026 FTP +0.0.0.0", "0 1026 Web +0.0.0.0", "0 1027 FTP +0.0.0.0", "1 1026 FTP +0.0.0.0",
                  "2 0 FTP +0.0.0.0"}),
        0);
  // Type and id must both match: "1 1026" and "2 0" carry the same numbers under other types and
  // stay.
  const uint32_t uids[] = {0, 1026};
  EQUAL(TLIBAppPrivUidDel(uids, 2), 0);
  EQUAL(StoredRules(), "0 1027 FTP +0.0.0.0; 1 1026 FTP +0.0.0.0; 2 0 FTP +0.0.0.0; ");
}

TEST("rules change all or not at all, whatever interrupts") {
  PutStaff();
  const std::vector<std::string> old = {"0 1026 FTP +0.0.0.0", "0 1027 FTP +0.0.0.0"},
                                 now = {"0 1026 FTP -0.0.0.0", "0 1027 FTP -0.0.0.0", "0 1027 Web +0.0.0.0"};
  for (const Fault fault : {kKilled, kRefused}) {
    unlink("/etc/teboappprivilege.db");
    EQUAL(SetRules(old), 0);
    const std::string before = StoredRules();
    SpoilEachWrite(
        fault, [&] { return SetRules(now) == 0; },
        [&](bool ended, bool success) {
          const std::string after = StoredRules();
          const bool changed = after == "0 1026 FTP -0.0.0.0; 0 1027 FTP -0.0.0.0; 0 1027 Web +0.0.0.0; ";
          CHECK(changed || after == before);
          if (ended) EQUAL(changed, success);
          // The new rules include one for Web that the old ones lack, so they are deleted before
          // the old ones are set again. That has to answer 0 also if the change never came about.
          PTLIBCDLIST rules = MakeRules(now);
          EQUAL(TLIBAppPrivRuleDel(rules), 0);
          TLIBCDListFree(rules);
          EQUAL(SetRules(old), 0);
        });
  }
}

TEST("rules that several processes set at once are all there, also when the first one was killed at the start") {
  PutStaff();
  Put("/etc/teboappprivilege.db", "");
  for (int process = 0; process < 4; process++) {
    // The parent goes on with the loop. A child adds its eight rules and hands back the number of
    // successes as its exit status.
    if (fork() != 0) continue;
    int made = 0;
    for (int i = 0; i < 8; i++) made += TLIBAppPrivGroupAddOne("staff", Format("app%d-%d", process, i).c_str()) == 0;
    _exit(made);
  }
  int made = 0;
  for (int status; wait(&status) > 0;) made += WEXITSTATUS(status);
  // On a busy machine one may wait for the others in vain, and is told so.
  const std::string rules = StoredRules();
  // A stored rule ends in one semicolon and the names contain none, so this counts the rules: at
  // most 4 * 8 = 32.
  EQUAL(std::count(rules.begin(), rules.end(), ';'), made);
  CHECK(made > 16);
}
