// What the tests of copies share: file systems to copy between, and trees to compare.
#pragma once

#include <signal.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <tebosdk/copy.h>

#include "tests/test.h"

// Mounts a new file system on a folder.
void MountNew(const std::string &type, const std::string &folder, const std::string &size = "600M");

// Fills a folder with all that ext4 and btrfs can hold.
void MakeTree(const std::string &folder);

// Makes a file with an attribute, Finder info and a resource fork.
void MakeFileWithMetadata(const std::string &path);

// Fails unless two trees are alike: names, content and its holes, links, owners, modes, times, attributes, ACLs.
void CheckSameTree(const std::string &folder, const std::string &expected);

// Keeps everything, as "cp -a" does.
inline constexpr TEBOCopyArgs kKeepAll = {.overwrite = 1, .keepOwner = 1, .copyACL = 1};

// Skips the case under an emulator, which traces no processes.
void NeedsTracing();

// Does a piece of work over and over in a process of its own that is killed where a system call begins, each time some
// later (with EVERY_FAULT one), until the work comes to its end. `check` is told each time whether it did.
template <class Work, class Check>
void KillAtEachCall(const Work &work, const Check &check) {
  NeedsTracing();
  const int step = getenv("EVERY_FAULT") ? 1 : 3;
  for (int calls = 0;; calls += step) {
    const pid_t worker = fork();
    if (worker == 0) {
      ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
      raise(SIGSTOP);
      _exit(work() ? 0 : 1);
    }
    int status;
    waitpid(worker, &status, 0);
    for (int i = 0; i <= 2 * calls && WIFSTOPPED(status); i++) {  // it stops where a call ends, too
      ptrace(PTRACE_SYSCALL, worker, nullptr, nullptr);
      waitpid(worker, &status, 0);
    }
    const bool ended = WIFEXITED(status);
    if (ended) {
      EQUAL(status, 0);
    } else {
      kill(worker, SIGKILL);
      waitpid(worker, &status, 0);
    }
    check(ended);
    if (!ended) continue;
    CHECK(calls > 10);
    return;
  }
}
