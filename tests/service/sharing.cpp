// Several processes that change services at once.
#include <signal.h>
#include <sys/resource.h>

#include <functional>

#include <tebosdk/servicectl.h>
#include "base/change.h"

#include "base/deadline.h"
#include "tests/forking_thread.h"
#include "tests/service/services.h"

TEST("a job is what its services want, whoever else switches them at the same moment") {
  Shell("mkdir -p /etc/init && install platform/tools/initctl /sbin/initctl");
  Put("/etc/init/httpd.conf", "exec sleep 1000\n");
  for (const char *service : {"web", "photo"}) PutService(service, "", "httpd");
  const auto start = +[](const char *service) { return TLIBServiceStart(service, 0); };
  const auto stop = +[](const char *service) { return TLIBServiceStop(service, 0); };
  const struct {
    int (*before)(const char *), (*one)(const char *), (*other)(const char *);
    const char *otherService;
  } cases[] = {{start, stop, start, "photo"},
               {stop, start, stop, "web"},
               {start, TLIBServiceRestart, stop, "web"},
               {start, stop, start, "web"}};
  for (int round = 0; round < 2; round++)
    for (const auto &each : cases) {
      EQUAL(stop("photo"), 0);
      EQUAL(each.before("web"), 0);
      const pid_t other = fork();
      if (other == 0) {
        each.other(each.otherService);
        _exit(0);
      }
      each.one("web");
      waitpid(other, nullptr, 0);
      const bool isOn = TLIBServiceIsEnabled("web") || TLIBServiceIsEnabled("photo");
      EQUAL(Format("case %td ", &each - cases) + Shell("initctl status httpd | cut -d, -f1"),
            Format("case %td httpd %s\n", &each - cases, isOn ? "start/running" : "stop/waiting"));
      EQUAL(access("/etc/init/httpd.override", F_OK), isOn ? -1 : 0);
    }
}

TEST("a caller may fork in another thread, wait for no child and have closed its standard files") {
  PutInit();
  PutService("web");
  signal(SIGCHLD, SIG_IGN);
  const Fd own(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 10));
  for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(fd);
  std::string results;
  std::optional<ForkingThread> forker(std::in_place);
  for (int i = 0; i < 5; i++)
    for (const auto change : {+[] { return TLIBServiceStart("web", 0); }, +[] { return TLIBServiceStop("web", 0); }})
      results += std::to_string(change());
  forker.reset();
  dup2(own.Get(), STDOUT_FILENO);
  EQUAL(results, "0000000000");
}

TEST("a caller with hardly a descriptor left is served or refused, and nothing is half done") {
  PutInit();
  PutService("db");
  PutService("web", "\"db\"");
  const struct {
    int (*change)();
    const char *done;
  } cases[] = {{[] { return TLIBServiceStart("web", 1); }, "+db +web "},
               {[] { return TLIBServiceRestart("web"); }, "-web +web "},
               {[] { return TLIBServiceStop("db", 1); }, "-web -db "}};
  for (const auto &each : cases)
    for (int left = 0, status = -1; status != 0; left++) {
      CHECK(left < 40);
      const pid_t caller = fork();
      if (caller == 0) {
        const rlimit few = {static_cast<rlim_t>(Open("/dev/null", O_RDONLY).Get() + left), 1024};
        setrlimit(RLIMIT_NOFILE, &few);
        _exit(each.change() == 0 ? 0 : 1);
      }
      EQUAL(waitpid(caller, &status, 0), caller);
      CHECK(WIFEXITED(status));
      EQUAL(Done(), status == 0 ? each.done : "");
    }
}

// Two calls, the second of which comes while the first one is at work; what the first one gave.
template <class First, class Moment, class Second>
static int CallMeanwhile(const First &first, const Moment &isTime, const Second &second) {
  const pid_t other = fork();
  if (other == 0) _exit(first() == 0 ? 0 : 1);
  for (Deadline end(60); !isTime();) CHECK(end.Sleep());
  second();
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  return WIFEXITED(status) && WEXITSTATUS(status) == 0 ? 0 : -1;
}

TEST("a service with hooks is what the last one wanted who switched it while another hook was at work") {
  PutInit();
  Put("/tmp/hook", R"sh(#!/bin/sh
keys() { cat /usr/tebo/etc/teboservice.override/ftp.cfg /run/teboservice/service/ftp.cfg | grep -o '"\(auto_start\|pause\)":[^,]*'; }
if rm /tmp/first; then
  old=$(keys)
  touch /tmp/busy
  for i in $(seq 600); do [ "$(keys)" = "$old" ] || break; sleep 0.1; done
  sleep 0.5
fi
[ $1 = stop ] && exec rm -f /tmp/running/ftp
touch /tmp/running/ftp
)sh");
  const auto start = +[] { return TLIBServiceStart("ftp", 0); };
  const auto stop = +[] { return TLIBServiceStop("ftp", 0); };
  const auto pause = +[] { return TLIBServicePause("ftp"); };
  const auto restart = +[] { return TLIBServiceRestart("ftp"); };
  const auto restartAll = +[] { return TLIBServiceTypeRestart(SERVICE_TYPE_IP_SENSITIVE); };
  using Hooks = std::vector<const char *>;
  const Hooks all = {"start", "stop", "restart"};
  const struct {
    Hooks hooks;
    int (*before)(), (*first)(), result, (*second)();
    bool isOn;
  } cases[] = {{all, stop, start, -1, stop, false},
               {all, start, stop, 0, start, true},
               {all, start, pause, 0, start, true},
               {all, start, restart, -1, stop, false},
               {all, start, restartAll, 0, pause, false},
               {{"start"}, stop, start, -1, stop, false},  // the second one acts on the job
               {{"stop"}, start, stop, 0, start, true}};
  for (const auto &each : cases) {
    std::string settings = ", \"ip_sensitive\": \"yes\"";
    for (const char *hook : each.hooks) settings += Format(", \"%s_hook\": \"/tmp/hook\"", hook);
    PutService("ftp", "", nullptr, settings.c_str());
    EQUAL(each.before(), 0);
    Shell("rm -f /tmp/busy && touch /tmp/first");
    const int result = CallMeanwhile(
        each.first, [] { return access("/tmp/busy", F_OK) == 0; }, [&] { EQUAL(each.second(), 0); });
    int runKey;
    EQUAL(TLIBServicecfgRunKeyGet("ftp", &runKey), 0);
    const auto describe = [&](int first, bool isOn, bool isUp, bool comesBack) {
      return Format("case %td: %d, on %d, up %d, comes back %d", &each - cases, first, isOn, isUp, comesBack);
    };
    EQUAL(describe(result, runKey == TLIB_SERVICE_RUNKEY_ENABLE, access("/tmp/running/ftp", F_OK) == 0,
                   access("/etc/init/ftp.override", F_OK) != 0),
          describe(each.result, each.isOn, each.isOn, each.isOn));
  }
}

TEST("a hook doesn't run when another caller has decided otherwise before its turn") {
  PutInit();
  Put("/tmp/hook", "#!/bin/sh\necho $1 >> /tmp/hooks\n");
  PutService("ftp", "", nullptr, ", \"start_hook\": \"/tmp/hook\", \"stop_hook\": \"/tmp/hook\"");
  std::optional<ChangeLock> turn(std::in_place, "/run/teboservice.ftp.hook", 0);
  EQUAL(turn->Code(), 0);
  const auto isOn = [] { return TLIBServiceIsEnabled("ftp") == 1; };
  const auto stop = [&] {
    const auto end = [&] { turn.reset(); };
    EQUAL(CallMeanwhile([] { return TLIBServiceStop("ftp", 0); }, [&] { return !isOn(); }, end), 0);
  };
  EQUAL(CallMeanwhile([] { return TLIBServiceStart("ftp", 0); }, isOn, stop), -1);
  EQUAL(Text("/tmp/hooks"), "stop\n");
}

// This program, called by a hook to do what its test does with INSIDE.
static std::string CallInside(const char *what, const char *name) {
  return Format("cd %s; INSIDE=%s %s '%s'", std::string(Trim(Shell("pwd"))).c_str(), what, CaseCommand().c_str(), name);
}

TEST("a hook may act on its own service, and so may those of others that it calls") {
  constexpr char kName[] =
      "service/sharing: a hook may act on its own service, and so may those of others that it calls";
  if (const char *inside = getenv("INSIDE")) {
    const bool isOuter = strcmp(inside, "outer") == 0;
    _exit(TLIBServiceReload("ftp") == 0 && (!isOuter || TLIBServiceRestart("db") == 0) ? 0 : 1);
  }
  PutInit();
  Put("/tmp/hook", "#!/bin/sh\n[ $1 = reload ] && { echo >> /tmp/reread; exit; }\n" + CallInside("outer", kName));
  Put("/tmp/inner", "#!/bin/sh\n" + CallInside("inner", kName));
  PutService("ftp", "", nullptr, ", \"restart_hook\": \"/tmp/hook\", \"reload_hook\": \"/tmp/hook\"");
  PutService("db", "", nullptr, ", \"restart_hook\": \"/tmp/inner\"");
  for (const char *service : {"ftp", "db"}) EQUAL(TLIBServiceStart(service, 0), 0);
  const Deadline end(60);  // as long as one that hangs holds others up
  EQUAL(TLIBServiceRestart("ftp"), 0);
  CHECK(!end.IsOver());
  EQUAL(Text("/tmp/reread"), "\n\n");
}

TEST("the script of a job may pause its service, whoever waits for the job") {
  constexpr char kName[] = "service/sharing: the script of a job may pause its service, whoever waits for the job";
  if (getenv("INSIDE")) _exit(TLIBServicePauseByReason("db", "no-volume") == 0 ? 0 : 1);
  Shell("mkdir -p /etc/init && install platform/tools/initctl /sbin/initctl");
  Put("/etc/init/db.conf", "pre-start script\n[ ! -e /tmp/away ] || {\n" + CallInside("", kName) +
                               "\necho paused >> /tmp/done\n}\nend script\nexec sleep 1000\n");
  Put("/etc/init/photo.conf", "exec sleep 1000\n");
  PutService("db", "", nullptr, ", \"ip_sensitive\": \"yes\"");
  PutService("photo", "\"db\"", nullptr, ", \"ip_sensitive\": \"yes\"");
  const struct {
    int (*start)();
  } cases[] = {{[] { return TLIBServiceStart("db", 0); }},
               {[] { return TLIBServiceTypeRestart(SERVICE_TYPE_IP_SENSITIVE); }},  // has locked both jobs
               {[] { return TLIBServicectlStart("db", SERVICE_JOB_UPSTART); }}};    // as the system does
  for (const auto &each : cases) {
    unlink("/tmp/away");
    EQUAL(TLIBServiceResumeByReason("db", "no-volume"), 0);
    EQUAL(TLIBServiceStart("photo", 1), 0);
    if (&each != &cases[1]) Shell("initctl stop db");
    Put("/tmp/away", "");
    EQUAL(each.start(), -1);
    EQUAL(Done(), "paused ");
    int status;
    EQUAL(TLIBServiceStatusGet("db", &status), 0);
    EQUAL(status, SERVICE_STATUS_PAUSED);
    EQUAL(Shell("initctl list"), "db stop/waiting\nphoto stop/waiting\n");
    EQUAL(access("/etc/init/photo.override", F_OK), 0);
  }
}

TEST("the script of a job may stop a service whose hook stops the one of the job") {
  constexpr char kName[] =
      "service/sharing: the script of a job may stop a service whose hook stops the one of the job";
  if (const char *inside = getenv("INSIDE")) _exit(TLIBServiceStop(inside, 1) == 0 ? 0 : 1);
  Shell("mkdir -p /etc/init && install platform/tools/initctl /sbin/initctl");
  Put("/etc/init/db.conf", "pre-start script\n" + CallInside("web", kName) + "\nend script\nexec sleep 1000\n");
  Put("/tmp/hook", "#!/bin/sh\n" + CallInside("db", kName) + "\necho $? >> /tmp/done\n");
  PutService("db");
  PutService("web", "", nullptr, ", \"start_hook\": \"/bin/true\", \"stop_hook\": \"/tmp/hook\"");
  EQUAL(TLIBServiceStart("web", 0), 0);
  const Deadline end(60);
  EQUAL(TLIBServiceStart("db", 0), -1);
  CHECK(!end.IsOver());
  EQUAL(Done(), "0 ");
  EQUAL(Shell("initctl list"), "db stop/waiting\n");
}

TEST("a service is what its own hook or its daemon wanted last") {
  constexpr char kName[] = "service/sharing: a service is what its own hook or its daemon wanted last";
  if (const char *inside = getenv("INSIDE")) {
    const std::string_view what = inside;
    for (Deadline end(60); what == "daemon" && access("/tmp/busy", F_OK) != 0;) CHECK(end.Sleep());
    const int result = what == "stop" ? TLIBServiceStop("ftp", 0) : TLIBServiceStart("ftp", 0);
    Put("/tmp/result", std::to_string(result));
    _exit(0);
  }
  PutInit();
  const auto start = +[] { return TLIBServiceStart("ftp", 0); };
  const auto stop = +[] { return TLIBServiceStop("ftp", 0); };
  const struct {
    int (*before)(), (*change)();
    std::string first;  // what the hook does before it acts
    bool isOn;
  } cases[] = {{stop, start, CallInside("stop", kName), false},
               {start, stop, CallInside("start", kName), true},
               {stop, start, "(" + CallInside("daemon", kName) + ") > /dev/null 2>&1 &", true}};
  Put("/tmp/hook", R"sh(#!/bin/sh
if mv /tmp/first /tmp/now; then
  sh /tmp/now
elif [ $1 = stop ]; then
  touch /tmp/stopping /tmp/busy
  sleep 1
  rm /tmp/stopping
elif [ -e /tmp/stopping ]; then
  touch /tmp/beside
fi
[ $1 = stop ] && exec rm -f /tmp/running/ftp
touch /tmp/running/ftp
)sh");
  PutService("ftp", "", nullptr, ", \"start_hook\": \"/tmp/hook\", \"stop_hook\": \"/tmp/hook\"");
  for (const auto &each : cases) {
    EQUAL(each.before(), 0);
    Put("/tmp/first", each.first);
    Shell("rm -f /tmp/busy /tmp/result");
    each.change();
    if (&each == &cases[2]) EQUAL(stop(), 0);  // beside which the daemon starts its service
    for (Deadline end(60); access("/tmp/result", F_OK) != 0;) CHECK(end.Sleep());
    const auto describe = [&](bool isOn, bool isUp, bool comesBack) {
      return Format("case %td: on %d, up %d, comes back %d", &each - cases, isOn, isUp, comesBack);
    };
    EQUAL(describe(TLIBServiceIsEnabled("ftp") == 1, access("/tmp/running/ftp", F_OK) == 0,
                   access("/etc/init/ftp.override", F_OK) != 0),
          describe(each.isOn, each.isOn, each.isOn));
  }
  CHECK(access("/tmp/beside", F_OK) != 0);  // what a daemon wants waits for the hook
}

TEST("what pauses, resumes or restarts many services doesn't undo that one of them was switched off meanwhile") {
  PutInit();
  Put("/tmp/hook", "#!/bin/sh\ntouch /tmp/begun\n");
  constexpr char kType[] = ", \"ip_sensitive\": \"yes\"";
  PutService("db", "", nullptr, kType);
  PutService("web", "\"db\"", nullptr, kType);
  PutService("zoo", "", nullptr, Format("%s, \"restart_hook\": \"/tmp/hook\"", kType).c_str());
  const auto isNow = [](int wanted) {
    int runKey;
    return TLIBServicecfgRunKeyGet("db", &runKey) == 0 && runKey == wanted;
  };
  const struct {
    int (*before)(const char *), (*change)();
    std::function<bool()> isHeldUp;  // at the first service's job
  } cases[] = {
      {nullptr, [] { return TLIBServicePauseAllByReason("upgrade", nullptr, 0); },
       [=] { return isNow(TLIB_SERVICE_RUNKEY_PAUSE); }},
      {TLIBServicePause, [] { return TLIBServiceResume("web"); }, [=] { return isNow(TLIB_SERVICE_RUNKEY_ENABLE); }},
      {nullptr, [] { return TLIBServiceTypeRestart(SERVICE_TYPE_IP_SENSITIVE); },
       [] { return access("/tmp/begun", F_OK) == 0; }}};
  for (const auto &each : cases) {
    Shell("rm -rf /run/teboservice");
    for (const char *service : {"web", "zoo"}) EQUAL(TLIBServiceStart(service, 1), 0);
    if (each.before) EQUAL(each.before("db"), 0);
    std::optional<ChangeLock> lock(std::in_place, "/run/teboservice.db", 0);
    EQUAL(lock->Code(), 0);
    const int result = CallMeanwhile(each.change, each.isHeldUp, [&] {
      EQUAL(TLIBServiceStop("web", 0), 0);
      lock.reset();
    });
    EQUAL(result, 0);
    EQUAL(TLIBServiceIsEnabled("web"), 0);
    CHECK(access("/tmp/running/web", F_OK) != 0 && access("/etc/init/web.override", F_OK) == 0);
  }
}

TEST("who asks for a change whose process is killed hears of it when its tools have ended, too") {
  PutInit();
  Put("/tmp/hook",
      "#!/bin/sh\n[ -e /tmp/ended ] && exit\nread -r _ _ _ _ _ session _ < /proc/$$/stat\nkill -s KILL $session\n"
      "sleep 1\ntouch /tmp/ended\n");
  PutService("ftp", "", nullptr, ", \"stop_hook\": \"/tmp/hook\"");
  EQUAL(TLIBServiceStart("ftp", 0), 0);
  EQUAL(TLIBServiceStop("ftp", 0), -1);
  EQUAL(access("/tmp/ended", F_OK), 0);
  EQUAL(TLIBServiceStop("ftp", 0), 0);
}

TEST("services of a type restart while another one restarts that shares their jobs") {
  PutInit();
  PutService("dns", "", "b", ", \"ip_sensitive\": \"yes\"");
  PutService("nfs", "", "a", ", \"ip_sensitive\": \"yes\", \"restart_hook\": \"/bin/true\"");
  PutService("web", "", "a\", \"b");
  for (const char *service : {"dns", "nfs", "web"}) EQUAL(TLIBServiceStart(service, 0), 0);
  Done();
  alarm(60);
  const int result =
      CallMeanwhile([] { return TLIBServiceTypeRestart(SERVICE_TYPE_IP_SENSITIVE); },
                    [] { return access("/tmp/done", F_OK) == 0; }, [] { EQUAL(TLIBServiceRestart("web"), 0); });
  EQUAL(result, 0);
}
