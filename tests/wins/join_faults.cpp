/*
 * Interrupts joins and leaves by kills, refused writes and concurrent work, and checks that the
 * machine ends up wholly as before or wholly changed. Scripts stand in for the domain's tools,
 * PutMember lays down a complete starting state, and Settings turns what counts into one text to
 * compare. Each test calls PutInit and PutDomainTools first and PutMember before a run, since a
 * run leaves its traces in the same files. Forked children play the killed caller, the central
 * management and a download.
 */
#include <tebosdk/domainjoin.h>
#include <tebosdk/servicecfg.h>

#include "base/deadline.h"
#include "base/lock_file.h"
#include "tests/faults.h"
#include "tests/service/services.h"
#include "tests/user/directory_accounts.h"
#include "tests/wins/domain.h"

namespace {

// Tools of a domain that lets everybody in but "eve".
void PutDomainTools() {
  // "ads join" succeeds only if smb.ads has the machine's name at the start of a line, so a join
  // with an incomplete temporary configuration fails. "rpc join" and "setauthuser" do nothing and
  // succeed; whatever isn't listed fails.
  Put("/usr/bin/net",
      "#!/bin/sh\ncase \"$*\" in\n"
      "'ads info'*) echo 'Realm: LAB.TEST' ;;\n"
      "'lookup ldap'*) echo 10.0.0.2:389 ;;\n"
      "'rpc join'*) ;;\n"
      "'ads join'*) grep -q '^netbios name=NAS' /usr/tebo/etc/smb.ads ;;\n"
      "setauthuser*) ;;\n"
      "*) exit 1 ;;\n"
      "esac\n");
  // For any other name the test in brackets is true and the script ends with 0. Eve gets a message
  // and 1, which makes her join fail before the membership is asked for.
  Put("/usr/tebo/sbin/kinit", "#!/bin/sh\n[ $1 != eve@LAB.TEST ] || { echo 'kinit: Go away' >&2; exit 1; }\n");
}

// With keepServices 0 the call also stops and starts the file service, which the test with the
// killed caller needs. The other tests pass 1.
int JoinLab(const char *user, int keepServices) {
  WIN_JOIN_INFO info{};
  info.keepServices = keepServices;
  info.join = 1;
  info.domain = "LAB";
  info.user = user;
  info.password = "secret";
  CopyText(info.controllers, sizeof info.controllers, "10.0.0.2:389,*");
  return TEBOWinJoin1(&info);
}

// The braces leave join at 0, which makes this a leave to the workgroup HOME. User and password
// are empty texts, not null.
int LeaveLab(int keepServices) {
  WIN_JOIN_INFO info{};
  info.keepServices = keepServices;
  info.domain = "HOME";
  info.user = info.password = "";
  return TEBOWinJoin1(&info);
}

// Builds the machine anew as a member of LAB or as one on its own. Configuration, account sources,
// settings and services must agree with each other, as the tests take the result for a consistent
// state.
void PutMember(bool joined) {
  Shell(
      "rm -rf /usr/tebo/etc/teboservice.override /run/teboservice /tmp/running /etc/krb5.conf; "
      "mkdir -p /usr/tebo/etc/private /tmp/running; "
      "find /usr/tebo/etc/private -mindepth 1 -delete");  // the folder stays: the locks of its files belong to it
  Put(kSamba, std::string("[global]\n\tnetbios name=NAS\n") +
                  (joined ? "\tsecurity=ads\n\tworkgroup=LAB\n\trealm=LAB.TEST\n\tpassword server=10.0.0.2\n\tidmap "
                            "config * : range=5000-9000\n"
                          : "\tsecurity=user\n\tworkgroup=HOME\n") +
                  "[data]\n\tpath=/data\n");
  const char *words = joined ? "files winbind ldap" : "files";
  Put(kSwitch, Format("passwd: %s\nshadow: %s\ngroup: %s\n", words, words, words));
  Put(kSettings, joined ? "domainjoined=\"yes\"\n" : "domainjoined=\"no\"\n");
  if (joined) Put(kPrivate + "pdc_ip", "10.0.0.2");
  for (const char *service : {"samba", "nmbd", "winbindd"}) {
    // The file service runs in both states, winbindd only on a member.
    const bool runs = joined || strcmp(service, "winbindd") != 0;
    Put(Format("/usr/tebo/etc/teboservice.d/%s.cfg", service),
        Format("{\"auto_start\": \"%s\", \"init_job_map\": {\"upstart\": [\"%s\"]}}", runs ? "yes" : "no", service));
    // A file in this folder stands for a running service; Settings lists the folder.
    if (runs) Put(Format("/tmp/running/%s", service), "");
  }
}

// All that a user could notice.
std::string Settings() {
  // Sorting makes the order of keys irrelevant. Lines with "wrapping" or "kdc" are left out, so
  // differences there go unnoticed. A leftover smb.ads appears in the text and makes it differ.
  return Shell(
      "cd /usr/tebo/etc; sort smb.conf /etc/teboinfo.conf | grep -v wrapping; cat /etc/nsswitch.conf; "
      "cat private/workgroup private/pdc_ip /etc/krb5.conf 2> /dev/null | grep -v kdc; ls /tmp/running; ls smb.ads 2> "
      "/dev/null || "
      "true");
}

}  // namespace

TEST("whatever interrupts a join or a leave, local users get in, and the next try finds the machine as it was") {
  PutInit();
  PutDomainTools();
  for (const bool joined : {false, true}) {
    PutMember(joined);
    // A run without faults gives the two texts that are allowed later. They must differ, or the
    // comparisons below would prove nothing.
    const std::string before = Settings();
    const auto work = [&] { return (joined ? LeaveLab(1) : JoinLab("ann", 1)) == 0; };
    CHECK(work());
    const std::string after = Settings();
    CHECK(after != before);
    // The run above has changed the machine, so the starting state is laid down again.
    PutMember(joined);
    for (const Fault fault : {kKilled, kRefused}) {
      // So a plain run kills joins and refuses the writes of leaves: for joined false kRefused is
      // skipped, for joined true kKilled. With EVERY_FAULT set all four pairs run.
      if (!getenv("EVERY_FAULT") && (fault == kRefused) != joined) continue;  // a plain run tries half of them
      SpoilEachWrite(
          fault, work,
          [&](bool ended, bool success) {
            // Local accounts come from "files", which must stay the first source at whatever point
            // the work broke off.
            for (const char *file : {"passwd", "shadow", "group"})
              Shell(Format("grep -q '^%s: files' %s", file, kSwitch));
            Shell(Format("grep -q 'path=/data' %s", kSamba));
            // A member without the service that maps accounts refuses local users, too, also after a power cut.
            int runKey;
            EQUAL(TLIBServicecfgRunKeyGet("winbindd", &runKey), 0);
            if (!joined && runKey == TLIB_SERVICE_RUNKEY_DISABLE) EQUAL(TEBOWinsIsJoined(), 0);
            unlink("/usr/tebo/etc/smb.ads");  // where that was refused it stays, without any secret
            if (ended && success) EQUAL(Settings(), after);
            // Eve's join can't succeed, so what it leaves is the machine as it found it after
            // clearing up the interrupted work. That must be one of the two whole states and
            // nothing between.
            EQUAL(JoinLab("eve", 1), -1);
            if (Settings() != after) EQUAL(Settings(), before);
            // Each fault starts from the same state, whatever the last one and its clearing up
            // have left.
            PutMember(joined);
          },
          23);
    }
  }
}

TEST(
    "a join or a leave that is killed while the file service is stopped is taken back at once, and the service runs "
    "again") {
  PutInit();
  PutDomainTools();
  Shell("mv /sbin/initctl /sbin/initctl.real");
  // The wrapper compares its arguments with /tmp/kill and, if they match, kills the process named
  // in /tmp/caller. It removes /tmp/kill first, so this happens once and the same call made while
  // taking things back goes through. In either case the true initctl then runs.
  Put("/sbin/initctl",
      "#!/bin/sh\n[ \"$*\" != \"$(cat /tmp/kill 2> /dev/null)\" ] || { rm /tmp/kill; kill -9 $(cat /tmp/caller); }\n"
      "exec /sbin/initctl.real \"$@\"\n");
  for (const bool joined : {false, true})
    for (const char *call : {"stop nmbd", "start samba"}) {
      PutMember(joined);
      const std::string before = Settings();
      Put("/tmp/kill", call);
      // The work runs in a child, as the kill must not hit the test. The child writes its own
      // number before it starts, so that the wrapper finds it.
      const pid_t child = fork();
      if (child == 0) {
        Put("/tmp/caller", std::to_string(getpid()));
        _exit(joined ? LeaveLab(0) : JoinLab("ann", 0));
      }
      int status = 0;
      waitpid(child, &status, 0);
      // If the child had ended by itself, the wrapper would have missed its call and the rest
      // would test nothing.
      CHECK(WIFSIGNALED(status));
      constexpr char kUnfinished[] = "/usr/tebo/etc/private/.join_unfinished";  // the last thing that goes
      // Waits up to 60 seconds for the file to go. No further join is called here: the taking back
      // has to happen without one.
      for (Deadline end(60); access(kUnfinished, F_OK) == 0;) CHECK(end.Sleep());
      EQUAL(Settings(), before);
    }
}

TEST("who leaves a domain keeps neither its users' homes nor its administrators") {
  PutInit();
  PutDomainTools();
  PutMember(true);
  // The hook copies the list of administrators when the service reloads, so /tmp/served is what
  // the service last saw. If the reload came before the list was rewritten, the comparison below
  // would fail.
  Put("/tmp/hook", "#!/bin/sh\ncp /usr/tebo/etc/extra-admin-KRL /tmp/served\n");
  PutService("ftp", "", nullptr, ", \"is_file_protocol\": \"yes\", \"reload_hook\": \"/tmp/hook\"");
  EQUAL(TLIBServiceStart("ftp", 0), 0);
  PutDirectoryAccounts("enableduserhome");
  EQUAL(LeaveLab(1), 0);
  EQUAL(DirectoryAccounts("enableduserhome"), "no, [1024] [] []");
  Shell("cmp /usr/tebo/etc/extra-admin-KRL /tmp/served");  // who is connected is no administrator any more

#ifdef __x86_64__
  // Central management names others while the list is written.
  PutMember(true);
  PutDirectoryAccounts("enableduserhome");
  pid_t management = 0;
  // Used as a look into the running leave: it returns false each time, so it never gives the sign
  // to kill. When the new list first appears under its temporary name, it forks one child that
  // sets another administrator; a nonzero management keeps it from forking again.
  const auto isTime = [&] {
    if (management || access("/usr/tebo/etc/.extra-admin-KRL.new1", F_OK) != 0) return false;
    management = fork();
    if (management == 0) {
      const uint32_t local[] = {1027, 0};
      _exit(TLIBGroupExtraAdminSet("KRL", local, nullptr, nullptr, nullptr) == 0 ? 0 : 1);
    }
    // Zeroed because with WNOHANG si_pid stays 0 as long as the child hasn't ended.
    siginfo_t ended{};
    // Holds the leave up until the child has ended, but for 3 seconds at most, since the child may
    // itself have to wait for the leave. WNOWAIT keeps the child's status for the waitpid below.
    for (Deadline end(3); waitid(P_PID, static_cast<id_t>(management), &ended, WEXITED | WNOHANG | WNOWAIT) == 0 &&
                          ended.si_pid == 0 && end.Sleep();)
      continue;
    return false;
  };
  KillWhen(isTime, [] { LeaveLab(1); });
  int status;
  EQUAL(waitpid(management, &status, 0), management);
  EQUAL(status, 0);
  // The choice of the management, 1027, must outlast the leave that was writing at the same time.
  EQUAL(DirectoryAccounts("enableduserhome"), "no, [1027] [] []");
#endif
}

TEST("a join ends the download of the old lists, and names that can't be are refused before anything changes") {
  PutInit();
  PutDomainTools();
  PutMember(false);
  const std::string before = Settings();
  char function[64], error[64];
  WIN_JOIN_INFO info{};
  info.user = "ann";
  info.password = "secret";
  // The first number is the join flag. A workgroup can't contain a comma or be empty, and a domain
  // can't bear the machine's own name, which PutMember sets to NAS.
  const std::pair<int, const char *> kBad[] = {{0, "A,B"}, {0, ""}, {1, "NAS"}};
  for (const auto &[join, name] : kBad) {
    info.join = join;
    info.domain = name;
    EQUAL(TEBOWinJoin1(&info), -1);
    EQUAL(ErrWINIState1Get(function, sizeof function, error, sizeof error), 0);
    EQUAL(error, "Invalid workgroup name.");
    EQUAL(Settings(), before);
  }
  // A machine without a setting for domains isn't in one.
  Shell(Format("sed -i /security/d %s", kSamba));
  EQUAL(JoinLab("ann", 1), 0);
  EQUAL(TEBOWinsIsJoined(), 1);
  PutMember(false);
  // A failed join must also put back what it had found about controllers before.
  Put(kPrivate + "kdc_ip", "10.0.0.1:389\n");
  EQUAL(JoinLab("eve", 1), -1);
  EQUAL(Text(kPrivate + "kdc_ip"), "10.0.0.1:389\n");
  for (const char *list : {".db.domain_user", "domain_list", "domain_group_member"}) Put(kPrivate + list, "");
  // The file is opened and locked before the fork, so the child has the descriptor, too. Once the
  // parent resets its own, the child alone keeps the file open, as a running download would.
  Fd held = Open("/tmp/domain_user.pid", O_RDWR | O_CREAT);
  CHECK(SetLock(held, F_WRLCK));
  const pid_t download = fork();
  if (download == 0) pause();
  // In a group of its own the child can be ended together with its group without hitting the test.
  setpgid(download, download);
  Put("/tmp/domain_user.pid", std::to_string(download));
  held.Reset();
  EQUAL(JoinLab("ann", 1), 0);
  EQUAL(TLIBCProcAlive(download), 0);
  // The first two lists have to go and the third stays. All three names contain "domain_", so grep
  // would show any of them.
  EQUAL(Shell("ls -A /usr/tebo/etc/private | grep domain_"), "domain_group_member\n");
}
