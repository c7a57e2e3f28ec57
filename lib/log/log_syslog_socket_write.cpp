#include "common/common.h"

#include <sys/socket.h>
#include <tebosdk/log.h>

#include "base/deadline.h"
#include "log/log_internal.h"

int TEBOSyslogSocketWrite(int socket, const SYSLOG_MSG *message) {
  if (INVALID(!message || !message->timestamp || !message->application || !message->message)) return -1;
  char buffer[1024] = {};
  (message->format == 2 ? IETFLogBufCompose : BSDLogBufCompose)(message, buffer, sizeof buffer);
  // The daemon may restart at any moment: that must not raise SIGPIPE in the caller's process.
  ssize_t sent;
  for (Deadline end(kLogSeconds); (sent = send(socket, buffer, sizeof buffer, MSG_NOSIGNAL | MSG_DONTWAIT)) < 0;)
    if (errno != EAGAIN || !end.Sleep()) break;
  if (sent != sizeof buffer) return FAIL(kErrSocket, "Fail to send syslog message to socket: %s", strerror(errno));
  return 0;
}
