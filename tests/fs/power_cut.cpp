#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/fs.h>

#include "tests/machine/disks.h"

namespace {

// Does some work in a process of its own, and again and again takes what the disk below it holds just then, as after a
// power cut. `look` gets the device of that copy. The disk is /dev/mapper/cut, on the first mebibytes of /dev/sda.
template <class Work, class Look>
void CutThePower(int mebibytes, int tries, const Work &work, const Look &look) {
  const pid_t worker = fork();
  if (worker == 0) _exit(work() ? 0 : 1);
  int status, cuts = 0;
  for (; cuts < tries && waitpid(worker, &status, WNOHANG) == 0; cuts++) {
    Shell("dmsetup suspend --nolockfs --noflush cut");
    Shell(Format("dd if=/dev/sda of=/dev/sdb bs=1M count=%d iflag=direct oflag=direct conv=notrunc 2> /dev/null",
                 mebibytes));
    Shell("dmsetup resume cut");
    look("/dev/sdb");
    usleep(50'000);
  }
  if (cuts == tries) waitpid(worker, &status, 0);
  EQUAL(status, 0);
  CHECK(cuts > 0);
}

void MapDisk(int mebibytes, const char *action) {
  Shell(Format("dmsetup %s cut --table '0 %d linear /dev/sda 0' && dmsetup resume cut && udevadm settle", action,
               mebibytes * 2048));
}

}  // namespace

KERNEL_TEST("after a power cut while a file system is made or grows it can be made again, or has all its files") {
  constexpr char kDisk[] = "/dev/mapper/cut";
  PrepareDisks();
  MapDisk(50, "create");
  const auto makeAgain = [](const char *copy) {
    const int type = TEBOFSTypeGetFromDisk(copy);
    if (type >= 0) TEBOFSCheck(copy);
    EQUAL(TEBOFSMKExternalFS(copy, FS_EXT4), 0);
    EQUAL(TEBOFSCheck(copy), 0);
  };
  CutThePower(
      100, 3, [&] { return FSCreate(kDisk, FS_EXT4) == 0; }, makeAgain);

  Shell(Format("mkdir -p /volume1 /tmp/copy && mount %s /volume1", kDisk));
  Shell(
      "cd /volume1 && for i in $(seq 20); do head -c 100000 /dev/urandom > file$i; done; sha256sum file* > sums; sync");
  MapDisk(200, "reload");
  const auto growAgain = [](const char *copy) {
    Shell(Format("mount %s /tmp/copy", copy));
    CheckFolder("/tmp/copy");
    Shell("umount /tmp/copy");
    CHECK(TEBOFSCheck(copy) >= 0);
    EQUAL(TEBOFSExpand(copy), 0);
    Shell(Format("mount %s /tmp/copy", copy));
    CheckFolder("/tmp/copy");
    CHECK(TLIBGetFsFreeSize("/tmp/copy") > 120ULL << 20);
    Shell("umount /tmp/copy");
  };
  CutThePower(
      600, 4, [&] { return TEBOFSExpand(kDisk) == 0; }, growAgain);
  CheckFolder("/volume1");
  Shell("umount /volume1 && dmsetup remove cut");
}
