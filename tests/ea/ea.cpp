/*
 * Calls the functions that keep a file's metadata in an @eaDir folder beside it, and compares
 * their results with what the shell then finds under /tmp. The checks go from telling hidden
 * folders by name, through making them, to copying, moving and removing what they hold. Rounds of
 * a loop share /tmp, so the removals at the end of one also clear the ground for the next.
 */
#include <tebosdk/copy.h>
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>

#include "tests/caller.h"
#include "tests/test.h"

TEST("the system's hidden folders are known by name") {
  // Case doesn't matter and a slash at the end is let go. A name behind a slash counts in an
  // absolute path but not in a relative one: share/@eaDir gives 0.
  const struct {
    const char *path;
    int hidden;
  } cases[] = {{"@eaDir", 1},         {"@TMP", 1},         {"/volume1/share/@EADIR", 1},
               {"/share/@eaDir/", 1}, {"share/@eaDir", 0}, {"@eaDi", 0},
               {"/@tmp/a", 0},        {nullptr, -1}};
  for (const auto &each : cases)
    if (TEBOEAIsHiddenDir(each.path) != each.hidden) TestFailed(__FILE__, __LINE__, each.path);
}

TEST("root makes folders for metadata, and no others") {
  // The sum is -2 when both calls are refused with -1.
  const auto make = [](const char *path) { return TEBOEAMKDir(0, path) + TEBOEAMKDir(1, path); };
  EQUAL(make("/tmp/@eaDir") + TEBOEAMKDir(1, "/tmp/@eaDir/a"), 0);
  // A level below @eaDir/a is refused, and so is a name that merely starts with @eaDir.
  for (const char *path : {"/tmp/b", "/tmp/@eaDir/a/b", "/tmp/@eaDir-b", "/tmp/b/c"}) EQUAL(make(path), -2);
  EQUAL(Shell("find /tmp -mindepth 1 -not -path '/tmp/*/*/*' | sort"), "/tmp/@eaDir\n/tmp/@eaDir/a\n");
}

TEST("a file's metadata is copied, moved and removed with it, whatever its name") {
  CallAsItself();
  // 246 + 4 = 250 bytes and the 13 of @TeboResource would pass the 255 that a file name may have.
  // So the name is cut to 237 + 5 = 242, and 242 + 13 = 255.
  const std::string longName = std::string(246, 'a') + ".txt", shortened = std::string(237, 'a') + "].txt";
  const auto files = [] { return Shell("cd /tmp && grep -rs . @eaDir new | sort"); };
  for (const std::string &name : {std::string("a.doc"), longName}) {
    const std::string stream = "/tmp/@eaDir/" + (name == longName ? shortened : name) + "@TeboResource";
    // The file itself is never made: its metadata is found from the path alone.
    Put(stream, "icon\n");
    Shell("mkdir -p /tmp/new");
    EQUAL(TEBOEACopyEx(("/tmp/" + name).c_str(), "/tmp/new/b", 0, 0, FS_EXT4, FS_BTRFS, 0, 0, nullptr), 0);
    EQUAL(files(), stream.substr(5) + ":icon\nnew/@eaDir/b@TeboResource:icon\n");
    EQUAL(TEBOEACopyEx(("/tmp/" + name).c_str(), "/tmp/new/c", 1, 0, FS_EXT4, FS_EXT4, 0, 0, nullptr), 0);
    EQUAL(files(), "new/@eaDir/b@TeboResource:icon\nnew/@eaDir/c@TeboResource:icon\n");
    for (const char *path : {"/tmp/new/b", "/tmp/new/c/"}) EQUAL(TEBOEARemove(path, FS_EXT4, nullptr), 0);
    // The @eaDir folders are gone too, once nothing is left in them.
    EQUAL(Shell("cd /tmp && find . -name '@*'"), "");
  }
  // What can't be put into the other file system's form stays.
  Put("/tmp/@eaDir/a@TeboEAStream", "color\n");
  // A move that fails must keep its source, or the metadata would be lost.
  EQUAL(TEBOEACopyEx("/tmp/a", "/tmp/new/a", 1, 0, FS_EXT4, FS_VFAT, 0, 0, nullptr), -1);
  EQUAL(files(), "@eaDir/a@TeboEAStream:color\n");
}

TEST("who names a folder by a dot or slashes takes nothing from the files in it") {
  CallAsItself();
  constexpr char kFiles[] = "@eaDir/b@TeboEAStream:tag\n@eaDir/b@TeboResource:icon\nb:data\n";
  // Cut at the last slash, these paths would lead to sub/@eaDir, where the files' metadata lies,
  // and not to /tmp/@eaDir, which has the folder's own.
  for (const char *path : {"/tmp/sub/", "/tmp/sub//", "/tmp/sub/.", "/tmp/sub/./", "/tmp/sub/in/..", "."}) {
    Shell("mkdir -p /tmp/sub/in /tmp/sub/@eaDir; cd /tmp/sub; echo data > b; echo icon > @eaDir/b@TeboResource");
    Shell("cd /tmp; echo tag > sub/@eaDir/b@TeboEAStream; mkdir -p @eaDir; echo own > @eaDir/sub@TeboResource");
    CHECK(chdir("/tmp/sub") == 0);
    const auto check = [&](const std::string &now, const std::string &expected) {
      if (now != expected) TestFailed(__FILE__, __LINE__, path + ("\n" + now));
    };
    const TEBOCopyArgs options = {.overwrite = 1};
    EQUAL(TEBOCopyDirectoryI(path, "/tmp/copy", &options, FS_EXT4, FS_EXT4, 0), 0);
    // The folder has no stream of its own, so that of b must not be found in its place.
    EQUAL(TEBOEAOpen(EA_LAYOUT_FILE, path, EA_STREAM, O_RDONLY, 0), -1);
    check(Shell("cd /tmp/copy; grep -r . * | sort; cat /tmp/@eaDir/copy@*; rm -r /tmp/copy /tmp/@eaDir/copy@*"),
          kFiles + std::string("own\n"));
    EQUAL(TEBOEARemove(path, FS_EXT4, nullptr), 0);
    check(Shell("cd /tmp/sub; grep -r . * | sort; ls -d /tmp/@eaDir 2> /dev/null | cat"), kFiles);
  }
}
