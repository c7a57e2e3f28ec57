/*
 * Provides locks between processes, each a System V semaphore tied to a lock file, with the value
 * 1 for free and 0 for taken. TEBOSpaceLock finds the path for a bit, opens or makes the semaphore
 * and waits for it; the id it returns is what TEBOSpaceUnLock needs later. The kernel's undo count
 * gives a lock back when its holder ends, and the pid of the last operation decides who may
 * release it. TEBOSpaceLockMulti builds on the single lock and takes back what it has when one
 * fails.
 */
#include "common/common.h"

#include <sys/file.h>
#include <sys/ipc.h>
#include <sys/sem.h>
#include <time.h>

#include "base/forks.h"
#include "base/lock_log.h"
#include "space/space_internal.h"

// TEBOSpaceLockMulti takes locks in the order of these rows, so two such calls with overlapping
// sets can't each hold what the other waits for. The zero bit ends the table, and its null path is
// the answer for an unknown bit.
const SPACE_LOCK_FILE rgLockFile[] = {
    {SPACE_LOCK_BATCH, "/tmp/space/lock/action_batch.lock"},
    {SPACE_LOCK_SERVICE, "/tmp/space/lock/action_service.lock"},
    {SPACE_LOCK_VG, "/tmp/space/lock/action_lvm_vg.lock"},
    {SPACE_LOCK_ISCSI_PROGRESS, "/tmp/space/lock/action_iscsi_progress.lock"},
    {SPACE_LOCK_ISCSI_LUN, "/tmp/space/lock/action_iscsi_lun_conf.lock"},
    {SPACE_LOCK_ISCSI_TARGET, "/tmp/space/lock/action_iscsi_trg_conf.lock"},
    {SPACE_LOCK_ISCSI_MAPPING, "/tmp/space/lock/action_iscsi_mapping_conf.lock"},
    {SPACE_LOCK_ISCSI_ACL, "/tmp/space/lock/action_iscsi_acl_conf.lock"},
    {SPACE_LOCK_LUN_BACKUP, "/tmp/space/lock/action_lunbkpfile_conf.lock"},
    {SPACE_LOCK_ISCSI_FAMILY, "/tmp/space/lock/action_iscsi_family_conf.lock"},
    {SPACE_LOCK_SNAPSHOT_PROGRESS, "/tmp/space/lock/action_iscsi_snapshot_progress.lock"},
    {SPACE_LOCK_SEQUENCE, "/tmp/space/lock/action_get_seq.lock"},
    {SPACE_LOCK_ISCSI_SST, "/tmp/space/lock/action_iscsi_sst_conf.lock"},
    {0, nullptr},
};

namespace {

constexpr int kFree = 1;

// Opens the semaphore that belongs to a lock file, or makes both. The file is locked meanwhile, so that a new semaphore
// that is neither free nor was ever taken is known to be one whose maker has died.
int OpenSemaphore(const char *path) {
  if (TEBOSpaceTmpFolderCreate() < 0) return -1;
  if (mkdir("/tmp/space/lock", 0755) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "Failed to mkdir %s, errno=%m", "/tmp/space/lock");
  const Fd file = KeptFromForks::Opened([path] { return Open(path, O_RDONLY | O_CREAT | O_NOFOLLOW); });
  if (!file) return FAIL(kErrOpen, "failed to fopen(%s), errno=%m", path);
  if (TEMP_FAILURE_RETRY(flock(file.Get(), LOCK_EX)) != 0) return FAIL(kErrLock, "failed to flock(%s), errno=%m", path);
  // The key comes from the file's device and inode, so the file must exist by now, and one that
  // was deleted and made again may lead to another semaphore.
  const key_t key = ftok(path, 0);
  if (key == -1) return FAIL(kErrStat, "failed to ftok(%s), errno=%m", path);
  const int semaphore = semget(key, 1, IPC_CREAT | 0666);
  if (semaphore < 0) return FAIL(kErrQuery, "semget fail (%s) errno = %m", path);
  semid_ds state{};  // a kernel of 32 bits leaves half of a time as it was
  if (semctl(semaphore, 0, IPC_STAT, &state) != 0) return FAIL(kErrQuery, "semctl fail (%s) errno = %m", path);
  // A new semaphore starts at 0, which looks like a taken one. The time of the last operation
  // tells them apart: taking sets it, SETVAL does not. So 0 with a time belongs to a holder and is
  // left alone, while 0 without one is set free.
  if (state.sem_otime == 0 && semctl(semaphore, 0, GETVAL) == 0 && semctl(semaphore, 0, SETVAL, kFree) != 0)
    return FAIL(kErrQuery, "semctl fail (%s) errno = %m", path);
  return semaphore;
}

int64_t Milliseconds() {
  timespec now;
  // The monotonic clock keeps a change of the system's date from stretching or cutting a wait.
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * 1000LL + now.tv_nsec / 1'000'000;
}

// Waits until the semaphore is free, without limit when the seconds are negative. The kernel frees it when its holder ends.
int Take(int semaphore, int seconds) {
  // The deadline is fixed once, so a wait that a signal interrupts goes on with the time that is
  // left and not with the full time again.
  const int64_t end = Milliseconds() + seconds * 1000LL;
  for (;;) {
    sembuf take = {0, -1, SEM_UNDO};
    const int64_t left = std::max<int64_t>(end - Milliseconds(), 0);
    // With 2500 ms left this is 2 s and 500,000,000 ns. Past the deadline it is zero, which still
    // makes one attempt without waiting.
    const timespec limit = {static_cast<time_t>(left / 1000), static_cast<long>(left % 1000 * 1'000'000)};
    if (semtimedop(semaphore, &take, 1, seconds < 0 ? nullptr : &limit) == 0) return 0;
    if (errno == EAGAIN) return RECORD(kErrTimeout);
    // A semaphore removed by TEBOSpaceLockDel during the wait ends up here, too; only an
    // interrupted call is tried again.
    if (errno != EINTR) return FAIL(kErrLock, "semop fail semid %X errno = %m\n", static_cast<unsigned>(semaphore));
  }
}

}  // namespace

const char *TEBOLockFileGet(int bit) {
  const SPACE_LOCK_FILE *row = rgLockFile;
  while (row->bit && row->bit != bit) row++;
  return row->path;
}

// The result may be 0, which is a valid semaphore id: failure is a negative value.
int TEBOSpaceLock(int bit, int seconds) {
  const AsRoot root;
  const char *path = TEBOLockFileGet(bit);
  if (!path) return RECORD(kErrBadParameter);
  const int semaphore = OpenSemaphore(path);
  if (semaphore < 0 || Take(semaphore, seconds) != 0) return -1;
  LogLock("takes space %d %s", semaphore, path);
  return semaphore;
}

void TEBOSpaceUnLock(int semaphore) {
  if (semaphore < 0) {
    RECORD(kErrBadParameter);
    return;
  }
  // The process that took the semaphore last holds it: a second release must not free it for two, or take it from
  // another process.
  sembuf release[] = {{0, 0, IPC_NOWAIT}, {0, 1, SEM_UNDO}};
  // The two operations happen together or not at all. The first demands the value 0 and fails at
  // once on a free semaphore, so the value can't reach 2. The undo flag on the second cancels the
  // one from taking; without it the kernel would add another 1 when the process ends.
  if (semctl(semaphore, 0, GETPID) != getpid())
    errno = EPERM;
  else if (semop(semaphore, release, 2) == 0)
    return LogLock("leaves space %d", semaphore);
  FAIL(kErrUnlock, "semop fail semid %d errno = %m\n", semaphore);
}

// The seconds apply to each lock by itself: three locks with a limit of 10 may take up to 30.
int TEBOSpaceLockMulti(int bits, int seconds, int *semaphores, int size) {
  if (bits < 1 || !semaphores || size < 1) return RECORD(kErrBadParameter);
  // The -1 marks slots without a lock, which the release on failure skips.
  std::fill_n(semaphores, size, -1);
  int taken = 0;
  for (const SPACE_LOCK_FILE *row = rgLockFile; row->bit; row++) {
    if (!(bits & row->bit)) continue;
    // With three bits and room for two, the third finds the array full, and the two taken before
    // are given back.
    if (taken == size)
      FAIL(kErrBadParameter, "too many locks, array size of semaphore id is not enough");
    else if ((semaphores[taken] = TEBOSpaceLock(row->bit, seconds)) >= 0) {
      taken++;
      continue;
    }
    const KeepRecord keep;
    TEBOSpaceUnLockMulti(semaphores, size);
    return -1;
  }
  // Nothing taken means that the bits match no row, which is an error and not an empty success.
  return taken ? 0 : RECORD(kErrBadParameter);
}

void TEBOSpaceUnLockMulti(int *semaphores, int size) {
  if (!semaphores || size < 1) {
    RECORD(kErrBadParameter);
    return;
  }
  // Releases in the reverse of the order of taking. Each slot is set to -1, so a second call finds
  // nothing left to release.
  while (size-- > 0)
    if (semaphores[size] >= 0) TEBOSpaceUnLock(std::exchange(semaphores[size], -1));
}

int TEBOSpaceLockGet(const char *path, SPACE_LOCK_STATE *state) {
  const AsRoot root;
  if (!path || !state) return RECORD(kErrBadParameter);
  // Must come before OpenSemaphore, which would create the missing file and a semaphore with it.
  if (access(path, F_OK) != 0) return RECORD(errno == ENOENT ? kErrVanished : kErrQuery);
  const int semaphore = OpenSemaphore(path);
  if (semaphore < 0) return -1;
  state->value = semctl(semaphore, 0, GETVAL);
  if (state->value < 0) return FAIL(kErrQuery, "fail to count semaphore %d, errno=%m", semaphore);
  state->pid = semctl(semaphore, 0, GETPID);
  if (state->pid < 0) return FAIL(kErrQuery, "fail to get pid of semaphore: %d, errno=%m", semaphore);
  state->waiting = semctl(semaphore, 0, GETNCNT);
  if (state->waiting < 0) return FAIL(kErrQuery, "fail to get waiting process of semaphore: %d, errno=%m", semaphore);
  return 0;
}

int TEBOSpaceLockDel(const char *path) {
  const AsRoot root;
  if (!path) return RECORD(kErrBadParameter);
  const int semaphore = OpenSemaphore(path);
  if (semaphore < 0) return -1;
  // Processes that wait for the semaphore are woken with an error. The lock file stays, and the
  // next lock makes a new semaphore for it.
  return semctl(semaphore, 0, IPC_RMID) == 0 ? 0 : FAIL(kErrQuery, "fail to count semaphore errno=%m");
}
