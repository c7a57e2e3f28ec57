/*
 * Checks listing, temporary names and files, touching and file times on real files, mostly with
 * the shell or a second library call as witness. Each case makes the files it needs, and its later
 * steps build on the earlier ones.
 */
#include "tests/test.h"

TEST("a folder's entries are appended in order") {
  Put("/tmp/volume/b", "");
  Shell("cd /tmp/volume && mkdir @brick1 @brick && ln -s nowhere .link");
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  // z is in the list before the folders are read and has to stay in front, so each call sorts its
  // own entries and not the whole list.
  TLIBCSzListPush(&names, "z");
  // The four are .link, @brick, @brick1 and b: a link that leads nowhere counts, . and .. do not.
  EQUAL(TLIBCFileEnumDir("/tmp/volume", nullptr, 64, &names), 4);
  EQUAL(TLIBCFileEnumDir("/tmp/volume/", "@brick", 0, &names), 2);
  EQUAL(TLIBCFileEnumDir("/tmp/volume/@brick", nullptr, 0, &names), 0);
  EQUAL(TLIBCErrGet(), 0);
  CHECK(TLIBCFileEnumDir("/tmp/absent", nullptr, 0, &names) < 0);
  char *text = nullptr;
  int size = 0;
  TLIBCSzListJoin(names, " ", &text, &size);
  EQUAL(text, "z .link @brick @brick1 b @brick @brick1");
  free(text);
  TLIBCSzListFree(names);
}

TEST("temporary files are new, private and beside their target") {
  Shell("mkdir /tmp/etc && umask 0");
  // /tmp/etc/.hosts. alone has 16 characters, so small has no room for it and the closing null.
  char name[32], small[16], pattern[] = "/tmp/etc/new.XXXXXX";
  EQUAL(TLIBCFileITmpName("/tmp/etc/hosts", name, sizeof name), 0);
  CHECK(std::string_view(name).starts_with("/tmp/etc/.hosts."));
  EQUAL(TLIBCFileExist(name), 0);
  CHECK(TLIBCFileITmpName("/tmp/etc/hosts", small, sizeof small) < 0);
  // Both calls just make up a name, and neither leaves a file.
  EQUAL(Shell("ls /tmp/etc"), "");

  FILE *file = TLIBCFileTempFileOpen(pattern);
  CHECK(file != nullptr);
  fputs("text", file);
  fclose(file);
  EQUAL(Text(pattern), "text");
  EQUAL(Shell("stat -c %a /tmp/etc/*"), "600\n");
  EQUAL(TLIBCFileTempFileOpen(name), nullptr);  // no pattern
}

TEST("touch creates and keeps") {
  EQUAL(TLIBCFileTouch("/tmp/new"), 0);
  Put("/tmp/old", "text");
  EQUAL(TLIBCFileTouch("/tmp/old"), 0);
  EQUAL(Text("/tmp/new") + Text("/tmp/old"), "text");
  EQUAL(TLIBCFileTouch("/tmp/absent/new"), -1);
  EQUAL(errno, ENOENT);
}

TEST("a file's times are carried over to its copy") {
  Put("/tmp/old", "text");
  Shell("cd /tmp && touch -d '2001-02-03 04:05:06.789' old && ln -s old link && touch new");
  TLIBCSTAT old, link, copy;
  // The first call follows the link and describes the text, the second describes the link itself.
  EQUAL(TLIBCFileStat("/tmp/link", 3, &old), 0);
  EQUAL(TLIBCFileLStat("/tmp/link", 1, &link), 0);
  EQUAL(old.size, 4);
  CHECK(S_ISREG(old.mode) && S_ISLNK(link.mode));
  EQUAL(TLIBCFileUTime("/tmp/new", 3, &old), 0);
  const Fd fd = Open("/tmp/new", O_RDONLY);
  EQUAL(TLIBCFileFStat(fd.Get(), 0xB, &copy), 0);
  // The whole time is compared, so the .789 of the second has to be carried over too.
  CHECK(memcmp(&copy.modifyTime, &old.modifyTime, sizeof old.modifyTime) == 0);
  CHECK(memcmp(&copy.accessTime, &old.accessTime, sizeof old.accessTime) == 0);
  CHECK(TLIBCFileStat("/tmp/absent", 3, &old) < 0);
  EQUAL(errno, ENOENT);
}

TEST("a file that is touched in /tmp is no way to another") {
  Shell("ln -s /etc/made /tmp/link && ln -s real /etc/link && mkfifo /etc/pipe");
  // Anybody can put a link into /tmp, so it is not followed there, while the same kind of link in
  // /etc is followed and its target made.
  EQUAL(TLIBCFileTouch("/tmp/link"), -1);
  EQUAL(TLIBCFileSetKeyValue("/tmp/link", "a", "1", nullptr), -1);
  EQUAL(TLIBCFileExist("/etc/made"), 0);
  EQUAL(TLIBCFileTouch("/etc/link"), 0);
  EQUAL(TLIBCFileExist("/etc/real"), 1);
  EQUAL(TLIBCFileTouch("/etc/pipe"), -1);  // and does not wait for a reader
}
