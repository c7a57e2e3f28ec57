#include "common/common.h"

#include "raid/raid_internal.h"

// A tool that was killed while it changed an array has left it frozen: then no spare is ever used.
static bool Thaw(int number) {
  const AsRoot root;
  constexpr int kFrozen = 1;
  int action;
  return RAIDSyncStatusGet(number, &action) == 0 && action == kFrozen &&
         WriteInto(RaidAttribute(number, "sync_action"), "idle");
}

int RAIDRebuildingWait(const char *mdPath, int statusMask) {
  if (INVALID(!mdPath)) return -1;
  int failures = 0, looksForRecovery = 0;
  // Looks at once after a change, then ever more rarely: a small array is not to keep its caller waiting.
  constexpr int64_t kShortest = 250'000, kLongest = 30'000'000;
  bool wasFrozen = false;
  for (int64_t pause = kShortest;; Pause(pause), pause = std::min(pause * 2, kLongest)) {
    RaidInfo info;
    const int result = RAIDInfoGet(mdPath, Out(info));
    if (result == 0) RECORD(kErrNotFound);
    if (result != 1) {
      if (++failures <= 5) continue;
      return FAILED("Failed to get %s info, error=[0x%X], return=%d, retry=%d", mdPath, TLIBCErrGet(), result,
                    failures);
    }
    if (info->rebuild.state != 0) continue;
    // A degraded array with a spare is about to recover.
    if (info->spareDisks > 0 && info->status == RAID_DEGRADED) {
      if (++looksForRecovery <= 6) continue;
      if (!std::exchange(wasFrozen, true) && Thaw(info->number)) {
        looksForRecovery = 0;
        pause = kShortest;
        continue;
      }
    }
    if (statusMask == 0 || (info->status & statusMask)) return 0;
    return FAIL(kErrQuery, "%s build error, status is %d, rebuilding: %d", mdPath, info->status, info->rebuild.state);
  }
}

int RAIDRebuildingMultiWait(PTLIBSZLIST mdPaths) {
  if (INVALID(!mdPaths)) return -1;
  for (int i = 0; i < mdPaths->count; i++)
    if (RAIDRebuildingWait(mdPaths->items[i], RAID_NORMAL) < 0)
      return FAILED("Failed to wait RAID status: %s", mdPaths->items[i]);
  return 0;
}
