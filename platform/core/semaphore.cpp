#include <sys/sem.h>

#include "core_internal.h"

int TLIBCSemOpen(int key) {
  // A new semaphore is 0, which is taken, until its maker sets it free: nobody gets it too early.
  int semaphore = semget(key, 1, IPC_CREAT | IPC_EXCL | 0666);
  if (semaphore >= 0) return semctl(semaphore, 0, SETVAL, 1) < 0 ? FAIL(TLIBC_ERR_FAILURE) : semaphore;
  semaphore = errno == EEXIST ? semget(key, 1, 0) : -1;
  return semaphore < 0 ? FAIL(TLIBC_ERR_FAILURE) : semaphore;
}

int TLIBCSemLock(int semaphore) {
  struct sembuf take = {0, -1, SEM_UNDO};
  return TEMP_FAILURE_RETRY(semop(semaphore, &take, 1)) < 0 ? FAIL(TLIBC_ERR_LOCK) : 0;
}

int TLIBCSemUnlock(int semaphore) {
  // Only a taken one is given back: at 2 it would let in two at once.
  struct sembuf give[] = {{0, 0, IPC_NOWAIT}, {0, 1, SEM_UNDO}};
  return semop(semaphore, give, 2) < 0 ? FAIL(TLIBC_ERR_UNLOCK) : 0;
}

int TLIBCSemClose(int semaphore) { return semaphore < 0 ? FAIL(TLIBC_ERR_BAD_PARAMETER) : 0; }
