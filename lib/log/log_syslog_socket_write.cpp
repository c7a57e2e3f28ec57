#include "common/common.h"

#include <sys/socket.h>
#include <tebosdk/log.h>

int TEBOSyslogSocketWrite(int socket, const SYSLOG_MSG *message) {
  if (INVALID(!message || !message->timestamp || !message->application || !message->message)) return -1;
  char buffer[1024] = {};
  (message->format == 2 ? IETFLogBufCompose : BSDLogBufCompose)(message, buffer, sizeof buffer);
  // The daemon may restart at any moment: that must not raise SIGPIPE in the caller's process.
  if (send(socket, buffer, sizeof buffer, MSG_NOSIGNAL) != sizeof buffer)
    return FAIL(kErrSocket, "Fail to send syslog message to socket: %s", strerror(errno));
  return 0;
}
