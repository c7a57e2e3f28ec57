#include "tests/copy/copy_test.h"

namespace {

void MountShare() {
  Put("/tmp/samba/smb.conf",
      "[global]\nstate directory = /tmp/samba\ncache directory = /tmp/samba\nlock directory = /tmp/samba\n"
      "pid directory = /tmp/samba\nprivate dir = /tmp/samba\nncalrpc dir = /tmp/samba/rpc\nlog file = /tmp/samba/log\n"
      "map to guest = Bad User\nguest account = root\n[data]\npath = /tmp/data\nguest ok = yes\nread only = no\n");
  Shell(
      "modprobe cifs && mkdir /tmp/data /tmp/smb && mount -t tmpfs -o size=20M new /tmp/data && "
      "smbd -D -s /tmp/samba/smb.conf < /dev/null > /dev/null 2>&1 && for i in $(seq 50); do mount -i -t cifs "
      "//127.0.0.1/data /tmp/smb -o ip=127.0.0.1,username=none,password=x 2> /dev/null && exit; sleep 0.1; done; exit "
      "1");
}

}  // namespace

KERNEL_TEST(
    "a share of another machine loses nothing: not names that differ in case, and not what it has no room for") {
  MountShare();
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  // Into a new folder, and into one where one of the names stands already.
  const struct {
    const char *there, *files;
  } cases[] = {{"", "new"}, {"mkdir /tmp/smb/to && echo old > /tmp/smb/to/ReadMe && echo old > /tmp/smb/to/b", "old"}};
  for (const auto &each : cases) {
    Shell(std::string("rm -rf /tmp/smb/to /tmp/from; ") + each.there);
    Shell(
        "mkdir -p /tmp/from/sub /tmp/from/SUB && cd /tmp/from && echo 1 > readme && echo 2 > README && echo 3 > ReadMe "
        "&& echo 4 > sub/a && echo 5 > SUB/a && echo 6 > b");
    EQUAL(TEBOFileCopyDirectory("/tmp/from", "/tmp/smb/to", &options), -1);
    EQUAL(TLIBCErrGet(), kErrExists);
    EQUAL(Shell("find /tmp/from /tmp/smb/to -type f -exec cat {} + | sort | tr -d '\n'"), "123456");
    EQUAL(Shell("find /tmp/smb/to -type f | wc -l"), "3\n");
  }

  Shell("rm -rf /tmp/smb/to && mkdir /tmp/large && head -c 15M /dev/urandom | tee /tmp/large/a > /tmp/large/b");
  for (const int move : {0, 1}) {
    options.move = move;
    EQUAL(TEBOFileCopyDirectory("/tmp/large", "/tmp/smb/to", &options), -1);
    EQUAL(TLIBCErrGet(), kErrNoSpace);
    EQUAL(Shell("cd /tmp/smb/to && stat -c %s * && ls -A | wc -l"), "15728640\n1\n");
    Shell("cmp /tmp/data/to/* $(ls -d /tmp/large/* | tail -n 1)");  // the other one is the same
    Shell("rm -rf /tmp/smb/to");
  }
}
