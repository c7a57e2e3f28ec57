// Several processes that change services at once.
#include <sys/resource.h>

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
