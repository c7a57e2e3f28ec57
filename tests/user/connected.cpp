/*
 * Holds one SMB session open per table row and changes bob's account in the middle of it. The
 * client fetches the letter, waits for /tmp/changed, then fetches it again, so the second copy
 * shows whether the session outlived the change. Files under /tmp carry the signals between the
 * shell and the test.
 */
#include <crypt.h>

#include "base/deadline.h"
#include "tests/user/file_server.h"

TEST("who is connected to a share goes on until his account ends or he gets another number") {
  PutMachine({"bob", "ann"});
  StartFileServer();
  EQUAL(Set({{"bob", "bob", "secret"}}), "0 0000");
  Put("/tmp/data/letter", "dear diary\n");
  // No SMB password can be derived from a finished hash, so bob still logs in with "secret" in the
  // later rows.
  const std::string keep = crypt("x", "$6$xyz$");
  const struct {
    int lastDay;
    uint32_t uid;
    const char *answer, *read;
  } changes[] = {{-1, UINT32_MAX, "0 0000 0000", "dear diary\n"},
                 {-1, 1024, "-1 0800 0000", "dear diary\n"},  // the administrator's
                 {-1, 1050, "0 0000 0000", ""},
                 {3, UINT32_MAX, "0 0000 0000", ""}};
  for (const auto &[lastDay, uid, answer, read] : changes) {
    // The rm runs before the background part starts, so signals of the previous row can't be taken
    // for new ones.
    Shell(
        "rm -f /tmp/read /tmp/ended /tmp/connected /tmp/changed; "
        "((echo get letter /tmp/connected; while [ ! -e /tmp/changed ]; do sleep 0.1; done; echo get letter "
        "/tmp/read) | smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/data -U bob%secret; touch /tmp/ended) > "
        "/dev/null 2>&1 &");
    const auto await = [](const char *path) {
      for (Deadline end(60); access(path, F_OK) != 0;) CHECK(end.Sleep());
    };
    await("/tmp/connected");
    EQUAL(Set({{"Bob", "bob", keep.c_str(), lastDay, uid}, {"ann", "ann"}}), answer);
    Put("/tmp/changed", "");
    // By now smbclient has exited, so /tmp/read is either complete or was not written, which
    // counts as "".
    await("/tmp/ended");
    EQUAL(ReadFile("/tmp/read").value_or(""), read);
  }
}
