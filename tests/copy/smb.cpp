/*
 * Copies and moves folders from /tmp to a share that a Samba server on the same machine offers
 * from /tmp/data. StartServer has to run before MountShare, which mounts that share on /tmp/smb.
 * The tests then look at the source, the mount and sometimes the server's own folder to see what
 * arrived and what stayed.
 */
#include <tebosdk/fs.h>

#include "tests/copy/copy_test.h"

namespace {

void StartServer() {
  // Unknown users become the guest, here root, so the mount needs no account. NT1 as the minimum
  // lets the mount with version 1.0 connect.
  Put("/tmp/samba/smb.conf",
      "[global]\nstate directory = /tmp/samba\ncache directory = /tmp/samba\nlock directory = /tmp/samba\n"
      "pid directory = /tmp/samba\nprivate dir = /tmp/samba\nncalrpc dir = /tmp/samba/rpc\nlog file = /tmp/samba/log\n"
      "map to guest = Bad User\nguest account = root\nserver min protocol = NT1\n[data]\npath = /tmp/data\n"
      "guest ok = yes\nread only = no\n");
  Shell(
      "modprobe cifs && mkdir /tmp/data /tmp/smb && mount -t tmpfs -o size=20M new /tmp/data && "
      "smbd -D -s /tmp/samba/smb.conf < /dev/null > /dev/null 2>&1");
}

void MountShare(const char *type, const char *version) {
  Shell(
      Format("for i in $(seq 50); do mount -i -t %s //127.0.0.1/data /tmp/smb -o "
             "ip=127.0.0.1,username=none,password=x,vers=%s 2> /dev/null && exit; sleep 0.1; done; exit 1",
             type, version));
}

}  // namespace

KERNEL_TEST(
    "a share of another machine loses nothing: not names that differ in case, and not what it has no room for") {
  StartServer();
  MountShare("cifs", "3.0");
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
    // Each digit once over both trees means that nothing was lost or doubled. The share ignores
    // case, so it takes one readme, one sub/a and b; the other three stay behind.
    EQUAL(Shell("find /tmp/from /tmp/smb/to -type f -exec cat {} + | sort | tr -d '\n'"), "123456");
    EQUAL(Shell("find /tmp/smb/to -type f | wc -l"), "3\n");
  }

  Shell("rm -rf /tmp/smb/to && mkdir /tmp/large && head -c 15M /dev/urandom | tee /tmp/large/a > /tmp/large/b");
  // Copying goes first, as a move takes one of the files away. The share has 20M, enough for one
  // file of 15M but not for two.
  for (const int move : {0, 1}) {
    options.move = move;
    EQUAL(TEBOFileCopyDirectory("/tmp/large", "/tmp/smb/to", &options), -1);
    EQUAL(TLIBCErrGet(), kErrNoSpace);
    EQUAL(Shell("cd /tmp/smb/to && stat -c %s * && ls -A | wc -l"), "15728640\n1\n");
    // Compares with the server's own folder.
    Shell("cmp /tmp/data/to/* $(ls -d /tmp/large/* | tail -n 1)");  // the other one is the same
    Shell("rm -rf /tmp/smb/to");
  }
}

KERNEL_TEST("a photo's tags get to another machine's share, whatever protocol and driver it is mounted with") {
  StartServer();
  TEBOCopyArgs move = kKeepAll;
  move.move = 1;
  for (const auto &[type, version] : {std::pair("cifs", "1.0"), {"cifs", "3.0"}, {"smb3", "3.0"}}) {
    MountShare(type, version);
    EQUAL(TEBOFSIsInMountTable("/tmp/smb"), FS_CIFS);
    MakeFileWithMetadata("/tmp/photos/a.jpg");
    EQUAL(TEBOFileCopyDirectory("/tmp/photos", "/tmp/smb/copy", &kKeepAll), 0);
    EQUAL(TEBOFileCopyDirectory("/tmp/photos", "/tmp/smb/moved", &move), 0);
    // The working directory has to leave the share, or umount would find it busy and the next pass
    // could not mount there.
    EQUAL(Shell("cd /tmp/smb && ls copy/@eaDir moved/@eaDir | grep -c @Tebo; rm -r *; cd / && umount /tmp/smb"), "4\n");
  }
}
