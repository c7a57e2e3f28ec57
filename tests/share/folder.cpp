#include <tebosdk/share.h>

#include "tests/test.h"

TEST("only a share's folder on a volume is removed, with its metadata") {
  Shell(
      "mkdir -p /volume1/a /volume1/b /volume1/@eaDir /tmp/a && touch /volume1/@eaDir/a@TeboResource "
      "/volume1/@eaDir/b@TeboResource /volume1/file");
  for (const char *path : {"/volume1/a", "/volume1/file", "/volume1/missing", "/tmp/a"})
    EQUAL(SHAREIRemoveDir(path, 0), 1);
  EQUAL(SHAREIRemoveDir("/volume1/b", 1), 1);
  EQUAL(SHAREIRemoveDir("/volume1/b", -1), -1);
  EQUAL(SHAREIRemoveDir(nullptr, 0), -1);
  EQUAL(TLIBCErrGet(), 0x0D00);
  EQUAL(Shell("ls /volume1 /volume1/@eaDir /tmp"),
        "/tmp:\na\n\n/volume1:\n@eaDir\nb\nfile\n\n/volume1/@eaDir:\n"
        "b@TeboResource\n");
}

TEST("a destination folder is made, emptied or kept") {
  umask(0);
  EQUAL(TEBOShareSetDestFolder("/tmp/a", 0, 0750), 0);
  Shell("touch /tmp/a/file");
  EQUAL(TEBOShareSetDestFolder("/tmp/a", 1, 0777), 0);
  EQUAL(Shell("cd /tmp && find a -printf '%p %m\n'"), "a 750\na/file 666\n");
  EQUAL(TEBOShareSetDestFolder("/tmp/a", 0, 0777), 0);
  EQUAL(Shell("cd /tmp && find a -printf '%p %m\n'"), "a 777\n");
  EQUAL(TEBOShareSetDestFolder("/tmp/a/b/c", 0, 0777), -1);
  EQUAL(TLIBCErrGet(), 0x3C00);
}
