#include "common/common.h"

#include <tebosdk/daemon.h>
#include <tebosdk/ha.h>
#include <tebosdk/iscsi.h>
#include <tebosdk/volume.h>

#include "common/iscsi/iscsi_luns.h"
#include "common/kernel/mounts.h"
#include "common/volumes/mount_users.h"
#include "volume/volume_space.h"

namespace {

// The network services, stopped on the first request and started again at the end.
class Services {
 public:
  Services() = default;
  ~Services() {
    const bool isPassive = TEBOHAIsRunning() && !TEBOHAIsActive();
    if (stopped_ && !isPassive) TEBOServiceOnOffALL(2);
  }
  Services(const Services &) = delete;
  Services &operator=(const Services &) = delete;
  void Stop() {
    if (!std::exchange(stopped_, true)) TEBOServiceOnOffALL(1);
  }

 private:
  bool stopped_ = false;
};

// The kernel refuses while any file is open for writing. Processes that write are ended; when the kernel refuses even
// then, the file system is aborted, for what is below it is broken.
bool MakeReadOnly(const char *path) {
  if (TEBOVolRemount(path, 2) == 0) return true;
  EndMountUsers(path, MountUsers::kWriters);
  return TEBOVolRemount(path, 2) == 0 || Run({"/bin/mount", "-o", "remount,abort", path}) == 0;
}

// Encrypted folders are file systems of their own, on top of the volume's.
void MakeSharesReadOnly(const std::string &volume) {
  const auto mounts = ReadMounts();
  if (!mounts) return static_cast<void>(FAILED("Failed to remount Encrypted Share in %s", volume.c_str()));
  for (const Mount &mount : *mounts)
    if (mount.type == "ecryptfs" && mount.path != volume && mount.IsBelow(volume) && !MakeReadOnly(mount.path.c_str()))
      LOG(LOG_ERR, "Failed to remount %s to read-only", mount.path.c_str());
}

int HandleVolume(SPACE_INFO *space, int mode) {
  if (!space || space->referenceType != SPACE_REF_VOLUME) return VOLUME_CRASH_BAD_SPACE;
  if (HasLuns(space->reference).value_or(false)) {
    if (mode != 0) return 0;
    TEBOiSCSICrashHandler(space);
  }
  MakeSharesReadOnly(space->reference);
  return MakeReadOnly(space->reference) ? 0 : VOLUME_CRASH_WRITABLE;
}

int HandlePool(const SPACE_INFO &pool, int mode) {
  const SPACE_FILTER inside = {.poolPath = pool.path};
  Spaces children;
  if (TEBOSpaceInfoFilter(&inside, Out(children)) < 0) return VOLUME_CRASH_NO_LIST;
  Services services;
  int bits = 0;
  for (SPACE_INFO *child = children.get(); child; child = child->next) {
    if (child->referenceType == SPACE_REF_VOLUME) {
      if (mode == 0) services.Stop();
      bits |= HandleVolume(child, mode);
    } else if (child->referenceType == SPACE_REF_ISCSI) {
      if (mode == 0 && TEBOiSCSICrashHandler(child) != 0) LOG(LOG_ERR, "LUNs on %s are left", child->path);
    } else if (strcmp(child->path, pool.path) != 0) {  // the pool itself may be among them
      bits |= VOLUME_CRASH_UNKNOWN_CHILD;
    }
  }
  return bits;
}

}  // namespace

int TEBOVolCrashedHandler(SPACE_INFO *space, int mode) {
  const AsRoot root;
  if (!space) return VOLUME_CRASH_BAD_SPACE;
  switch (space->referenceType) {
    case SPACE_REF_VOLUME: {
      Services services;
      if (mode == 0) services.Stop();
      return HandleVolume(space, mode);
    }
    case SPACE_REF_ISCSI:
      if (mode == 0) TEBOiSCSICrashHandler(space);
      return 0;
    case SPACE_REF_POOL:
      return HandlePool(*space, mode);
    case SPACE_REF_SSD_CACHE:
      return 0;
    default:
      return VOLUME_CRASH_UNKNOWN_TYPE;
  }
}

void TEBOVolCrashedErrLog(SPACE_INFO *space, int bits) {
  if (bits & VOLUME_CRASH_BAD_SPACE) LOG(LOG_ERR, "Bad parameters");
  if (!space) return;
  if (bits & VOLUME_CRASH_WRITABLE) LOG(LOG_ERR, "Failed to remount '%s' to read-only", space->reference);
  if (bits & VOLUME_CRASH_UNKNOWN_TYPE) LOG(LOG_ERR, "Unknown space type: %d", space->referenceType);
  for (const int bit : {VOLUME_CRASH_NO_LIST, VOLUME_CRASH_UNKNOWN_CHILD})
    if (bits & bit) FAILED_BY("failed to get pool children of [%s]", space->path);
}
