#include "common/common.h"

#include <inttypes.h>

#include "base/change.h"
#include "common/spaces/raid_bitmap.h"
#include "raid/raid_internal.h"

// The tool would cut off the end of what lies on the array. Others may let it grow at the same time.
static int RefuseSmaller(const char *mdPath, uint64_t kibibytes) {
  const RaidInfo info = ReadRaid(mdPath);
  if (!info) return FAILED("Failed to get RAID '%s' info.", mdPath);
  if (kibibytes >= info->componentSize / 1024) return 0;
  return FAIL(kErrBadParameter, "%s has larger components than %" PRIu64 " KiB", mdPath, kibibytes);
}

// The driver would take what the bitmap's last block has of the new room for synced: parity that was never written. So the
// bitmap goes first. It can't come back before the new room is in sync, but does where there is none.
static int Grow(const char *mdPath, const std::string &size) {
  const int number = RaidNumber(mdPath);
  const auto readSize = [number] { return ReadFirstLine(RaidAttribute(number, "component_size")); };
  const auto before = readSize();
  const bool hadBitmap = HasBitmap(number);
  if (hadBitmap && SetBitmap(mdPath, "none") < 0) return -1;
  const int result = RunMdadm({"--grow", mdPath, "-z", size});
  const KeepRecord keep;
  if (hadBitmap && readSize() == before) SetBitmap(mdPath, "internal");
  return result;
}

int RAIDExpand(const char *mdPath, uint64_t kibibytes) {
  if (!mdPath) return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const ChangeLock lock(mdPath, kRaidLockSeconds);
  if (lock.Code()) return FAIL(lock.Code(), "Others change %s", mdPath);
  if ((kibibytes && RefuseSmaller(mdPath, kibibytes) < 0) || RAIDSBCleanFormer(mdPath) < 0) return -1;
  if (Grow(mdPath, kibibytes ? std::to_string(kibibytes) : "max") == 0) return 0;
  return FAILED("mdadm failed to grow %s to size: %" PRIu64 "\n", mdPath, kibibytes);
}
