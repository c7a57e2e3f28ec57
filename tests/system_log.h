// What the library writes to the system's log: SystemLog log; ...; EQUAL(log.Lines(), "");
#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include "tests/test.h"

class SystemLog {
 public:
  SystemLog() {
    const sockaddr_un address = {AF_UNIX, "/dev/log"};
    unlink(address.sun_path);
    EQUAL(bind(daemon_.Get(), reinterpret_cast<const sockaddr *>(&address), sizeof address), 0);
  }
  std::string Lines() const {  // since the last call
    std::string lines;
    char line[4096];
    for (ssize_t length; (length = recv(daemon_.Get(), line, sizeof line, 0)) > 0; lines += '\n')
      lines.append(line, static_cast<size_t>(length));
    return lines;
  }

 private:
  Fd daemon_{socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)};
};
