/*
 * Takes a machine into a domain and out again, with smbd, nmbd and winbindd running as services
 * and a domain controller started by a script. Each test calls Controller first, then
 * StartFileService, and then reuses one WIN_JOIN_INFO for a failed join, a join and a leave, so
 * later checks rest on the state that earlier ones left. LogsIn asks over the network as a client
 * does, while State reads the outcome that the last attempt recorded.
 */
#include <tebosdk/domainlist.h>

#include "tests/service/services.h"
#include "tests/user/accounts.h"
#include "tests/wins/domain.h"

namespace {

// The file service, with the local user tom.
void StartFileService() {
  // These folders have to be there before the configuration and the jobs that use them are written
  // and started.
  Shell(
      "mkdir -p /etc/init /run/samba /tmp/data /usr/tebo/etc/private; chmod 777 /tmp/data; install "
      "platform/tools/initctl /sbin/initctl");
  Put(kSamba,
      "[global]\n\tsecurity=user\n\tworkgroup=HOME\n\tinterfaces=10.9.0.1/24\n\tbind interfaces only=yes\n"
      "\tlog file=/tmp/samba.log\n\twinbind reconnect delay=1\n[data]\n\tpath=/tmp/data\n\twriteable=yes\n");
  Put(kSettings, "");
  // With -F each daemon stays in the foreground, so init watches the very process that it has
  // started.
  const std::pair<const char *, const char *> kJobs[] = {{"samba", "smbd -F --no-process-group"},
                                                         {"nmbd", "nmbd -F --no-process-group"},
                                                         {"winbindd", "winbindd -F --no-process-group"}};
  for (const auto &[service, command] : kJobs) {
    Put(Format("/etc/init/%s.conf", service), Format("exec %s\n", command));
    PutService(service);
  }
  // smbpasswd -a needs an existing Unix account, so useradd comes first. With -s it reads the
  // password twice from its input.
  Shell("useradd tom; printf 'tompw\\ntompw\\n' | smbpasswd -s -a tom");
  // winbindd gets a job but isn't started here: on a machine outside a domain it has nothing to
  // do.
  EQUAL(TLIBServiceStart("samba", 0), 0);
  EQUAL(TLIBServiceStart("nmbd", 0), 0);
}

// Whether somebody gets in by the network. One who should is waited for: services have just started.
bool LogsIn(const char *account, bool should) {
  // The command at the end needs the share itself, so success proves both the login and access to
  // the data.
  const std::string login = Format("smbclient //10.9.0.1/data -U '%s' -c 'allinfo .' > /tmp/login 2>&1", account);
  // A hundred tries with pauses of 0.1 s give a login at least ten seconds. An expected refusal is
  // judged by the first try, so it means something only after a successful login has shown that
  // the services are up.
  for (int tries = 0; tries < 100; tries++) {
    if (Shell(login + "; echo $?") == "0\n") return true;
    if (!should) return false;
    usleep(100000);
  }
  return false;
}

std::string State() {
  char function[64], error[1024];
  EQUAL(ErrWINIState1Get(function, sizeof function, error, sizeof error), 0);
  return error;
}

}  // namespace

TEST("a company's users get in once the machine is a member of their directory, and only while it is") {
  Controller("lab");
  StartFileService();
  CHECK(LogsIn("NAS\\tom%tompw", true));
  PutSpy("dirsvs_join");
  PutSpy("dirsvs_leave");
  // Kept to compare after the failed join. A missing krb5.conf counts as empty text, so one left
  // behind by the failure would show.
  const std::string services = Text(kSwitch), kerberos = Shell("cat /etc/krb5.conf 2> /dev/null || true");

  WIN_JOIN_INFO info{};
  info.join = 1;
  info.domain = "lab.test";
  info.user = "LAB\\Administrator";
  info.password = "wrong";
  EQUAL(TEBOWinJoin1(&info), -1);
  EQUAL(State(), "Password incorrect while getting initial credentials");
  CHECK(access((kPrivate + "last_join_info").c_str(), F_OK) !=
        0);  // each try more would bring the account nearer its lock
  EQUAL(TEBOWinsIsJoined(), 0);
  EQUAL(Text(kSwitch), services);
  EQUAL(Shell("cat /etc/krb5.conf 2> /dev/null || true"), kerberos);
  CHECK(LogsIn("NAS\\tom%tompw", true));

  // All other fields stay as they were: the failed attempt must not keep the same request from
  // working now.
  info.password = "Passw0rd.1";
  EQUAL(TEBOWinJoin1(&info), 0);
  EQUAL(State(), "success");
  EQUAL(Told("--post", "DOMAIN RESULT TYPE"), "DOMAIN=LAB.TEST RESULT=0 TYPE=domain ");
  CHECK(LogsIn("LAB\\alice%Passw0rd.2", true));
  // Passw0rd.1 is the Administrator's password, so this refusal also shows that passwords aren't
  // mixed up between accounts.
  CHECK(!LogsIn("LAB\\alice%Passw0rd.1", false));
  CHECK(LogsIn("NAS\\tom%tompw", true));
  EQUAL(TEBOWinTestJoin(1), 0);
  // Only alice with her own password is right, with or without the domain. The odd names must be
  // taken literally: "--help" is no option for a tool, and "alice%Passw0rd.2" must not be split at
  // the percent sign into a name and a valid password.
  const struct {
    const char *user, *password;
    int right;
  } kLogins[] = {
      {"alice", "Passw0rd.2", 1},    {"LAB\\alice", "Passw0rd.2", 1}, {"alice", "Passw0rd.1", 0},  {"alice", "", 0},
      {"Administrator", "wrong", 0}, {"LAB\\Administrator", "", 0},   {"nobody", "Passw0rd.2", 0}, {"--help", "x", 0},
      {"LAB\\--help", "x", 0},       {"alice%Passw0rd.2", "x", 0},    {"", "Passw0rd.2", 0}};
  for (const auto &[user, password, right] : kLogins) EQUAL(BlTLIBUserPassDCAuth(user, password), right);
  const std::string controllers = Text(kPrivate + "pdc_ip");
  // A prohibit route makes connections to this address fail at once instead of running into a
  // timeout.
  Shell("ip route add prohibit 10.9.0.9");
  // The unreachable address goes first, so the answer 1 proves that the check moved on to the
  // second line.
  Put(kPrivate + "pdc_ip", "10.9.0.9\n" + controllers);
  EQUAL(BlTLIBUserPassDCAuth("alice", "Passw0rd.2"), 1);  // of two controllers one is gone
  Put(kPrivate + "pdc_ip", controllers);
  char domain[16], user[16], password[16];
  EQUAL(TEBOWinGetWbinfoAuthUser(domain, sizeof domain, user, sizeof user, password, sizeof password), 0);
  // The three buffers hold "LAB", "Administrator" and "Passw0rd.1".
  EQUAL(std::string(domain) + user + password, "LABAdministratorPassw0rd.1");
  // "Administrator" has 13 characters and needs 14 bytes with its end. A buffer of 13 must give an
  // error and not a shortened name.
  EQUAL(TEBOWinGetWbinfoAuthUser(domain, sizeof domain, user, 13, password, sizeof password), -1);

  EQUAL(TEBOWinJoin1(&info), 0);  // the same domain again is no news
  CHECK(access("/run/spy--post", F_OK) != 0);

  Shell("tests/wins/controller away");
  // Without a controller local accounts still get in, and the check of a domain password says no.
  CHECK(LogsIn("NAS\\tom%tompw", true));
  EQUAL(BlTLIBUserPassDCAuth("alice", "Passw0rd.2"), 0);
  Shell("tests/wins/controller back");
  CHECK(LogsIn("LAB\\alice%Passw0rd.2", true));
  // Of all that the join has written only Samba's own store has the password, for root.
  EQUAL(Shell("grep -rl Passw0rd.1 /usr/tebo /etc /var/log /run /var/lib/samba /tmp/*.log | xargs stat -c '%a %n'"),
        "600 /var/lib/samba/private/secrets.tdb\n");

  // To leave, join is 0 and domain names the workgroup to go back to. User and password are still
  // those of the Administrator.
  info.join = 0;
  info.domain = "home";
  EQUAL(TEBOWinJoin1(&info), 0);
  EQUAL(State(), "success");
  // The message names the domain that was left, not the new workgroup.
  EQUAL(Told("--post", "DOMAIN RESULT TYPE"), "DOMAIN=LAB.TEST RESULT=0 TYPE=domain ");
  // Tom's login comes first because it waits for the restarted service; only then does a single
  // refusal of alice count.
  CHECK(LogsIn("NAS\\tom%tompw", true));
  CHECK(!LogsIn("LAB\\alice%Passw0rd.2", false));
  EQUAL(BlTLIBUserPassDCAuth("alice", "Passw0rd.2"), 0);

  // The machine's account goes by a request of its own.
  const auto isKnown = [] {
    // net takes the password from PASSWD in its environment. The account of a machine is its name
    // with a dollar sign, here NAS$.
    return Shell("PASSWD=Passw0rd.1 net rpc user info 'NAS$' -U Administrator -S 10.9.0.2 > /dev/null 2>&1; echo $?") ==
           "0\n";
  };
  constexpr char kBefore[] = "/usr/tebo/etc/smb.conf.bak";
  Shell(
      "sed -i 's/dns_lookup_realm = true/dns_lookup_realm = false/' /etc/krb5.conf");  // this DNS is slow to know nothing
  // Three results are told apart: -1 for a refused password, 0 with the present configuration,
  // which is no longer a member's, and 1 with the backup. Only the last removes the account.
  info.password = "wrong";
  EQUAL(TEBOWinDelMachineAcc(&info, kBefore), -1);
  CHECK(isKnown());
  info.password = "Passw0rd.1";
  EQUAL(TEBOWinDelMachineAcc(&info, kSamba), 0);
  CHECK(isKnown());
  EQUAL(TEBOWinDelMachineAcc(&info, kBefore), 1);
  CHECK(!isKnown());
  EQUAL(TEBOWinJoin1(&info), 0);  // nothing to leave
}

TEST("an older domain is joined when it has no directory") {
  Controller("old");
  StartFileService();
  WIN_JOIN_INFO info{};
  info.join = 1;
  info.domain = "old";
  info.user = "root";
  info.password = "wrong";
  // The whole text is kept, since a failed join must leave the configuration as it was to the
  // byte.
  const std::string samba = Text(kSamba);
  EQUAL(TEBOWinJoin1(&info), -1);
  EQUAL(State(), "join domain fail");
  EQUAL(Text(kSamba), samba);
  info.password = "Passw0rd.1";
  Put(kPrivate + "kdc_ip", "10.9.0.9:389\n");  // an earlier domain's
  EQUAL(TEBOWinJoin1(&info), 0);
  CHECK(access((kPrivate + "kdc_ip").c_str(), F_OK) != 0);
  EQUAL(State(), "success");
  // The machine is a member, but not of a directory: this gives 0 although the test of the
  // membership succeeds.
  EQUAL(TEBOWinADSJoined(), 0);
  EQUAL(TEBOWinTestJoin(0), 0);
  CHECK(LogsIn("OLD\\carl%Passw0rd.2", true));
  CHECK(!LogsIn("OLD\\carl%Passw0rd.1", false));
  EQUAL(BlTLIBUserPassDCAuth("carl", "Passw0rd.2"), 1);
  for (const char *wrong : {"Passw0rd.1", ""}) EQUAL(BlTLIBUserPassDCAuth("carl", wrong), 0);  // the controller's guest
  Put("/etc.defaults/teboinfo.conf", "supporttrustdomain=\"yes\"\n");
  // One list serves for everything: it first holds the domain to fetch and then receives the
  // accounts. It is passed by its address, so a call can replace it, and the pointer to free is
  // the one that is left at the end.
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  TLIBCSzListPush(&names, "OLD");
  // Both kinds, 0 and 1, are fetched before the lists of users and groups are read.
  for (const int type : {0, 1}) EQUAL(TEBOWinGetDomainUGByDomain(type, &names), 0);
  EQUAL(TEBOWinsDomainUserEnum(&names, "OLD"), 2);
  EQUAL(names->items[1], "OLD\\carl");
  EQUAL(TEBOWinsDomainGroupEnum(&names, "OLD"), 0);  // it has none
  TLIBCSzListFree(names);
  info.join = 0;
  info.domain = "HOME";
  EQUAL(TEBOWinJoin1(&info), 0);
  CHECK(LogsIn("NAS\\tom%tompw", true));
  EQUAL(TEBOWinsIsJoined(), 0);
}
