#include <tebosdk/swap.h>

#include "tests/copy/copy_test.h"
#include "tests/machine/disks.h"

KERNEL_TEST("a swap file is secret, made on any file system, and never made anew while it is in use") {
  PrepareDisks();
  for (const char *type : {"ext4", "btrfs"}) {
    Shell(
        Format("mkfs.%s -q -f /dev/sda 300M 2> /dev/null || mkfs.%s -q -F /dev/sda 300M; mkdir -p '/tmp/a b' && mount "
               "/dev/sda '/tmp/a b'",
               type, type));
    constexpr char kPath[] = "/tmp/a b/swap";
    Shell("umask 0; echo old > '/tmp/a b/swap'");
    EQUAL(TEBOSwapFileCreate(kPath, 20), 0);
    EQUAL(Shell("stat -c %a '/tmp/a b/swap'"), "600\n");
    EQUAL(TEBOIsSwapEnable(kPath), 0);
    EQUAL(TEBOSwapOn(kPath, 0), 0);
    EQUAL(TEBOSwapOn(kPath, 1), 0);
    EQUAL(TEBOSwapOn(kPath, 1), 0);
    EQUAL(TEBOIsSwapEnable(kPath), 1);
    EQUAL(TEBOIsSwapEnable("swap"), 1);
    EQUAL(TEBOIsSwapEnable("/tmp/a b/swa"), 0);
    EQUAL(TEBOIsSwapEnable("/swap"), 0);
    EQUAL(TEBOSwapFileCreate(kPath, 20), -1);
    EQUAL(TEBOSwapOn(kPath, 0), 0);
    EQUAL(TEBOIsSwapEnable(kPath), 0);
    EQUAL(TEBOSwapFileCreate("/tmp/a b/large", 9000), -1);
    Shell("! ls '/tmp/a b/large' 2> /dev/null && umount '/tmp/a b'");
  }
}

TEST("whoever is killed while making a swap file leaves nothing that others can read or that stands in the way") {
  static constexpr char kPath[] = "/tmp/swap";
  umask(0);
  KillAtEachCall([] { return TEBOSwapFileCreate(kPath, 1) == 0; },
                 [](bool ended) {
                   struct stat file;
                   if (stat(kPath, &file) == 0) EQUAL(file.st_mode & 0777, 0600);
                   CHECK(!ended || Text(kPath).substr(4086, 10) == "SWAPSPACE2");
                 });
}
