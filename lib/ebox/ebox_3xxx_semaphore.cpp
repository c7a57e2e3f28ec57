#include "common/common.h"

#include <sys/sem.h>
#include <tebosdk/ebox.h>

int TEBOEBox3xxxSemGet(EBOX_UNIT_HANDLE *chip, int *semaphore) {
  if (INVALID(!chip || !semaphore)) return 0;
  const auto key = static_cast<key_t>(0x10953726 + chip->host);
  *semaphore = semget(key, 1, IPC_CREAT | IPC_EXCL | 0666);
  if (*semaphore >= 0) return semctl(*semaphore, 0, SETVAL, 1) == 0;  // free
  if (errno == EEXIST) *semaphore = semget(key, 1, 0666);
  return *semaphore >= 0;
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
