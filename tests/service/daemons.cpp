// Real daemons, each run by a job of the init daemon's.
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/deadline.h"
#include "tests/service/services.h"

namespace {

// What Live needs to know about a daemon. Where settings is null there is no file to spoil, and
// Live leaves out that part.
struct Daemon {
  const char *job, *command;     // a script
  const char *settings, *fault;  // a file, and a line that it can't have
  int port;
};

// The tests below pick their entry by its index, so the order matters.
constexpr Daemon kDaemons[] = {
    {"sshd", "exec /usr/sbin/sshd -D -f /etc/ssh/tebo_sshd_config", "/etc/ssh/tebo_sshd_config", "Port none", 22},
    {"httpd-user",
     ". /etc/apache2/envvars\nexport APACHE_PID_FILE=/run/httpd/httpd-user.pid\nmkdir -p $APACHE_RUN_DIR\n"
     "exec apache2 -f /etc/apache2/own.conf -k start",
     "/etc/apache2/own.conf", "Listen none", 80},
    {"php-fpm", "exec /usr/sbin/php-fpm -F", "/etc/php/8.2/fpm/pool.d/www.conf", "pm = none", 9000},
    {"cupsd", "exec /usr/sbin/cupsd -f", "/etc/cups/cupsd.conf", "<Location>", 631},
    {"inetd", "exec /usr/sbin/inetd -i", nullptr, nullptr, 23}};

void PutDaemon(const Daemon &daemon) {
  Shell(
      "mkdir -p /run/sshd /run/cups /run/httpd /run/php-fpm /run/lock && install platform/tools/initctl /sbin/initctl");
  // apache2 -k start forks and leaves, so the init daemon has to be told to follow the child. The
  // others stay in the foreground.
  const bool forks = strcmp(daemon.job, "httpd-user") == 0;
  Put(Format("/etc/init/%s.conf", daemon.job),
      Format("%sscript\n%s\nend script\n", forks ? "expect fork\n" : "", daemon.command));
  PutService(daemon.job);
}

// Tries at least once, also with 0 seconds, which asks whether the port is open right now.
bool Answers(int port, int seconds = 5) {
  sockaddr_in address{
      .sin_family = AF_INET, .sin_port = htons(static_cast<uint16_t>(port)), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  for (Deadline end(seconds);;) {
    // Each try takes a new socket, because one whose connect has failed can't be relied on for
    // another.
    const Fd client(socket(AF_INET, SOCK_STREAM, 0));
    if (connect(client.Get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0) return true;
    if (!end.Sleep()) return false;
  }
}

// As the kernel does with one that needs too much memory.
void KillDaemon(const char *job) { Shell(Format("kill -s KILL -- -$(initctl status %s | grep -o '[0-9]*$')", job)); }

// Leads one daemon through its life: start, reload and restart, faulty settings, a violent end and
// a pause. The settings file must exist before, and the service is left paused.
void Live(const Daemon &daemon) {
  PutDaemon(daemon);
  const char *name = daemon.job;
  EQUAL(TLIBServiceStart(name, 0), 0);
  CHECK(Answers(daemon.port));
  for (const auto call : {TLIBServiceReload, TLIBServiceRestart, TLIBServiceReload}) {
    EQUAL(call(name), 0);
    EQUAL(TLIBServiceIsRunning(name), 1);
    CHECK(Answers(daemon.port));
  }
  if (daemon.settings) {
    const std::string settings = Text(daemon.settings);
    Put(daemon.settings, settings + daemon.fault + '\n');
    // Both must find the fault before they touch the running process, so the old one goes on
    // answering.
    for (const auto call : {TLIBServiceReload, TLIBServiceRestart}) EQUAL(call(name), -1);
    CHECK(Answers(daemon.port));
    EQUAL(TLIBServiceStop(name, 0), 0);
    // Once it is stopped there is no old process to fall back on, so the same fault now makes the
    // start fail and nothing may run.
    EQUAL(TLIBServiceStart(name, 0), -1);
    EQUAL(TLIBServiceIsRunning(name), 0);
    Put(daemon.settings, settings);
    EQUAL(TLIBServiceStart(name, 0), 0);
  }
  KillDaemon(name);
  int status = 0;
  // The init daemon learns of the death a moment later, so the status is polled for up to five
  // seconds.
  for (Deadline end(5); status != SERVICE_STATUS_STOPPED && end.Sleep();) EQUAL(TLIBServiceStatusGet(name, &status), 0);
  EQUAL(status, SERVICE_STATUS_STOPPED);
  EQUAL(TLIBServiceStart(name, 0), 0);
  CHECK(Answers(daemon.port));
  EQUAL(TLIBServicePause(name), 0);
  // No waiting here: when the pause returns, the port must already be closed.
  CHECK(!Answers(daemon.port, 0));
}

}  // namespace

TEST("sshd lives by its service") {
  Put("/etc/ssh/tebo_sshd_config", "PermitRootLogin no\n");
  Live(kDaemons[0]);
}

TEST("Apache lives by its service, and one that a reload ends is no success") {
  const Daemon &apache = kDaemons[1];
  Shell("cp /etc/apache2/apache2.conf /etc/apache2/own.conf");
  Live(apache);
  // Live has left the service paused, and a reload needs it running.
  EQUAL(TLIBServiceResume(apache.job), 0);
  // Occupies port 81 before Apache is told to listen there. Its settings are then well-formed, but
  // the reload can't take the port and the process ends, which has to be reported.
  const Fd other(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(81)};
  EQUAL(bind(other.Get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
  EQUAL(listen(other.Get(), 1), 0);
  Shell("echo 'Listen 81' >> /etc/apache2/ports.conf");  // which its own test takes for sound
  EQUAL(TLIBServiceReload(apache.job), -1);
}

TEST("php-fpm lives by its service") {
  // Gives the daemon the program name and pid file that the service expects, and a TCP port in
  // place of a socket file, so that Answers can reach it.
  Shell(
      "ln -sf php-fpm8.2 /usr/sbin/php-fpm && sed -i 's,^pid = .*,pid = /run/php-fpm/php-fpm.pid,' "
      "/etc/php/8.2/fpm/php-fpm.conf && sed -i 's,^listen = .*,listen = 9000,' /etc/php/8.2/fpm/pool.d/www.conf");
  Live(kDaemons[2]);
}

TEST("cupsd lives by its service") { Live(kDaemons[3]); }

TEST("inetd lives by its service") {
  // inetd itself listens on port 23 and would start telnetd for a connection, so Answers tests
  // inetd.
  Put("/etc/inetd.conf", "telnet\tstream\ttcp\tnowait\troot\t/usr/sbin/telnetd\ttelnetd\n");
  Live(kDaemons[4]);
}
