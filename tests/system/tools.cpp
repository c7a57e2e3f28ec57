// The tools that the library runs, whoever its caller is.
#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/mail.h>
#include <tebosdk/system.h>

#include <atomic>
#include <thread>

#include "tests/machine/disks.h"

static void PutTool(const std::string &script) {
  // The old entry goes first, so that the script becomes a file of its own even where
  // /sbin/blockdev is a link. Put makes it executable because of the "#!".
  Shell("rm -f /sbin/blockdev");
  Put("/sbin/blockdev", "#!/bin/sh\n" + script);
}
static int RunTool() { return TEBOSysBlkDevReadAheadSet("/dev/null", 0); }

TEST("tools speak English whatever their caller speaks") {
  PutTool("echo \"$LC_ALL $LANGUAGE $LANG $OTHER\" > /tmp/said\n");
  for (const char *name : {"LC_ALL", "LANGUAGE", "LANG"}) setenv(name, "de_DE.UTF-8", 1);
  setenv("OTHER", "kept", 1);
  EQUAL(RunTool(), 0);
  // LANGUAGE arrives empty, hence the two spaces; LANG may stay German because LC_ALL outranks it.
  EQUAL(Text("/tmp/said"), "C.UTF-8  de_DE.UTF-8 kept\n");
}

TEST("tools succeed while another thread of their caller waits for any child") {
  PutTool("exit 0\n");
  // Reaps whichever child has ended, so the library's own wait may find its tool already gone. The
  // second thread can take the signal even while the first one blocks it.
  signal(SIGCHLD, [](int) {
    // waitpid may set errno, which would spoil the code that the signal interrupted.
    const int saved = errno;
    while (waitpid(-1, nullptr, WNOHANG) > 0) continue;
    errno = saved;
  });
  std::atomic<bool> ends{false};
  std::thread other([&] {
    while (!ends) usleep(1000);
  });
  int failed = 0;
  for (int i = 0; i < 50; i++) failed += RunTool() != 0;
  ends = true;
  other.join();
  EQUAL(failed, 0);
}

KERNEL_TEST("who waits for a tool that is stuck in the kernel gives up in time") {
  Put("/etc/teboinfo.conf", "ddns_update=\"yes\"\n");
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[Disk]\nSubject: x\n%HTTP_URL%\n");
  // With exec, touch takes over the script's process. The host name is printed before it hangs and
  // must still reach the mail's body.
  Put("/usr/tebo/sbin/teboddnsinfo", "#!/bin/sh\necho a.test\nexec touch /tmp/stuck/file\n");
  PrepareDisks();
  Shell("mkfs.ext4 -q /dev/sda 32M && mkdir /tmp/stuck && mount /dev/sda /tmp/stuck");
  Shell("fsfreeze -f /tmp/stuck");  // a process that writes there now can't even be killed, as on a dead disk
  const time_t begin = time(nullptr);
  char subject[40], *body = nullptr;
  const int result = TEBOMailReadByTagAndConvertRealEx("def", "Disk", subject, sizeof subject, &body, nullptr, nullptr);
  const time_t taken = time(nullptr) - begin;
  // Counted before the thaw, after which touch can end.
  const int stuck = TLIBCBlProcessIsAlive("touch");
  Shell("fsfreeze -u /tmp/stuck; umount -l /tmp/stuck");
  EQUAL(result, 0);
  EQUAL(stuck, 1);
  CHECK(strstr(body, "a.test"));
  CHECK(taken < 60);
  free(body);
}
