/*
 * Turns an event into a syslog message and hands it to the local daemon over a Unix socket.
 * TEBOSyslogSend gathers the host, user, time and class, flattens control characters, and prepares
 * the event both as plain text and as structured data. Deliver then connects, writes one message
 * and closes the connection.
 */
#include "common/common.h"

#include <limits.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <tebosdk/log.h>
#include <tebosdk/pushservice.h>

#include "base/deadline.h"
#include "common/local_time.h"
#include "log/log_internal.h"

namespace {

// The daemon ends an entry at a line feed and its fields at tabs: a file name that holds them must not forge an entry.
std::string OneLine(std::string text) {
  // The cast keeps the bytes of UTF-8 characters, which are negative where char is signed, from
  // being taken for control characters.
  for (char &c : text)
    if (static_cast<unsigned char>(c) < ' ' || c == 0x7F) c = ' ';
  return text;
}

// Quotes a structured data value, in which a quote, a backslash and a closing bracket need a
// backslash: a]b becomes "a\]b".
std::string Quote(std::string_view value) {
  std::string quoted = "\"";
  for (char c : value) {
    if (c == '"' || c == '\\' || c == ']') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

int Severity(int level) {
  constexpr int severities[] = {LOG_INFO, LOG_WARNING, LOG_ERR};
  // Level 2 gives LOG_WARNING; a level outside 1 to 3 gives -1, which is passed on in the message.
  return level >= 1 && level <= 3 ? severities[level - 1] : -1;
}

std::string Now() {
  const tm local = LocalTime(time(nullptr));
  char text[32];
  strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &local);
  return text;
}

int Deliver(const SYSLOG_MSG &message) {
  // The socket doesn't block, so a full queue makes connect fail with EAGAIN and the loop below
  // can keep to its deadline.
  const Fd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!fd) return FAIL(kErrSocket, "Fail to create socket: %s", strerror(errno));
  const sockaddr_un daemon = {AF_UNIX, "/var/run/syslog"};
  // A daemon that is stopped leaves its callers waiting; one that is only busy has time enough.
  for (Deadline end(kLogSeconds); connect(fd.Get(), reinterpret_cast<const sockaddr *>(&daemon), sizeof daemon) != 0;)
    if (errno != EAGAIN || !end.Sleep())
      return FAIL(kErrSocket, "Error connecting to target server: %s", strerror(errno));
  if (TEBOSyslogSocketWrite(fd.Get(), &message) < 0) return FAILED("Fail to write socket");
  shutdown(fd.Get(), SHUT_RDWR);
  return 0;
}

}  // namespace

int TEBOSyslogSend(int logClass, int level, const char *text) {
  const AsRoot root;
  if (INVALID(!text)) return -1;
  char host[HOST_NAME_MAX + 1];
  if (gethostname(host, sizeof host) != 0) return FAIL(kErrFailure, "Fail to get host name.");
  const char *application = FindLogClass(logClass).application;
  const std::string now = Now(), user = OneLine(TEBOLogObtainUser()), event = OneLine(text);

  // TEBOLogGet1 relies on this colon and tab: it splits at the tab and drops the colon.
  std::string message = user + ":\t" + event;
  if (KeyValue("/usr/tebo/etc/mesh/mesh_mode.conf", "role") == "re") {  // its events end up beside other machines'
    char serial[36];
    if (TEBOPushserviceGetSbSerial(serial, sizeof serial) < 0) return FAILED("Failed to get serial number from flash.");
    // The line then reads serial,user: and the event, while the structured data below goes without
    // the serial number.
    message = serial + (',' + message);
  }
  const bool ietf = KeyValue("/etc/tebosyslog/client.conf", "server_format") == "ietf";
  const std::string data =
      "[tebolog@52794 tebotype=" + Quote(application) + " luser=" + Quote(user) + " event=" + Quote(event) + "]";
  // The message only points into the local strings, which live until Deliver returns.
  return Deliver({.format = ietf ? 2 : 1,
                  .facility = 1,
                  .severity = Severity(level),
                  .timestamp = now.c_str(),
                  .hostName = host,
                  .application = application,
                  .message = message.c_str(),
                  .structuredData = data.c_str()});
}
