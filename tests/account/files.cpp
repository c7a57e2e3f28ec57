#include <tebosdk/account.h>

#include "tests/test.h"

namespace {

constexpr const char *kFiles[] = {"/tmp/disk/passwd", "/tmp/disk/shadow", nullptr};
constexpr mode_t kModes[] = {0644, 0600};

int Replace(const std::string &first, const std::string &second, int discard = 0) {
  FILE *files[2];
  EQUAL(TEBOTmpFilesOpen(files, kFiles, ".tmp"), 0);
  EQUAL(Shell("stat -c %a /tmp/disk/*.tmp"), "600\n600\n");
  fwrite(first.data(), 1, first.size(), files[0]);
  fwrite(second.data(), 1, second.size(), files[1]);
  return TEBOTmpFilesRename(files, kFiles, ".tmp", kModes, discard);
}

}  // namespace

TEST("files that are written beside their old ones take their places together, unless one of them isn't whole") {
  Shell("mkdir /tmp/disk; mount -t tmpfs -o size=1m disk /tmp/disk");
  const auto state = [] { return Shell("cd /tmp/disk; stat -c '%n %a' *; cat *"); };
  EQUAL(Replace("ann:1\n", "ann:x\n"), 0);
  const std::string before = "passwd 644\nshadow 600\nann:1\nann:x\n";
  EQUAL(state(), before);
  EQUAL(Replace("bob:1\n", "bob:x\n", 1), 0);
  EQUAL(state(), before);
  EQUAL(Replace("bob:1\n", std::string(2 << 20, 'x')), -1);  // the disk is full
  EQUAL(TLIBCErrGet(), kErrWrite);
  EQUAL(state(), before);

  FILE *files[2];
  Shell("mkdir /tmp/disk/shadow.tmp");
  EQUAL(TEBOTmpFilesOpen(files, kFiles, ".tmp"), -1);
  EQUAL(TEBOTmpFilesRename(files, kFiles, ".tmp", kModes, 0), -1);
  Shell("rmdir /tmp/disk/shadow.tmp");
  EQUAL(state(), before);
}

TEST("a cache gives the lines back that it was built from, and passes over what is none") {
  Put("/tmp/lines", "# no line\nbob:2:b\nshort\nAnn:1:a\n");
  PTLIBCBDB cache = TLIBCBdbOpen("/tmp/cache", TLIBC_BDB_CREATE, 0);
  EQUAL(TEBODbBuildFromConf(cache, "/tmp/lines", 3, nullptr, nullptr), 0);
  FILE *file = fopen("/tmp/written", "w");
  EQUAL(TEBODbDumpToConf(cache, file, nullptr, nullptr), 0);
  fclose(file);
  EQUAL(Text("/tmp/written"), "Ann:1:a\nbob:2:b\n");
  EQUAL(TEBODbBuildFromConf(cache, "/tmp/none", 3, nullptr, nullptr), -1);
  TLIBCBdbClose(cache);
}
