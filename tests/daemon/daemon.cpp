#include <sys/wait.h>
#include <tebosdk/firewall.h>

#include "base/change.h"
#include "tests/faults.h"
#include "tests/meanwhile.h"
#include "tests/service/services.h"

namespace {

constexpr char kOptions[] = "/etc/ssh/tebo_sshd_config";

// What telnetd says first: "do tell your terminal".
bool TelnetAnswers() {
  return Shell("bash -c 'exec 3<> /dev/tcp/127.0.0.1/23 && head -c 1 <&3 | od -An -tx1' 2>&1 || true").find("ff") !=
         std::string::npos;
}

}  // namespace

TEST("telnet is open when it is switched on, and no longer") {
  Put("/usr/tebo/etc/rc.d/S03inetd.sh", "#!/bin/sh\nexec /etc/init.d/openbsd-inetd \"$1\" > /dev/null\n");
  Put("/etc/inetd.conf", "telnets stream tcp nowait nobody /bin/true true\n");
  for (int i = 0; i < 2; i++) EQUAL(TEBOServiceActionSet(LEGACY_TELNET, LEGACY_START), 0);
  EQUAL(Shell("cut -f1 /etc/inetd.conf | cut -d' ' -f1"), "telnets\ntelnet\n");
  EQUAL(TEBOServiceStatusGet(LEGACY_TELNET), 1);
  CHECK(TelnetAnswers());
  Shell("bash -c 'exec 3<> /dev/tcp/127.0.0.1/23; cat <&3; touch /tmp/ended' > /dev/null 2>&1 &");
  Shell("until pgrep -x telnetd; do sleep 0.1; done");
  EQUAL(TEBOServiceActionSet(LEGACY_TELNET, LEGACY_STOP), 0);
  Shell("for i in $(seq 100); do [ -e /tmp/ended ] && exit; sleep 0.1; done; exit 1");
  EQUAL(TEBOServiceStatusGet(LEGACY_TELNET), 0);
  EQUAL(Text("/etc/inetd.conf"), "telnets stream tcp nowait nobody /bin/true true\n");
  CHECK(!TelnetAnswers());

  // Nobody waits for the settings while the daemon starts.
  Put("/usr/tebo/etc/rc.d/S03inetd.sh",
      "#!/bin/sh\ntouch /tmp/begun; until [ -e /tmp/go ]; do sleep 0.05; done; exit 1\n");
  const pid_t caller = fork();
  if (caller == 0) _exit(TEBOServiceActionSet(LEGACY_TELNET, LEGACY_START) == 0);
  Shell("until [ -e /tmp/begun ]; do sleep 0.05; done");
  EQUAL(TLIBCFileLock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 1), 0);
  TLIBCFileUnlock(LOCK_TEBOINFO);
  Put("/tmp/go", "");
  int status;
  EQUAL(waitpid(caller, &status, 0), caller);
  EQUAL(status, 0);
  EQUAL(TEBOServiceActionSet(LEGACY_TELNET, LEGACY_START), -1);
  // The next start of the system doesn't open it.
  EQUAL(TEBONetServiceEnable("runtelnet"), 0);
  EQUAL(Text("/etc/inetd.conf"), "telnets stream tcp nowait nobody /bin/true true\n");
  EQUAL(TEBOServiceActionSet(LEGACY_TELNET, LEGACY_STOP), -1);
}

TEST("daemons without a configuration are told what to do, and who did it is the answer") {
  PutInit();
  PutService("httpd-sys");
  PutService("mtu", "", nullptr, ", \"mtu_sensitive\": \"yes\"");
  for (const char *service : {"httpd-sys", "mtu"}) EQUAL(TLIBServiceStart(service, 0), 0);
  for (const char *script : {"S55cupsd", "S11nslcd"})
    Put(Format("/usr/tebo/etc/rc.d/%s.sh", script), "#!/bin/sh\necho nslcd:$1 >> /tmp/done; [ ! -e /tmp/refuse ]\n");
  Put("/tmp/do_recover.chk", "");
  Shell("mkdir -p /run/lock");  // which Apache's own test takes
  Done();
  const struct {
    uint32_t daemons;
    int action, result;
    const char *done;
  } cases[] = {{NET_SERVICE_PRINTER, ACTION_RESTART, 0x800, "S55cupsd:restart "},
               {NET_SERVICE_NSLCD, ACTION_RELOAD, 0, ""},
               {NET_SERVICE_NSLCD, ACTION_START, 0x1000000, "nslcd:start "},
               {NET_SERVICE_HTTPD_SYS, ACTION_STOP, 0, ""},
               {NET_SERVICE_HTTPD_SYS, ACTION_RESTART, 0x200, "-httpd-sys +httpd-sys "},
               {0x200, ACTION_START, 0x40, ""},
               {0x220, ACTION_START, 0, ""},
               {NET_SERVICE_ALL, ACTION_STOP, 0x800, "S55cupsd:stop "},
               {0, ACTION_START, -1, ""},
               {1, 5, -1, ""}};
  for (const auto &each : cases) {
    EQUAL(TLIBNetService(each.daemons, each.action, nullptr), each.result);
    EQUAL(Done(), each.done);
  }
  EQUAL(access("/tmp/do_recover.chk", F_OK), -1);
  Put("/tmp/refuse", "");
  EQUAL(TLIBNetService(NET_SERVICE_NSLCD, ACTION_START, nullptr), 0);
  Done();
  EQUAL(TLIBCFileLock(LOCK_NET_SERVICE | TLIBC_LOCK_EXCLUSIVE, 0), 0);  // another process is at work
  EQUAL(TLIBNetService(NET_SERVICE_PRINTER, ACTION_RESTART, nullptr), -1);
  EQUAL(Done(), "");
  EQUAL(TLIBCFileUnlock(LOCK_NET_SERVICE), 0);

  Put("/usr/libexec/service/hear",
      "#!/bin/sh\n[ \"$1\" = --sdk-mod-ver ] && echo 1.0 && exit\necho \"$1:$SERVICE_MTU_CHANGE:$RESULT\" >> "
      "/tmp/done\n");
  NET_SERVICE_CHANGE_EVENT event = {.changes = NET_CHANGE_MTU};
  EQUAL(TLIBNetService(0, ACTION_RESTART, &event), 0x800);
  EQUAL(Shell("for i in $(seq 100); do grep -q post /tmp/done && break; sleep 0.1; done; cat /tmp/done"),
        "--pre:1:0\n-mtu\n+mtu\nS55cupsd:restart\n--post:1:2048\n");
  EQUAL(TLIBNetService(0, ACTION_STOP, &event), -1);
  event.changes |= NET_CHANGE_HOSTNAME;
  Done();
  EQUAL(TLIBNetService(0, ACTION_RESTART, &event), 0x800);
  CHECK(Done().find("-mtu +mtu ") != std::string::npos);
}

TEST("a new port for ssh leaves the rest of its settings alone") {
  TEBO_SSH_CONF conf = {.port = 2222};
  EQUAL(TEBOServiceSSHConfSet(&conf), 0);
  EQUAL(access(kOptions, F_OK), -1);
  Put(kOptions, "PermitRootLogin no\nport 22\n# Port 1\nAllowUsers ann\nMatch User ann\n  X11Forwarding no\n");
  conf.port = 2223;
  EQUAL(TEBOServiceSSHConfSet(&conf), 0);
  EQUAL(Text(kOptions),
        "Port 2223\nPermitRootLogin no\n# Port 1\nAllowUsers ann\nMatch User ann\n  X11Forwarding no\n");
  Shell("mkdir -p /run/sshd && /usr/sbin/sshd -t -f /etc/ssh/tebo_sshd_config");
  {
    const Meanwhile administrator([] {
      {
        FileChange options(kOptions);
        options.text = "PermitRootLogin yes\nAllowUsers ann\n";
        Put("/tmp/changes", "");
        usleep(300000);
        options.Save();
      }
      pause();
    });
    while (access("/tmp/changes", F_OK) != 0) usleep(1000);
    EQUAL(TEBOServiceSSHConfSet(&conf), 0);
  }
  EQUAL(Text(kOptions), "Port 2223\nPermitRootLogin yes\nAllowUsers ann\n");
  // The firewall goes by the port that the daemon has, also where one of the files can't be replaced.
  const std::string options = Text(kOptions);
  for (const char *file : {kOptions, "/etc/teboinfo.conf"}) {
    Shell(Format("mount --bind %s %s", file, file));
    conf.port = 2224;
    EQUAL(TEBOServiceSSHConfSet(&conf), -1);
    EQUAL(Text(kOptions), options);
    EQUAL(TEBOServiceSSHConfGet(&conf), 0);
    EQUAL(conf.port, 2223);
    Shell(Format("umount %s", file));
  }
  for (const int port : {0, 65536}) EQUAL(TEBOServiceSSHPortSet(port), -1);
  for (const char *port : {"", "65536", "80\"\nrunssh=\"yes"}) EQUAL(TEBOHttpPortSet(port), -1);
  Put("/usr/tebo/sbin/tebofirewalltool", "#!/bin/sh\necho \"$@\" >> /tmp/firewall\n");
  for (int i = 0; i < 2; i++) EQUAL(TEBOHttpPortSet("8080") + TEBOHttpConfigSet(1), 0);
  EQUAL(TEBOServiceSSHConfSet(&conf), 0);
  EQUAL(Text("/tmp/firewall"), "--reload\n");  // it has no rules for the web sites' other ports
  EQUAL(TEBOHTTPSRedirect(2), -1);
}

TEST("sshd listens where the firewall lets its clients in: at the new port, or still at the old one") {
  constexpr char kTool[] = "/usr/tebo/sbin/tebofirewalltool";
  Shell("mkdir -p /run/sshd; ssh-keygen -A");
  const auto listens = [] {
    return Shell(
        "/usr/sbin/sshd -T -f /etc/ssh/tebo_sshd_config | sed -n 's/^listenaddress //p' | sort | tr '\\n' ' '");
  };
  const struct {
    const char *options;
    int port;  // 2200 is saved again
    const char *listens;
  } cases[] = {
      {"ListenAddress 10.0.1.1:2200\n", 2300, "10.0.1.1:2300 "},
      {"listenaddress=\"10.0.1.1:2200\"\nListenAddress '[::1]:22' # ours\nListenAddress ::2\nListenAddress [::3]", 2300,
       "10.0.1.1:2300 [::1]:2300 [::2]:2300 [::3]:2300 "},
      {"Port 2200\nPort=22\nListenAddress 10.0.2.1\nMatch User ann\n X11Forwarding no\n", 2300, "10.0.2.1:2300 "},
      {"ListenAddress 10.0.1.1:2200\nListenAddress 10.0.2.1\n", 2200, "10.0.1.1:2200 10.0.2.1:22 "},
      {"Port 22\nListenAddress 10.0.1.1:23\nListenAddress 10.0.2.1\n", 2200, "10.0.1.1:2200 10.0.2.1:2200 "}};
  for (const auto &each : cases) {
    Put("/etc/teboinfo.conf", "ssh_port=\"2200\"\nrunssh=\"yes\"\n");
    Put(kOptions, each.options);
    TEBO_SSH_CONF conf = {.port = each.port};
    Put(kTool, "#!/bin/sh\ncp /etc/teboinfo.conf /tmp/seen\nexit 1\n");
    EQUAL(TEBOServiceSSHConfSet(&conf), -1);
    EQUAL(Text("/tmp/seen"), Text("/etc/teboinfo.conf"));  // the firewall goes by the old port again
    EQUAL(Text(kOptions) + Text("/etc/teboinfo.conf"),
          each.options + std::string("ssh_port=\"2200\"\nrunssh=\"yes\"\n"));
    Put(kTool, "#!/bin/sh\n");
    EQUAL(TEBOServiceSSHConfSet(&conf), 0);
    EQUAL(listens(), each.listens);
    EQUAL(Text("/etc/teboinfo.conf"), Format("ssh_port=\"%d\"\nrunssh=\"yes\"\n", each.port));
  }

  // Another one waits until the refused port is taken back, and what an administrator writes meanwhile stays.
  Put(kTool,
      "#!/bin/sh\ngrep -q 2666 /etc/teboinfo.conf || exit 0\necho UseDNS no >> /etc/ssh/tebo_sshd_config\n"
      "touch /tmp/asked\nsleep 0.5\nexit 1\n");
  Put(kOptions, "Port 2200\n");
  {
    const Meanwhile other([] {
      TEBO_SSH_CONF conf = {.port = 2666};
      TEBOServiceSSHConfSet(&conf);
      pause();
    });
    while (access("/tmp/asked", F_OK) != 0) usleep(1000);
    EQUAL(TEBOServiceSSHPortSet(2400), 0);
  }
  EQUAL(Text(kOptions), "Port 2200\nUseDNS no\n");
}

TEST("ssh's new port is in both files or in none, and a killed change is completed by the next") {
  const auto set = [] {
    TEBO_SSH_CONF conf = {.port = 2300};
    return TEBOServiceSSHConfSet(&conf) == 0;
  };
  const auto put = [] {
    Put(kOptions, "ListenAddress 10.0.1.1:2200\n");
    Put("/etc/teboinfo.conf", "ssh_port=\"2200\"\n");
  };
  const auto check = [&](bool isNew, const std::string &address) {
    EQUAL(Text(kOptions), isNew ? "Port 2300\nListenAddress " + address + '\n' : "ListenAddress 10.0.1.1:2200\n");
    CHECK(Text("/etc/teboinfo.conf").starts_with(isNew ? "ssh_port=\"2300\"\n" : "ssh_port=\"2200\"\n"));
  };
  put();
  SpoilEachWrite(kRefused, set, [&](bool, bool done) {
    check(done, "10.0.1.1");
    put();
  });
  SpoilEachWrite(
      kKilled, set,
      [&](bool, bool) {
        EQUAL(TLIBCFileSetKeyValue("/etc/teboinfo.conf", "runssh", "yes", nullptr), 1);  // others go on
        Shell("sed -i s/10.0.1.1/10.0.2.1/ /etc/ssh/tebo_sshd_config");
        CHECK(set());
        check(true, "10.0.2.1");
        CHECK(Text("/etc/teboinfo.conf").ends_with("runssh=\"yes\"\n"));
        put();
      },
      2);
}

TEST("the web sites' service pauses with its reasons, and older names lead to services") {
  PutInit();
  PutService("siteport", "");
  EQUAL(TEBOWebService(1), 0);
  EQUAL(TLIBServicecfgInfoFind("siteport", "web", TLIB_SERVICECFG_SHARE), 1);
  EQUAL(TEBOWebService(0), 0);
  EQUAL(TLIBServicecfgInfoFind("siteport", "web", TLIB_SERVICECFG_SHARE), 0);
  EQUAL(Done(), "+siteport -siteport ");
  EQUAL(TLIBServicePauseByReason("siteport", "repair"), 0);
  EQUAL(TEBOWebService(1), 0);
  EQUAL(Done(), "");
  EQUAL(TEBOServiceActionSet(LEGACY_WEB, LEGACY_START), -1);
  EQUAL(TEBOServiceActionSet(LEGACY_PRINTER, 3), -1);
  EQUAL(TEBOServiceInfoGet(LEGACY_SERVICES)->name, nullptr);
  EQUAL(TEBOServiceInfoGet(LEGACY_SERVICES + 1), nullptr);
  EQUAL(TEBOServiceGetByShareName("homes")->name, "userhome");
  EQUAL(TEBOServiceGetByShareName("photo"), nullptr);
}

TEST("single daemons are switched by their scripts and settings") {
  for (const char *script : {"S08snmpd", "S21mysql", "S10UPnPportmap"})
    Put(Format("/usr/tebo/etc/rc.d/%s.sh", script),
        Format("#!/bin/sh\necho %s:$1 >> /tmp/done; [ ! -e /tmp/refuse ]\n", script));
  EQUAL(TEBOSNMPService(ACTION_START), 0);
  EQUAL(TEBOSNMPService(ACTION_RESTART), 0);
  EQUAL(TEBOMySQLService(1), 0);
  EQUAL(TEBONetServiceEnable("runmysql"), 1);
  EQUAL(TEBOMySQLService(0), 0);
  EQUAL(TEBONetServiceEnable("runmysql"), 0);
  EQUAL(TEBOUpnpDaemonAction(ACTION_STOP), 0);  // it doesn't run
  EQUAL(TEBOUpnpDaemonAction(ACTION_START), 1);
  EQUAL(Done(), "S08snmpd:start S21mysql:start S21mysql:stop S10UPnPportmap:restart ");
  Put("/tmp/refuse", "");
  EQUAL(TEBOSNMPService(ACTION_START), -1);
  EQUAL(TEBOSNMPService(ACTION_STOP), 0);
  EQUAL(TEBOMySQLService(2), -1);
  EQUAL(TEBONetServiceEnable("telnet"), -1);

  const char *command =
      "mkdir -p /run/httpd; bash -c 'exec -a %s sh -c \"sleep 100; true\" /etc.defaults/httpd/conf/httpd.conf-sys' "
      "> /dev/null 2>&1 & echo $! > /run/httpd/httpd-sys.pid; sleep 0.5";
  EQUAL(TEBOServiceIsHttpDefaultConf(), 0);
  for (const char *program : {"/usr/bin/other", "/usr/bin/httpd"}) {
    Shell(Format(command, program));
    EQUAL(TEBOServiceIsHttpDefaultConf(), strcmp(program, "/usr/bin/httpd") == 0);
  }
}
