/*
 * Checks the replaceable steps of a copy, then copying between descriptors and the two helpers for
 * names. ReadSize, CopyData and CopyOne log their arguments in the shared string calls, which is
 * compared as a transcript and cleared between parts. The first test adds them one by one to the
 * same steps object, so earlier ones stay set while later ones are tried.
 */
#include "tests/copy/copy_test.h"

namespace {

std::string calls;

uint64_t ReadSize(uint64_t last, uint64_t done) {
  calls += Format("size %d %d\n", static_cast<int>(last), static_cast<int>(done));
  return done == 0 ? 3 : 100 << 20;
}

// Copies just the first four bytes, so the target shows that this step did the work; a shorter
// source makes it fail.
int CopyData(const char *source, const char *destination, int *from, int *to, uint64_t size, TEBO_COPY_PROGRESS,
             TEBO_COPY_CANCELLED, TEBOCopyArgsEx *) {
  calls += Format("data %s %s %d\n", source, destination, static_cast<int>(size));
  char text[8];
  const ssize_t count = read(*from, text, sizeof text);
  if (count < 4) return -1;
  return TEBOWriteFileFd(*to, text, 4) == 4 ? 0 : -1;
}

int CopyOne(const char *source, const char *destination, const TEBOCopyArgs *, int sourceType, int destinationType,
            int belowShare, TEBOCopyArgsEx *) {
  calls += Format("file %s %s %d %d %d\n", source, destination, sourceType, destinationType, belowShare);
  return strstr(source, "bad") ? -1 : 0;
}

}  // namespace

TEST("a caller's steps take the place of the library's own") {
  Put("/tmp/a", "0123456789");
  TEBOCopyArgsEx *steps = TEBOCopyArgsExAlloc();
  EQUAL(TEBOCopyArgsExSetReadWriteData(steps, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);

  EQUAL(TEBOCopyArgsExSetGetReadSize(steps, ReadSize), 0);
  const TEBOCopyArgs options = {.progress = [](uint64_t step, uint64_t done) {
    calls += Format("done %d %d\n", static_cast<int>(step), static_cast<int>(done));
  }};
  EQUAL(TEBOFileCopyEx("/tmp/a", "/tmp/b", &options, steps), 0);
  // Of ten bytes the first step takes 3. The second may take 100 MiB but finds only 7, which makes
  // 10 in all.
  EQUAL(calls, "size 0 0\ndone 3 3\nsize 3 3\ndone 7 10\n");
  EQUAL(Text("/tmp/b"), "0123456789");

  calls.clear();
  EQUAL(TEBOCopyArgsExSetReadWriteData(steps, CopyData), 0);
  EQUAL(TEBOFileCopyEx("/tmp/a", "/tmp/c", nullptr, steps), 0);
  EQUAL(Text("/tmp/c"), "0123");
  // ReadSize is still set but logs nothing: whoever replaces the data step also replaces the
  // asking for sizes.
  EQUAL(calls, "data /tmp/a /tmp/c 10\n");
  Put("/tmp/short", "1");
  EQUAL(TEBOFileCopyEx("/tmp/short", "/tmp/d", nullptr, steps), -1);
  // A failed data step leaves no target behind.
  CHECK(access("/tmp/d", F_OK) != 0);

  calls.clear();
  EQUAL(TEBOCopyArgsExSetCopyFile(steps, CopyOne), 0);
  Shell(
      "mkdir -p /volume1/share/sub && touch /volume1/share/sub/bad && mount -t tmpfs new /tmp/a 2> /dev/null || true");
  // The -1 that CopyOne returns for bad becomes the result for the whole folder.
  EQUAL(TEBOFileCopyDirectoryEx("/volume1/share/sub", "/tmp/sub", nullptr, steps), -1);
  EQUAL(TEBOFileCopyEx("/tmp/a", "/tmp/e", nullptr, steps), 0);
  EQUAL(calls, "file /volume1/share/sub/bad /tmp/sub/bad -1 1 1\nfile /tmp/a /tmp/e -1 -1 1\n");
  TEBOCopyArgsExFree(steps);
}

TEST("descriptors are copied from where they stand, whatever they are") {
  MountNew("ext4", "/tmp/ext4");
  Shell("cd /tmp/ext4 && truncate -s 5G holes && echo end >> holes && printf 0123456789 > text");
  const auto copy = [](const char *from, int flags, off_t start, const char *to, uint64_t size) {
    const Fd source = Open(from, O_RDONLY), target = Open(to, O_WRONLY | O_CREAT | flags);
    CHECK(lseek(source.Get(), start, SEEK_SET) == start);
    return TEBOCopyFileFd(source.Get(), target.Get(), size, nullptr, nullptr);
  };
  EQUAL(copy("/tmp/ext4/text", 0, 2, "/tmp/ext4/a", 5), 0);
  EQUAL(copy("/tmp/ext4/text", O_APPEND, 8, "/tmp/ext4/a", 100), 0);  // the source ends earlier
  // Five bytes from offset 2 are 23456; the second call starts at 8 and adds 89.
  EQUAL(Text("/tmp/ext4/a"), "2345689");
  const off_t start = off_t{5} << 30;
  // The last two sizes lie far beyond the end, and UINT64_MAX would not even fit into off_t; both
  // have to mean the rest of the file.
  for (const uint64_t size : {static_cast<uint64_t>(start) + 4, uint64_t{INT64_MAX}, UINT64_MAX}) {
    EQUAL(copy("/tmp/ext4/holes", 0, 0, "/tmp/ext4/b", size), 0);
    // 5 GiB and four bytes give 5368709124. Eight blocks of 512 bytes are 4 KiB, so the hole took
    // no room in the copy.
    EQUAL(Shell("cd /tmp/ext4 && tail -c 4 b && stat -c '%s %b' b && rm b"), "end\n5368709124 8\n");
  }
  // Over old content a hole has to be written.
  Shell("cd /tmp/ext4 && truncate -s 1M hole && echo end >> hole && yes | head -c 2M > old");
  // The target isn't truncated, so skipping the hole would leave the old text of yes in its place.
  EQUAL(copy("/tmp/ext4/hole", 0, 0, "/tmp/ext4/old", 2 << 20), 0);
  EQUAL(Shell("cd /tmp/ext4 && cmp -n 1048580 hole old"), "");
  // So has one that is added to a file.
  EQUAL(copy("/tmp/ext4/hole", O_APPEND, 0, "/tmp/ext4/new", 2 << 20), 0);
  // With O_APPEND each write goes to the end of the file, so seeking past the hole would lose it.
  EQUAL(Shell("cd /tmp/ext4 && cmp hole new"), "");

  int ends[2];
  // The writing end is closed so that the copy meets the end after 14 bytes instead of waiting for
  // 100.
  CHECK(pipe(ends) == 0 && write(ends[1], "through a pipe", 14) == 14 && close(ends[1]) == 0);
  const Fd target = Open("/tmp/piped", O_WRONLY | O_CREAT);
  EQUAL(TEBOCopyFileFd(ends[0], target.Get(), 100, nullptr, nullptr), 0);
  EQUAL(Text("/tmp/piped"), "through a pipe");
  EQUAL(TEBOCopyFileFd(-1, target.Get(), 1, nullptr, nullptr), -1);
  EQUAL(TEBOCopyFileFd(target.Get(), target.Get(), 1, nullptr, nullptr), -1);  // can't be read
  EQUAL(TLIBCErrGet(), kErrNotFound);
}

TEST("names are made safe for FAT, and free ones found") {
  char name[64];
  EQUAL(TEBOStrReplaceFATReservedChar("/a:b/c\"*:<>?\\|\r\nd.", name, sizeof name), 0);
  // The first folder keeps its colon; after it, ten reserved characters become ten dashes.
  EQUAL(name, "/a:b/c----------d.");
  for (const char *path : {"/", "a:b", ""}) EQUAL(TEBOStrReplaceFATReservedChar(path, name, sizeof name), -1);
  EQUAL(TEBOStrReplaceFATReservedChar("/abc", name, 4), -1);
  EQUAL(TLIBCErrGet(), kErrNoMemory);

  // The link leads nowhere, yet its name is taken, so c gets (2). The number goes before the last
  // extension, but a leading dot or one in a folder's name starts none.
  Shell("cd /tmp && mkdir a.b && touch a.b/c a.tar.gz 'a.tar (1).gz' .hidden && ln -s /nowhere 'a.b/c (1)'");
  const struct {
    const char *path, *free;
  } cases[] = {
      {"/tmp/a.tar.gz", "/tmp/a.tar (2).gz"}, {"/tmp/.hidden", "/tmp/.hidden (1)"}, {"/tmp/a.b/c", "/tmp/a.b/c (2)"}};
  for (const auto &each : cases) {
    EQUAL(Default_GenerateNewName(each.path, name, sizeof name), 0);
    EQUAL(name, each.free);
  }
  // The free name /tmp/a.tar (2).gz has 17 characters and needs an 18th byte for its end.
  EQUAL(Default_GenerateNewName("/tmp/a.tar.gz", name, 17), -1);
  // With 1 to 98 taken the search gives up, so 99 is not offered.
  Shell("cd /tmp && for i in $(seq 98); do touch \"x ($i)\"; done");
  EQUAL(Default_GenerateNewName("/tmp/x", name, sizeof name), -1);
}
