/*
 * Checks how the library runs outside tools: what it reports when one fails, and that a tool
 * finishes although its caller dies. Shell scripts take the place of mdadm and sfdisk, and files
 * under /tmp show what reached them.
 */
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <tebosdk/partition.h>
#include <tebosdk/raid.h>

#include "tests/test.h"

TEST("a failed tool is told by the operation that ran it, with its last words") {
  // Receives what the library sends to syslog. It doesn't block, so the loop that drains it ends
  // when no message is left.
  const Fd log(socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0));
  const sockaddr_un address = {AF_UNIX, "/dev/log"};
  unlink("/dev/log");
  EQUAL(bind(log.Get(), reinterpret_cast<const sockaddr *>(&address), sizeof address), 0);
  unlink("/sbin/mdadm");
  Put("/sbin/mdadm", "#!/bin/sh\ncat > /tmp/input; echo first >&2; echo 'mdadm: it is busy' >&2; exit 3\n");
  Put("/tmp/callers", "typed by somebody\n");
  const Fd typed = Open("/tmp/callers", O_RDONLY);
  // The test's own input has text in it, so an empty /tmp/input proves that the tool didn't
  // inherit it.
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
    EQUAL(TLIBCErrGet(), kErrCommand);
    char line[1024] = {};
    CHECK(recv(log.Get(), line, sizeof line - 1, 0) > 0);
    CHECK(strstr(line, each.file) && strstr(line, "/sbin/mdadm ended with 3: mdadm: it is busy"));
    while (recv(log.Get(), line, sizeof line, 0) > 0) continue;
    EQUAL(Text("/tmp/input"), "");
  }
}

TEST("a tool whose caller is killed does its work to the end, whatever it says") {
  Put("/usr/libexec/tebosdk/sfdisk",
      "#!/bin/sh\necho it begins; touch /tmp/begun; until [ -e /tmp/go ]; do sleep 0.05; done\n"
      "echo it goes on; echo and on >&2; touch /tmp/done\n");
  const pid_t caller = fork();
  const PARTITION_SPEC spec = {};
  if (caller == 0) _exit(PartitionExec(2, "/dev/sdy", &spec));
  // The caller may be killed only once the tool runs. The script goes on after that, when nobody
  // reads its output any more.
  Shell("until [ -e /tmp/begun ]; do sleep 0.05; done");
  kill(caller, SIGKILL);
  waitpid(caller, nullptr, 0);
  Shell("touch /tmp/go; for i in $(seq 200); do [ ! -e /tmp/done ] || exit 0; sleep 0.05; done; exit 1");
}
