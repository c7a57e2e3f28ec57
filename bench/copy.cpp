// Copying a large file and a folder of small ones, beside what "cp -a" needs for the same.
#include <sys/statvfs.h>
#include <sys/wait.h>
#include <tebosdk/copy.h>

#include "base/system.h"

namespace {

// Times the library's copy calls and "cp -a" in a temporary folder, where "source" and "copy" are
// relative names used again and again. main forks: the child measures, the parent waits and then
// deletes the folder. Measure makes "source" a folder first; Compare removes it at its end, which
// frees the name for the large file.
constexpr int kFiles = 20000;
constexpr uint64_t kLargeSize = uint64_t{4} << 30;

void Require(bool success, const char *what) {
  if (success) return;
  printf("%s: %m\n", what);
  exit(1);
}

double Now() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

void Write(const std::string &path, const std::string &block, uint64_t size) {
  const Fd fd = Open(path.c_str(), O_WRONLY | O_CREAT);
  // Only whole blocks are written, so size is rounded up: size 1 with a block of 4096 bytes gives
  // a file of 4096 bytes. An empty block would never end the loop.
  for (uint64_t done = 0; done < size; done += block.size()) Require(WriteAll(fd.Get(), block), path.c_str());
}

// Both take turns, so that whatever else the machine does meets both; what the other has left to write is written first.
void Compare(const char *what, int rounds, int (*copy)(const char *, const char *, const TEBOCopyArgs *)) {
  const TEBOCopyArgs all = {.overwrite = 1, .keepOwner = 1, .copyACL = 1};
  std::vector<double> ours, theirs;
  // Even passes are ours and odd ones theirs: 9 rounds make 18 passes.
  for (int round = 0; round < 2 * rounds; round++) {
    sync();
    const double start = Now();
    if (round % 2 == 0)
      Require(copy("source", "copy", &all) == 0, what);
    else
      Require(system("cp -a source copy") == 0, "cp -a");
    (round % 2 == 0 ? ours : theirs).push_back(Now() - start);
    // The copy has to go before the next pass, as "cp -a" would put the source inside a folder
    // that exists. The time has been taken by then.
    Require(system("rm -r copy") == 0, "rm");
  }
  for (auto *times : {&ours, &theirs}) std::sort(times->begin(), times->end());
  // With 9 sorted times, index 4 is the median.
  const double a = ours[ours.size() / 2], b = theirs[theirs.size() / 2];
  printf("%-28s %8.3f s    cp -a %18.3f s %8.2f x\n", what, a, b, b / a);
  Require(system("rm -r source") == 0, "rm");
}

void Measure() {
  std::string block(1 << 20, '\0');
  const Fd random = Open("/dev/urandom", O_RDONLY);
  Require(read(random.Get(), block.data(), block.size()) == static_cast<ssize_t>(block.size()), "/dev/urandom");

  printf("%-28s %10s    %-5s %20s %10s\n", "", "ours", "", "theirs", "faster");
  Require(mkdir("source", 0755) == 0, "source");
  // Each file takes a window one byte further on, so contents differ: file 0 has bytes 0 to 4095,
  // file 1 has 1 to 4096. The last window ends at 24,095, well within the block.
  for (int i = 0; i < kFiles; i++) Write(Format("source/%d", i), block.substr(static_cast<size_t>(i), 4096), 1);
  Compare("a folder of 20,000 files", 9, TEBOFileCopyDirectory);

  Write("source", block, kLargeSize);
  Compare("a file of 4 GiB", 5, TEBOFileCopy);
}

}  // namespace

int main() {
  const Heap<char> program(realpath("/proc/self/exe", nullptr));
  std::string build = program.get();  // BUILD/bench/copy
  // Two cuts lead from BUILD/bench/copy to BUILD, so the copies lie beside the build folder, on
  // the same disk as a rule.
  for (int i = 0; i < 2; i++) build.resize(build.rfind('/'));
  std::string folder = build + "-copies.XXXXXX";
  Require(mkdtemp(folder.data()) && chdir(folder.c_str()) == 0, folder.c_str());

  // The parent cleans up, whatever becomes of the measurement.
  signal(SIGINT, SIG_IGN);
  const pid_t child = fork();
  if (child == 0) {
    // The child inherits the ignored signal. With the default back, Ctrl+C ends it while the
    // parent lives on to clean up.
    signal(SIGINT, SIG_DFL);
    struct statvfs room;
    Require(statvfs(".", &room) == 0, folder.c_str());
    // Source and copy take 4 GiB each, and 1 GiB is left to spare: 9 GiB.
    if (static_cast<uint64_t>(room.f_bavail) * room.f_frsize < 2 * kLargeSize + (1 << 30)) {
      printf("copies: skipped, %s has less than 9 GiB free\n", folder.c_str());
      exit(0);
    }
    Measure();
    exit(0);
  }
  // If waitpid fails, the -1 stays and the program reports failure.
  int status = -1;
  waitpid(child, &status, 0);
  const bool clean = chdir("/") == 0 && system(("rm -rf '" + folder + "'").c_str()) == 0;
  return status == 0 && clean ? 0 : 1;
}
