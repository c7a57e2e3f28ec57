#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/disk.h>

#include "tests/machine/disks.h"

// A process that holds a device open, or none.
static pid_t StartHolder(const char *device) {
  int ready[2];
  if (pipe(ready) != 0) TestFailed(__FILE__, __LINE__, "pipe");
  const pid_t pid = fork();
  if (pid == 0) {
    const int fd = open(device, O_RDWR);
    close(ready[0]);
    close(ready[1]);
    if (fd >= 0) pause();  // until it is killed
    _exit(1);
  }
  close(ready[1]);
  char end;
  if (read(ready[0], &end, 1) != 0) TestFailed(__FILE__, __LINE__, "read");
  close(ready[0]);
  return pid;
}

KERNEL_TEST("a copy over a whole disk is watched and stopped, and no other process") {
  PrepareDisks();
  const pid_t copy = StartHolder("/dev/sdb"), bystander = StartHolder("/dev/null"), other = StartHolder("/dev/sdb");
  uint64_t done = 7, total = 7;
  const auto file = [](pid_t pid) { return Format("/tmp/tebodd.sdb.%d", pid); };
  Put(file(4000000), "1/2\n");          // has ended
  Put(file(bystander), "1048576/1\n");  // the number was given to a new process
  Put(file(other), "1048576/1\n");
  Shell("chown 1000 " + file(other));  // anybody could say so
  EQUAL(DiskDDStatusGet("/dev/sdb", &done, &total), 0);
  EQUAL(done, 7);
  EQUAL(DiskDDKill("/dev/sdb"), 0);
  EQUAL(access(file(4000000).c_str(), F_OK), -1);

  Put(file(copy), Format("%llu/%llu\n", 5ULL << 30, 8ULL << 30));
  EQUAL(DiskDDStatusGet("/dev/sdb", &done, &total), 0);
  EQUAL(done, 5 << 10);
  EQUAL(total, 8 << 10);
  EQUAL(DiskDDStatusGet("/dev/sda", &done, &total), 0);
  Put(file(copy), "soon\n");
  EQUAL(DiskDDStatusGet("/dev/sdb", &done, &total), -1);
  EQUAL(DiskDDKill("/dev/sdb"), 0);
  int status;
  EQUAL(waitpid(copy, &status, 0), copy);  // it has let go of the disk, and ends
  EQUAL(WTERMSIG(status), SIGKILL);
  for (const pid_t alive : {bystander, other}) {
    EQUAL(waitpid(alive, &status, WNOHANG), 0);
    kill(alive, SIGKILL);
  }
  EQUAL(DiskDDKill(nullptr), -1);
}
