/*
 * Checks the storage locks between processes: who gets one, what a refusal reports, and how a lock
 * becomes free again. Start forks a holder and returns once it has its lock, and Kill ends it
 * without any release, so the cases can tell a lock that was given back from one whose holder
 * died. Pass does the same round for the service lock, which also keeps a state file with the pids
 * of running actions.
 */
#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/space.h>
#include <time.h>

#include "tests/forking_thread.h"

namespace {

// Runs in a process of its own, which stays until it is killed; gives its pid when it is ready.
template <class Work>
pid_t Start(Work work) {
  int ready[2];
  CHECK(pipe(ready) == 0);
  const pid_t pid = fork();
  if (pid == 0) {
    work();
    CHECK(write(ready[1], "x", 1) == 1);
    // pause returns after a handled signal, so it is called again and again.
    for (;;) pause();
  }
  char byte;
  // With this end open here, read would wait forever for a child that died early. Closed, it gives
  // 0 and the check fails.
  close(ready[1]);
  CHECK(read(ready[0], &byte, 1) == 1);
  close(ready[0]);
  return pid;
}

void Kill(pid_t pid) {
  kill(pid, SIGKILL);
  // Waiting makes sure that the process is gone, and with it its open files, before the next lock
  // is tried.
  waitpid(pid, nullptr, 0);
}

constexpr char kServiceState[] = "/tmp/space/lock/service_action";

// Goes through a storage action's begin or end, and gives what it had to do.
int Pass(int action) {
  int decision = 0;
  // The decision is 1 for the caller that has to stop or start the services and 2 when there is
  // nothing to do.
  const int lock = TEBOSpaceLockService(action, &decision);
  CHECK(lock >= 0);
  TEBOSpaceServiceUnLock(lock, action);
  return decision;
}

}  // namespace

TEST("a storage lock keeps other processes out until it is released or its holder dies") {
  const pid_t holder = Start([] { CHECK(TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 1) >= 0); });
  EQUAL(TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 0), -1);
  EQUAL(TLIBCErrGet(), kErrTimeout);
  SPACE_LOCK_STATE state;
  EQUAL(TEBOSpaceLockGet(TEBOLockFileGet(SPACE_LOCK_ISCSI_LUN), &state), 0);
  EQUAL(state.value, 0);
  EQUAL(state.pid, holder);

  // An alarm on the way neither ends the waiting nor lengthens it.
  signal(SIGALRM, [](int) {});
  const time_t begin = time(nullptr);
  alarm(1);
  EQUAL(TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 2), -1);
  EQUAL(TLIBCErrGet(), kErrTimeout);
  CHECK(time(nullptr) - begin >= 1 && time(nullptr) - begin <= 10);

  const int other = TEBOSpaceLock(SPACE_LOCK_VG, 1);
  CHECK(other >= 0);
  Kill(holder);
  const int lock = TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 5);
  CHECK(lock >= 0 && lock != other);
  TEBOSpaceUnLock(lock);
  TEBOSpaceUnLock(lock);  // once too often
  // The second release did no harm: the lock can be had again, under the same number. The next
  // line shows that its own process can't take it twice.
  EQUAL(TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 5), lock);
  EQUAL(TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 0), -1);
  TEBOSpaceUnLock(lock);
  const pid_t next = Start([] { CHECK(TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 1) >= 0); });
  TEBOSpaceUnLock(lock);  // it is another's now
  EQUAL(TEBOSpaceLock(SPACE_LOCK_ISCSI_LUN, 0), -1);
  Kill(next);

  EQUAL(TEBOSpaceLock(0x2000, 1), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  EQUAL(TEBOSpaceLockDel(TEBOLockFileGet(SPACE_LOCK_VG)), 0);
  EQUAL(TEBOSpaceLockGet("/tmp/space/lock/none", &state), -1);
  EQUAL(TLIBCErrGet(), kErrVanished);
}

TEST("workers that another thread forks meanwhile keep no storage lock from others") {
  const time_t begin = time(nullptr);
  const ForkingThread forker;
  for (int i = 0; i < 3000; i++) {
    const int lock = TEBOSpaceLock(SPACE_LOCK_SEQUENCE, 5);
    CHECK(lock >= 0);
    TEBOSpaceUnLock(lock);
  }
  CHECK(time(nullptr) - begin < 60);  // else it has waited until they ended
}

TEST("several storage locks are taken together or not at all") {
  // The fives are no result of a failed call, so the -1 below must have been written by it.
  int locks[2] = {5, 5};
  EQUAL(TEBOSpaceLockMulti(SPACE_LOCK_BATCH | SPACE_LOCK_SERVICE, 1, locks, 1), -1);
  const pid_t holder = Start([] { CHECK(TEBOSpaceLock(SPACE_LOCK_SERVICE, 1) >= 0); });
  EQUAL(TEBOSpaceLockMulti(SPACE_LOCK_BATCH | SPACE_LOCK_SERVICE, 0, locks, 2), -1);
  EQUAL(locks[0], -1);
  Kill(holder);
  // This would time out if the failed attempt had kept SPACE_LOCK_BATCH, since a process can't
  // take a lock again that it holds.
  EQUAL(TEBOSpaceLockMulti(SPACE_LOCK_BATCH | SPACE_LOCK_SERVICE, 1, locks, 2), 0);
  EQUAL(TEBOSpaceLock(SPACE_LOCK_SERVICE, 0), -1);
  TEBOSpaceUnLockMulti(locks, 2);
  Kill(Start([] { CHECK(TEBOSpaceLock(SPACE_LOCK_SERVICE, 1) >= 0); }));
}

TEST("the first storage action stops the services, the last one starts them") {
  EQUAL(Pass(SPACE_SERVICE_STOP), 1);
  EQUAL(Text(kServiceState), Format("[ALL]\nstatus=stopped \npid_list=%d \n\n", getpid()));
  EQUAL(Pass(SPACE_SERVICE_STOP), 2);  // the same process, for an action within
  const pid_t other = Start([] { EQUAL(Pass(SPACE_SERVICE_STOP), 2); });
  // Two stops of this process need two starts. Both give 2, as the other process is still listed.
  EQUAL(Pass(SPACE_SERVICE_START), 2);
  EQUAL(Pass(SPACE_SERVICE_START), 2);
  EQUAL(Text(kServiceState), Format("[ALL]\nstatus=stopped \npid_list=%d \n\n", other));
  EQUAL(Pass(SPACE_SERVICE_STOP), 2);
  Kill(other);
  int decision;
  const int lock = TEBOSpaceLockService(SPACE_SERVICE_START, &decision);
  // The killed process never called start, but its pid no longer counts, so this start is the last
  // one.
  EQUAL(decision, 1);
  // The state is "starting" while the lock is held, and the unlock turns it into "started".
  CHECK(Text(kServiceState).find("status=starting ") != std::string::npos);
  TEBOSpaceServiceUnLock(lock, SPACE_SERVICE_START);
  EQUAL(Text(kServiceState), "[ALL]\nstatus=started \npid_list= \n\n");
  // No stop is left that this start could belong to.
  EQUAL(TEBOSpaceLockService(SPACE_SERVICE_START, &decision), -1);
  EQUAL(TEBOSpaceLockService(3, &decision), -1);
}
