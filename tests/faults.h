// Faults on purpose: a piece of work is done over and over, each time with a later one of its writing system calls
// spoiled. "make test-faults" spoils every single one, a plain run a sample.
#pragma once

#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <sys/user.h>
#include <sys/wait.h>

#include "tests/test.h"

#ifdef __x86_64__
#include <sys/reg.h>
#endif

enum Fault { kKilled, kRefused };

inline bool IsWritingCall(uint64_t call) {
  switch (call) {
    case SYS_write:
    case SYS_pwrite64:
    case SYS_fsync:
    case SYS_fdatasync:
    case SYS_ftruncate:
    case SYS_renameat2:
    case SYS_unlinkat:
    case SYS_linkat:
#ifdef SYS_rename
    case SYS_rename:
    case SYS_unlink:
    case SYS_link:
#endif
      return true;
    default:
      return false;
  }
}

// Calls check(ended, result) after each try: whether the work came to its end, and what it gave. The last try is left in
// peace. Programs that the work starts are not spoiled. A plain run spoils one call out of so many.
template <class Work, class Check>
void SpoilEachWrite([[maybe_unused]] Fault fault, [[maybe_unused]] const Work &work,
                    [[maybe_unused]] const Check &check, [[maybe_unused]] int outOf = 5) {
#ifndef __x86_64__
  TestSkipped("system calls are spoiled on x86-64 only");
#else
#ifdef __SANITIZE_ADDRESS__
  int step = 40;  // which takes several times as long
#else
  int step = getenv("EVERY_FAULT") ? 1 : outOf;
#endif
  const time_t begin = time(nullptr);
  for (int spoiled = 1, more = 1; more; spoiled += step) {
    if (!getenv("EVERY_FAULT") && time(nullptr) - begin > 6) step *= 2;  // a busy machine tries fewer
    const pid_t worker = fork();
    if (worker == 0) {
      ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
      raise(SIGSTOP);
      _exit(work() ? 0 : 1);
    }
    int status, calls = 0;
    waitpid(worker, &status, 0);
    ptrace(PTRACE_SETOPTIONS, worker, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
    more = 0;
    for (bool refuse = false; WIFSTOPPED(status);) {
      const int signal = WSTOPSIG(status);
      __ptrace_syscall_info info{};
      if (signal == (SIGTRAP | 0x80)) ptrace(PTRACE_GET_SYSCALL_INFO, worker, sizeof info, &info);
      if (refuse && info.op == PTRACE_SYSCALL_INFO_EXIT) {
        ptrace(PTRACE_POKEUSER, worker, sizeof(long) * RAX, -long{ENOSPC});
        refuse = false;
      }
      if (info.op == PTRACE_SYSCALL_INFO_ENTRY && IsWritingCall(info.entry.nr) && ++calls == spoiled) {
        more = 1;
        if (fault == kKilled) {
          kill(worker, SIGKILL);
        } else {
          ptrace(PTRACE_POKEUSER, worker, sizeof(long) * ORIG_RAX, -1);
          refuse = true;
        }
      }
      const bool passOn = signal != SIGSTOP && !(signal & 0x80) && signal != SIGTRAP;
      ptrace(PTRACE_SYSCALL, worker, nullptr, passOn ? signal : 0);
      waitpid(worker, &status, 0);
    }
    check(WIFEXITED(status), WIFEXITED(status) && WEXITSTATUS(status) == 0);
  }
#endif
}
