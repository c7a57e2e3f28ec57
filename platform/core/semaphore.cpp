#include <sys/sem.h>

#include "core_internal.h"

// A new one is 0, which is taken. The first process that opens it sets it free, once: the second one of the set tells
// that it was done, and both change at the same time.
int TLIBCSemOpen(int key) {
  const int semaphore = semget(key, 2, IPC_CREAT | 0666);
  if (semaphore < 0) return RECORD(TLIBC_ERR_FAILURE);
  struct sembuf free[] = {{1, 0, IPC_NOWAIT}, {1, 1, 0}, {0, 1, 0}};
  return semop(semaphore, free, 3) == 0 || errno == EAGAIN ? semaphore : RECORD(TLIBC_ERR_FAILURE);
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
