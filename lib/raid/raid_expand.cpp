#include "common/common.h"

#include <inttypes.h>

#include "base/change.h"
#include "raid/raid_internal.h"

// The tool would cut off the end of what lies on the array. Others may let it grow at the same time.
static int RefuseSmaller(const char *mdPath, uint64_t kibibytes) {
  const RaidInfo info = ReadRaid(mdPath);
  if (!info) return FAILED("Failed to get RAID '%s' info.", mdPath);
  if (kibibytes >= info->componentSize / 1024) return 0;
  return FAIL(kErrBadParameter, "%s has larger components than %" PRIu64 " KiB", mdPath, kibibytes);
}

int RAIDExpand(const char *mdPath, uint64_t kibibytes) {
  if (!mdPath) return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const ChangeLock lock(mdPath, kRaidLockSeconds);
  if (lock.Code()) return FAIL(lock.Code(), "Others change %s", mdPath);
  if (kibibytes && RefuseSmaller(mdPath, kibibytes) < 0) return -1;
  if (RunMdadm({"--grow", mdPath, "-z", kibibytes ? std::to_string(kibibytes) : "max"}) == 0) return 0;
  return FAILED("mdadm failed to grow %s to size: %" PRIu64 "\n", mdPath, kibibytes);
}
