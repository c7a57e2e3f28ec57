/*
 * Removes and prepares folders of shares on a tmpfs or in plain folders, and checks the result by
 * listing what is left. The cases are about the limits: paths that lead off the volume, links,
 * trees too deep for a path, and places where something is mounted.
 */
#include <sys/resource.h>
#include <tebosdk/share.h>

#include "tests/test.h"

TEST("only a share's folder on a volume is removed, with its metadata") {
  Shell(
      "mkdir /volume1 && mount -t tmpfs new /volume1 && mkdir -p /volume1/a /volume1/b /volume1/@eaDir /tmp/a && touch "
      "/volume1/@eaDir/a@TeboResource "
      "/volume1/@eaDir/b@TeboResource /volume1/file");
  // The answer is 1 for each of these, also where nothing is done; the listing below shows that
  // just /volume1/a and its metadata have gone.
  for (const char *path :
       {"/volume1/a", "/volume1/file", "/volume1/missing", "/tmp/a", "/volume1/../tmp/a", "/volume1/b/.."})
    EQUAL(SHAREIRemoveDir(path, 0), 1);
  EQUAL(SHAREIRemoveDir("/volume1/b", 1), 1);
  EQUAL(SHAREIRemoveDir("/volume1/b", -1), -1);
  EQUAL(SHAREIRemoveDir(nullptr, 0), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  EQUAL(Shell("ls /volume1 /volume1/@eaDir /tmp"),
        "/tmp:\na\n\n/volume1:\n@eaDir\nb\nfile\n\n/volume1/@eaDir:\n"
        "b@TeboResource\n");
}

TEST("a destination folder is made, emptied or kept") {
  // Without a mask the modes below are exactly those asked for, and touch makes files with 666.
  umask(0);
  EQUAL(TEBOShareSetDestFolder("/tmp/a", 0, 0750), 0);
  Shell("touch /tmp/a/file");
  // With 1 the folder that is there keeps its file and its mode 750; the 0777 counts just for a
  // folder that has to be made.
  EQUAL(TEBOShareSetDestFolder("/tmp/a", 1, 0777), 0);
  EQUAL(Shell("cd /tmp && find a -printf '%p %m\n'"), "a 750\na/file 666\n");
  EQUAL(TEBOShareSetDestFolder("/tmp/a", 0, 0777), 0);
  EQUAL(Shell("cd /tmp && find a -printf '%p %m\n'"), "a 777\n");
  // The mask would turn 0777 into 0750, so the mode has to be set after the folder is made.
  umask(027);
  EQUAL(TEBOShareSetDestFolder("/tmp/a/b", 1, 0777), 0);
  EQUAL(Shell("stat -c %a /tmp/a/b"), "777\n");
  // Its parent /tmp/a/c is missing, and parents are not made along with it.
  EQUAL(TEBOShareSetDestFolder("/tmp/a/c/d", 0, 0777), -1);
  EQUAL(TLIBCErrGet(), kErrMakeFolder);
}

TEST("a tree is removed whole, however deep, and leads nowhere else") {
  Shell("mkdir -p /volume1/a/sub /tmp/outside && touch /tmp/outside/file && ln -s /tmp/outside /volume1/a/sub/link");
  Shell("ln -s /tmp/outside /volume1/link && umask 0 && mkdir '/volume1/a/ [x]*\n' && mkfifo /volume1/a/pipe");
  Fd folder = Open("/volume1/a", O_RDONLY | O_DIRECTORY);
  for (int depth = 0; depth < 5000; depth++) {  // far more than a path can name, or a process open
    CHECK(mkdirat(folder.Get(), "deep", 0777) == 0 && mkdirat(folder.Get(), "other", 0777) == 0);
    // 5000 levels of "deep/" make 25000 characters, beyond the 4096 of PATH_MAX, so each level is
    // opened from the one above.
    folder = Fd(openat(folder.Get(), "deep", O_RDONLY | O_DIRECTORY));
  }
  // With 64 descriptors, a removal that keeps one open for each level fails long before the
  // bottom.
  const struct rlimit few = {64, 64};
  CHECK(setrlimit(RLIMIT_NOFILE, &few) == 0);
  EQUAL(SHAREIRemoveDir("/volume1/a", 0), 1);
  EQUAL(SHAREIRemoveDir("/volume1/link", 0), 1);
  EQUAL(Shell("ls -A /volume1 /tmp/outside"), "/tmp/outside:\nfile\n\n/volume1:\n");
}

TEST("nothing is removed where anything is mounted") {
  Shell(
      "mkdir -p '/volume1/a/su b/mount' /volume1/aa/mount && touch /volume1/a/file /volume1/aa/file && "
      "mount -t tmpfs new '/volume1/a/su b/mount' && mount -t tmpfs new /volume1/aa/mount && "
      "touch '/volume1/a/su b/mount/file' && mkdir /volume1/b && mount -t tmpfs new /volume1/b && touch "
      "/volume1/b/file");
  for (const char *path : {"/volume1/a", "/volume1/a/", "/volume1/a/su b/mount", "/volume1/b"}) {
    EQUAL(SHAREIRemoveDir(path, 0), -1);
    EQUAL(TLIBCErrGet(), kErrWrite);
    EQUAL(TEBOShareSetDestFolder(path, 0, 0777), -1);
    EQUAL(TLIBCErrGet(), kErrUnlink);
  }
  // The pattern leaves out aa, whose files have no part in this check.
  EQUAL(Shell("find /volume1/[ab] -type f | sort"), "/volume1/a/file\n/volume1/a/su b/mount/file\n/volume1/b/file\n");
  Shell("umount '/volume1/a/su b/mount'");
  SHAREIRemoveDir("/volume1/a", 0);  // whose name another mount's begins with
  EQUAL(Shell("ls /volume1"), "aa\nb\n");
}
