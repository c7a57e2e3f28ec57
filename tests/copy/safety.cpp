/*
 * Sets the copy calls against trees that change, mislead or are closed, and checks that no data,
 * attribute or right ends up where it does not belong. Each test builds its tree with shell
 * commands, runs TEBOFileCopy or TEBOFileCopyDirectory, and compares what shell tools print
 * afterwards with the expected text. Some callbacks serve to interfere in the middle of a copy;
 * being lambdas without captures, they find what the loops choose in static variables.
 */
#include <sys/xattr.h>

#include "tests/caller.h"
#include "tests/copy/copy_test.h"

TEST("a folder that becomes a link while it is copied leads nowhere") {
  // Somebody who may write in the tree puts links in the place of its folders, on both sides, at every step.
  static const char *path;
  static int step, when;
  MountNew("ext4", "/tmp/ext4");
  for (const int move : {0, 1}) {
    for (const char *swapped : {"/tmp/from/sub", "/tmp/ext4/to/sub", "/tmp/ext4/to"}) {
      for (when = 0; when < 8; when++) {
        // The folder outside repeats the names b, sub and deep/d of the tree, so a copy that
        // follows the link would hit a file there instead of just missing its name.
        Shell(
            "cd /tmp && rm -rf from ext4/to outside from.old ext4/*.old && mkdir -p from/sub/deep outside/deep "
            "outside/sub "
            "ext4/to/sub && cd from && echo 1 | tee a sub/b sub/c > sub/deep/d && echo secret | tee ../outside/b "
            "../outside/x > ../outside/deep/d && echo old > ../ext4/to/sub/b");
        path = swapped, step = 0;
        TEBOCopyArgs options = kKeepAll;
        options.move = move;
        options.cancelled = [] {
          // The swap happens at one call only: with when at 3 it is the fourth. If the folder
          // isn't there at that moment, rename fails and no link is planted.
          if (step++ == when && rename(path, (std::string(path) + ".old").c_str()) == 0)
            CHECK(symlink("/tmp/outside", path) == 0);
          return 0;
        };
        TEBOFileCopyDirectory("/tmp/from", "/tmp/ext4/to", &options);
        EQUAL(Shell("cd /tmp/outside && grep -r . | sort"), "b:secret\ndeep/d:secret\nx:secret\n");
        // grep -r does not follow links that it meets on its way, so it finds secret only where it
        // was really copied.
        EQUAL(Shell("grep -rl secret /tmp/ext4; true"), "");
      }
    }
  }
}

TEST("links among the metadata lead nowhere") {
  const auto outside = [] { return Shell("cd /tmp/outside && grep -rs . | sort"); };
  MountNew("ext4", "/tmp/ext4");
  // The first target shares the source's filesystem, where a move can be a rename; the second one
  // needs the data copied.
  for (const char *to : {"/tmp/to", "/tmp/ext4/to"}) {
    for (const int move : {0, 1}) {
      // Three cases put links at the target: for the metadata folder, a file in it, and a's own
      // folder. The last misleads the reading side, where from/@eaDir/a@TeboResource would lead to
      // outside/x.
      for (const std::string planted :
           {"ln -s /tmp/outside $to/@eaDir", "mkdir $to/@eaDir && ln -s /tmp/outside/x $to/@eaDir/a@TeboResource",
            "mkdir $to/@eaDir && ln -s /tmp/outside $to/@eaDir/a",
            "rm -r from/@eaDir && ln -s /tmp/outside from/@eaDir; ln -s /tmp/outside/x outside/a@TeboResource"}) {
        Shell("cd /tmp && rm -rf from outside " + std::string(to) + " && mkdir -p from/@eaDir/a outside " + to +
              " && echo secret > outside/x && echo text > from/a && echo evil | tee from/@eaDir/a@TeboResource > "
              "from/@eaDir/a/y && to=" +
              to + " && " + planted);
        const std::string before = outside();
        TEBOCopyArgs options = kKeepAll;
        options.move = move;
        options.eaOption = 1;
        TEBOFileCopy("/tmp/from/a", (std::string(to) + "/a").c_str(), &options);
        TEBOFileCopyDirectory("/tmp/from", to, &options);
        EQUAL(outside(), before);
        EQUAL(Shell("grep -rl secret " + std::string(to) + "; true"), "");
      }
    }
  }
}

TEST("a pipe is no file, and nobody waits for its other end") {
  Shell("cd /tmp && mkfifo pipe && echo text > a");
  // Opening a pipe can block until somebody opens its other end; SIGALRM would then end the
  // process instead of letting it hang.
  alarm(20);
  const TEBOCopyArgs options = {.overwrite = 1};
  EQUAL(TEBOFileCopy("/tmp/pipe", "/tmp/b", &options), -1);
  EQUAL(TEBOFileCopy("/tmp/a", "/tmp/pipe", &options), -1);
  EQUAL(Shell("cd /tmp && ls && stat -c %F pipe"), "a\npipe\nfifo\n");
}

TEST("a user's read-only files and folders keep their attributes") {
  CallAsItself();
  MountNew("ext4", "/tmp", "40M");
  Shell(
      "mkdir -m 777 /tmp/user && cd /tmp/user && mkdir -p from/sub && echo text > from/sub/a && setfattr -n user.color "
      "-v "
      "blue from/sub/a && setfattr -n user.color -v red from/sub && chmod 0444 from/sub/a && chmod 0555 from/sub && "
      "chown "
      "-R 1234:1234 from && cp -a from expected");
  // The group goes first: once the user is no longer root, the process may not change it.
  CHECK(setresgid(1234, 1234, 1234) == 0 && setresuid(1234, 1234, 1234) == 0);
  TEBOCopyArgs options = kKeepAll;
  // Setting a user attribute needs write permission, which 0444 and 0555 deny even to the owner.
  // So the attributes have to be set before the final modes.
  EQUAL(TEBOFileCopyDirectory("/tmp/user/from", "/tmp/user/copy", &options), 0);
  EQUAL(Shell("cd /tmp/user/copy && getfattr -d sub sub/a && stat -c %a sub sub/a"),
        "# file: sub\nuser.color=\"red\"\n\n# file: sub/a\nuser.color=\"blue\"\n\n555\n444\n");
}

TEST("a file that appears while another is copied to its name is kept as the mode says") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  static const char *target;
  for (const int move : {0, 1}) {
    for (const int overwrite : {-1, 0}) {
      for (const char *path : {"/tmp/ext4/a", "/tmp/b"}) {
        Shell("rm -f /tmp/ext4/a /tmp/b; echo new > /tmp/source");
        target = path;
        const TEBOCopyArgs options = {
            .overwrite = overwrite, .move = move, .progress = [](uint64_t, uint64_t) { Put(target, "theirs\n"); }};
        const bool renamed = move && path[5] == 'b';  // nothing can come between
        if (renamed) continue;
        // overwrite doubles as the expected result: -1 fails, 0 succeeds but leaves the other file
        // alone. The source stays in both cases, even for a move.
        EQUAL(TEBOFileCopy("/tmp/source", path, &options), overwrite);
        if (overwrite) EQUAL(TLIBCErrGet(), kErrTargetExists);
        EQUAL(Shell(Format("cat %s /tmp/source", path)), "theirs\nnew\n");
      }
    }
  }
}

TEST("a file's other name leads to no file that somebody has put in the place of its copy") {
  CallAsItself();
  Shell("cd /tmp && mkdir from to && echo new > from/a && ln from/a from/b && echo old > other");
  // Once the first copy stands in to, other takes its place with the same times and the same size
  // of four bytes, so neither gives the exchange away. Afterwards other is gone, and later calls
  // do nothing.
  const TEBOCopyArgs options = {.cancelled = [] {
    Shell("cd /tmp/to && [ ! -e ../other ] || [ ! -e ? ] || { touch -r ? ../other && mv ../other ?; }");
    return 0;
  }};
  EQUAL(TEBOFileCopyDirectory("/tmp/from", "/tmp/to", &options), 0);
  // Linking the second name to whatever stands at the first would print old twice.
  EQUAL(Shell("cat /tmp/to/? | sort"), "new\nold\n");
}

TEST("folders keep their group for what is made in them, and a replaced file its readers") {
  CallAsItself();
  Shell(
      "cd /tmp && mkdir -p from/sub && chmod 2770 from/sub && mkdir -m 2777 to && chgrp 77 to && echo new > from/a && "
      "echo new > from/b && chmod 644 from/a from/b && echo old > to/a && echo old > to/b && chmod 600 to/a && chmod "
      "640 "
      "to/b && setfacl -m u:1234:r to/b && setfacl -d -m u:99:rw to");
  const TEBOCopyArgs options = {.overwrite = 1};
  EQUAL(TEBOFileCopyDirectory("/tmp/from", "/tmp/to", &options), 0);
  EQUAL(TEBOFileCopyDirectory("/tmp/from", "/tmp/to/new", &options), 0);
  // a and b keep their old rights against the sources' 644, and user 99 from the default list of
  // to appears in neither. The 2 in new's 2755 comes from to.
  EQUAL(Shell("cd /tmp/to && cat a b && stat -c '%n %a' a new new/sub && getfacl -cE b"),
        "new\nnew\na 600\nnew 2755\nnew/sub 2770\nuser::rw-\nuser:1234:r--\ngroup::r--\nmask::r--\nother::---\n\n");
  EQUAL(Shell("getfacl -cE /tmp/to/a"), "user::rw-\ngroup::---\nother::---\n\n");
}

TEST("a closed folder that is filled up stays closed, whomever the source's list names") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell("cd /srv && mkdir -p from/sub && mkdir -m 700 to to/sub && setfacl -m u:1234:rwx from/sub");
  EQUAL(TEBOFileCopyDirectory("/srv/from", "/srv/to", &kKeepAll), 0);
  // With a list, the group digit shows the mask, so taking over user 1234's rwx would turn 700
  // into 770.
  EQUAL(Shell("stat -c %a /srv/to/sub"), "700\n");
}

TEST("a copy gives nobody what neither its source nor the file before it gave him") {
  CallAsItself();
  MountNew("ext4", "/tmp/a");
  MountNew("ext4", "/tmp/b");
  const struct {
    const char *source, *old;  // how they are made; the second one may not exist
    TEBOCopyArgs options;
    const char *rights;  // of the owner's group and others, and what two users may do
  } cases[] = {
      {"chmod 600 new", "chmod 644 old", {.overwrite = 1, .move = 1, .keepOwner = 1, .copyACL = 1}, "600 - -"},
      {"chmod 600 new", "chmod 644 old", {.overwrite = 1}, "600 - -"},
      // A list of one, and a mode of the other.
      {"chmod 640 new; setfacl -m u:1234:rw,m::r new", "chmod 664 old", kKeepAll, "640 r -"},
      {"chmod 640 new", "chmod 600 old; setfacl -m u:1234:rw,g:1235:rw old", {.overwrite = 1}, "640 - -"},
      // Without its list, the most that anybody there may do would be the group's.
      {"chmod 600 new; setfacl -m u:1234:rw new", "rm old", {.overwrite = 1}, "600 - -"},
      // What acts for its owner does that for nobody else.
      {"setcap cap_setuid+ep new; chmod 755 new", "rm old", {.overwrite = 1}, "755 r r"},
  };
  for (const auto &each : cases) {
    Shell(std::string("rm -f /tmp/?/new /tmp/?/old; cd /tmp/a && echo new > new && ") + each.source +
          "; cd /tmp/b && echo old > old && " + each.old);
    EQUAL(TEBOFileCopy("/tmp/a/new", "/tmp/b/old", &each.options), 0);
    // getcap prints something only for a file with capabilities, so a copied one would make the
    // text differ from 755.
    std::string rights = Shell("stat -c %a /tmp/b/old; getcap /tmp/b/old");
    rights.pop_back();
    // Each user gets the group of the same number and no others, so the old list's entry for group
    // 1235 is tried too.
    for (const char *user : {"1234", "1235"})
      rights +=
          Shell(Format("as() { setpriv --reuid %s --regid %s --clear-groups test $1 /tmp/b/old; }; printf ' '; "
                       "as -r && printf r; as -w && printf w; as -r || printf -",
                       user, user));
    EQUAL(rights, each.rights);
  }
}
