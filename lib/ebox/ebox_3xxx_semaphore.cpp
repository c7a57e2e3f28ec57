#include "common/common.h"

#include <sys/sem.h>
#include <tebosdk/ebox.h>

int TEBOEBox3xxxSemGet(EBOX_UNIT_HANDLE *chip, int *semaphore) {
  const AsRoot root;
  if (INVALID(!chip || !semaphore)) return 0;
  const auto key = static_cast<key_t>(0x10953726 + chip->host);
  // A new semaphore is taken. The second one of the set tells that the first was freed, and both change in one step:
  // the first process does it, and can't be killed halfway.
  sembuf free[] = {{1, 0, IPC_NOWAIT}, {1, 1, 0}, {0, 1, 0}};
  *semaphore = semget(key, 2, IPC_CREAT | 0666);
  if (*semaphore >= 0) return semop(*semaphore, free, 3) == 0 || errno == EAGAIN;
  // Other programs make a set of one. When it was never used and is taken, its maker has ended before freeing it.
  semid_ds state{};
  *semaphore = semget(key, 1, 0666);
  if (*semaphore < 0 || semctl(*semaphore, 0, IPC_STAT, &state) != 0) return RECORD(kErrLock), 0;
  sembuf freeSingle[] = {{0, 0, IPC_NOWAIT}, {0, 1, 0}};
  return state.sem_otime != 0 || semop(*semaphore, freeSingle, 2) == 0 || errno == EAGAIN;
}

static int Change(EBOX_UNIT_HANDLE *chip, short by) {
  if (INVALID(!chip)) return 0;
  if (chip->semaphore < 0 && !TEBOEBox3xxxSemGet(chip, &chip->semaphore))
    return FAIL(kErrLock, "TEBOEBox3xxxSemGet fail\n"), 0;
  sembuf change{0, by, SEM_UNDO};
  if (TEMP_FAILURE_RETRY(semop(chip->semaphore, &change, 1)) == 0) return 1;
  return FAIL(kErrLock, "semop fail semid %d errno %d\n", chip->semaphore, errno), 0;
}

int TEBOEBox3xxxWait(EBOX_UNIT_HANDLE *chip) { return Change(chip, -1); }
int TEBOEBox3xxxSignal(EBOX_UNIT_HANDLE *chip) { return Change(chip, 1); }
