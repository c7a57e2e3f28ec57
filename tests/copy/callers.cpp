// A process that acts for a user reaches through the library what that user does.
#include "tests/test.h"

#include <tebosdk/backup.h>
#include <tebosdk/copy.h>
#include <tebosdk/crypt.h>
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>
#include <tebosdk/log.h>

#include "tests/caller.h"

TEST("a program that acts for a user gives him nothing that is closed to him, and is known by his name") {
  CallAsItself();
  Shell(
      "mkdir -m 700 /tmp/closed && mkdir -m 777 /tmp/open && echo secret > /tmp/closed/a && echo own > /tmp/open/own "
      "&& "
      "chown 1 /tmp/open/own && chmod 755 /etc && echo text > /etc/text");
  // With USERNAME gone, the name checked below can't come from that variable.
  unsetenv("USERNAME");
  // The effective user alone changes. The real one stays root, which is what lets seteuid(0) below
  // succeed.
  CHECK(seteuid(1) == 0);
  const TEBOCopyArgs replace = {.overwrite = 1};
  // The first copy fails at its source, since /tmp/closed is root's with mode 700. The second can
  // read its source, but /etc has mode 755 and user 1 may not write there.
  EQUAL(TEBOFileCopy("/tmp/closed/a", "/tmp/open/a", &replace), -1);
  EQUAL(TEBOFileCopy("/tmp/open/own", "/etc/text", &replace), -1);
  EQUAL(TEBOFileCopyDirectory("/tmp/closed", "/tmp/open/closed", &replace), -1);
  EQUAL(TEBOFileCrypt("/etc/text"), -1);
  EQUAL(TEBOLogGet1(1, "/etc/text"), -1);
  EQUAL(TEBOGetFSType("/tmp/closed/a", 0), -1);
  char value[9];
  EQUAL(TEBOEAXattrGet("/tmp/closed/a", "user.a", value, sizeof value), -1);
  EQUAL(TEBOEAXattrSet("/etc/text", "user.a", "1", 1, 0), -1);
  EQUAL(TEBOFSMkdirP("/etc/new", nullptr, 0, static_cast<uid_t>(-1), static_cast<gid_t>(-1), 0755), -1);
  EQUAL(TEBOBackupCleanFileArchiveBit("/tmp/closed/a"), -1);
  EQUAL(std::string(TEBOLogObtainUser()), "daemon");
  CHECK(geteuid() == 1);
  CHECK(seteuid(0) == 0);
  // Neither "a" nor "closed" has come to the open folder, though user 1 may write there, and
  // /etc/text still holds what root wrote.
  EQUAL(Shell("cat /etc/text; ls -A /tmp/open"), "text\nown\n");
}
