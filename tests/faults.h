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

// What a full disk may refuse. A change of owner, mode or times needs no room.
inline bool IsWritingCall(const __ptrace_syscall_info &info) {
  switch (info.entry.nr) {
    case SYS_openat:  // for a new file: an old one can still be opened
      return info.entry.args[2] & O_EXCL || (info.entry.args[2] & O_TMPFILE) == O_TMPFILE;
    case SYS_write:
    case SYS_pwrite64:
    case SYS_sendfile:
    case SYS_fallocate:
    case SYS_fsync:
    case SYS_fdatasync:
    case SYS_ftruncate:
    case SYS_setxattr:
    case SYS_lsetxattr:
    case SYS_fsetxattr:
    case SYS_renameat2:
    case SYS_unlinkat:
    case SYS_linkat:
    case SYS_symlinkat:
    case SYS_mkdirat:
#ifdef SYS_renameat
    case SYS_renameat:
#endif
#ifdef SYS_rename
    case SYS_rename:
    case SYS_unlink:
    case SYS_link:
    case SYS_symlink:
    case SYS_mkdir:
    case SYS_rmdir:
#endif
      return true;
    default:
      return false;
  }
}

// What came of one try.
struct SpoiledTry {
  bool ended, done, more;  // the work came to its end, and gave true; there were as many writing calls
};

#ifdef __x86_64__
// Traces one try, and spoils one writing call. Its only children are the worker and, if wanted, what that forks.
template <class Work>
SpoiledTry SpoilWrite(Fault fault, const Work &work, int spoiled, bool forksToo) {
  SpoiledTry result{};
  const pid_t worker = fork();
  if (worker == 0) {
    ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    raise(SIGSTOP);
    _exit(work() ? 0 : 1);
  }
  int status, calls = 0;
  waitpid(worker, &status, 0);
  constexpr long kForks = PTRACE_O_TRACEFORK | PTRACE_O_TRACEVFORK | PTRACE_O_TRACECLONE | PTRACE_O_TRACEEXEC;
  ptrace(PTRACE_SETOPTIONS, worker, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL | (forksToo ? kForks : 0));
  ptrace(PTRACE_SYSCALL, worker, nullptr, 0);
  for (pid_t process, refused = 0; (process = waitpid(-1, &status, __WALL)) > 0;) {
    if (!WIFSTOPPED(status)) {
      if (process == worker) result.ended = WIFEXITED(status), result.done = result.ended && WEXITSTATUS(status) == 0;
      continue;
    }
    const int signal = WSTOPSIG(status);
    if (status >> 16 == PTRACE_EVENT_EXEC) {
      ptrace(PTRACE_DETACH, process, nullptr, 0);
      continue;
    }
    __ptrace_syscall_info info{};
    if (signal == (SIGTRAP | 0x80)) ptrace(PTRACE_GET_SYSCALL_INFO, process, sizeof info, &info);
    if (process == refused && info.op == PTRACE_SYSCALL_INFO_EXIT) {
      ptrace(PTRACE_POKEUSER, process, sizeof(long) * RAX, -long{ENOSPC});
      refused = 0;
    }
    if (info.op == PTRACE_SYSCALL_INFO_ENTRY && IsWritingCall(info) && ++calls == spoiled) {
      result.more = true;
      if (fault == kKilled) {
        kill(process, SIGKILL);
      } else {
        ptrace(PTRACE_POKEUSER, process, sizeof(long) * ORIG_RAX, -1);
        refused = process;
      }
    }
    const bool passOn = signal != SIGSTOP && !(signal & 0x80) && signal != SIGTRAP;
    ptrace(PTRACE_SYSCALL, process, nullptr, passOn ? signal : 0);
  }
  return result;
}

// Kills the work before the first writing call at which a condition is true.
template <class Work, class Condition>
void KillWhen(const Condition &isTime, const Work &work) {
  const pid_t worker = fork();
  if (worker == 0) {
    ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    raise(SIGSTOP);
    work();
    _exit(0);
  }
  int status;
  waitpid(worker, &status, 0);
  ptrace(PTRACE_SETOPTIONS, worker, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
  for (int signal = 0;;) {
    ptrace(PTRACE_SYSCALL, worker, nullptr, signal);  // fails when it was killed: its locks are free once it has ended
    if (waitpid(worker, &status, __WALL) <= 0 || !WIFSTOPPED(status)) return;
    __ptrace_syscall_info info{};
    signal = WSTOPSIG(status) == (SIGTRAP | 0x80) ? 0 : WSTOPSIG(status);
    if (signal == 0) ptrace(PTRACE_GET_SYSCALL_INFO, worker, sizeof info, &info);
    if (info.op == PTRACE_SYSCALL_INFO_ENTRY && IsWritingCall(info) && isTime()) kill(worker, SIGKILL);
  }
}
#endif

// Calls check(ended, result) after each try: whether the work came to its end, and what it gave. The last try is left in
// peace. Programs that the work starts are not spoiled, and processes that it forks only with forksToo: work that outlives
// its caller is done in one. A plain run spoils one call out of so many.
template <class Work, class Check>
void SpoilEachWrite([[maybe_unused]] Fault fault, [[maybe_unused]] const Work &work,
                    [[maybe_unused]] const Check &check, [[maybe_unused]] int outOf = 5,
                    [[maybe_unused]] bool forksToo = false) {
#ifndef __x86_64__
  TestSkipped("system calls are spoiled on x86-64 only");
#else
#ifdef __SANITIZE_ADDRESS__
  int step = 40;  // which takes several times as long
#else
  int step = getenv("EVERY_FAULT") ? 1 : outOf;
#endif
  const time_t begin = time(nullptr);
  SpoiledTry last{.more = true};
  for (int spoiled = 1; last.more; spoiled += step) {
    if (!getenv("EVERY_FAULT") && time(nullptr) - begin > 6) step *= 2;  // a busy machine tries fewer
    int ends[2];
    CHECK(pipe(ends) == 0);
    const pid_t tracer = fork();
    if (tracer == 0) {
      last = SpoilWrite(fault, work, spoiled, forksToo);
      _exit(write(ends[1], &last, sizeof last) != sizeof last);
    }
    close(ends[1]);
    CHECK(read(ends[0], &last, sizeof last) == sizeof last);
    close(ends[0]);
    waitpid(tracer, nullptr, 0);
    check(last.ended, last.done);
  }
#endif
}
