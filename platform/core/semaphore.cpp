#include <sys/sem.h>

#include "base/deadline.h"
#include "core_internal.h"

// A new semaphore is 0, which is taken, until its maker sets it free: nobody gets it too early. One whose maker was killed
// before that has never been touched, and the next who comes sets it free.
int TLIBCSemOpen(int key) {
  int semaphore = semget(key, 1, IPC_CREAT | IPC_EXCL | 0666);
  const bool isMaker = semaphore >= 0;
  if (!isMaker && errno == EEXIST) semaphore = semget(key, 1, 0);
  if (semaphore < 0) return RECORD(TLIBC_ERR_FAILURE);
  const auto isReady = [=] {
    semid_ds status{};
    return semctl(semaphore, 0, IPC_STAT, &status) != 0 || status.sem_otime != 0 || semctl(semaphore, 0, GETVAL) != 0;
  };
  if (!isMaker)
    for (Deadline end(1); !isReady() && end.Sleep();) {
    }
  struct sembuf free[] = {{0, 0, IPC_NOWAIT}, {0, 1, 0}};
  if ((isMaker || !isReady()) && semop(semaphore, free, 2) != 0 && errno != EAGAIN) return RECORD(TLIBC_ERR_FAILURE);
  return semaphore;
}

int TLIBCSemLock(int semaphore) {
  struct sembuf take = {0, -1, SEM_UNDO};
  return TEMP_FAILURE_RETRY(semop(semaphore, &take, 1)) < 0 ? RECORD(TLIBC_ERR_LOCK) : 0;
}

int TLIBCSemUnlock(int semaphore) {
  // Only a taken one is given back: at 2 it would let in two at once.
  struct sembuf give[] = {{0, 0, IPC_NOWAIT}, {0, 1, SEM_UNDO}};
  return semop(semaphore, give, 2) < 0 ? RECORD(TLIBC_ERR_UNLOCK) : 0;
}

int TLIBCSemClose(int semaphore) { return semaphore < 0 ? RECORD(TLIBC_ERR_BAD_PARAMETER) : 0; }
