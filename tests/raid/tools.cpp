#include <sys/socket.h>
#include <sys/un.h>
#include <tebosdk/raid.h>

#include "tests/test.h"

TEST("a failed tool is told by the operation that ran it, with its last words") {
  const Fd log(socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0));
  const sockaddr_un address = {AF_UNIX, "/dev/log"};
  unlink("/dev/log");
  EQUAL(bind(log.Get(), reinterpret_cast<const sockaddr *>(&address), sizeof address), 0);
  unlink("/sbin/mdadm");
  Put("/sbin/mdadm", "#!/bin/sh\ncat > /tmp/input; echo first >&2; echo 'mdadm: it is busy' >&2; exit 3\n");
  Put("/tmp/callers", "typed by somebody\n");
  const Fd typed = Open("/tmp/callers", O_RDONLY);
  dup2(typed.Get(), STDIN_FILENO);

  const struct {
    int (*call)();
    const char *file;
  } cases[] = {{[] { return RAIDStop("/dev/md5"); }, "raid_stop.cpp"},
               {[] { return RAIDSBClean("/dev/sdy1"); }, "raid_sb_clean.cpp"},
               {[] { return RAIDExpand("/dev/md5", 0); }, "raid_expand.cpp"}};
  for (const auto &each : cases) {
    EQUAL(each.call(), -1);
    EQUAL(TLIBCErrorGetFile(), each.file);
    EQUAL(TLIBCErrGet(), 0x2A00);
    char line[1024] = {};
    CHECK(recv(log.Get(), line, sizeof line - 1, 0) > 0);
    CHECK(strstr(line, each.file) && strstr(line, "/sbin/mdadm ended with 3: mdadm: it is busy"));
    while (recv(log.Get(), line, sizeof line, 0) > 0) continue;
    EQUAL(Text("/tmp/input"), "");
  }
}
