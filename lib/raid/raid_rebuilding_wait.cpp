#include "common/common.h"

#include <time.h>

#include "raid/raid_internal.h"

namespace {

constexpr int kPoll = 30;  // seconds

// Looks at once after a change, then ever more rarely: a small array is not to keep its caller waiting.
class Pause {
 public:
  void Sleep() {
    const timespec time = {milliseconds_ / 1000, milliseconds_ % 1000 * 1'000'000L};
    nanosleep(&time, nullptr);
    milliseconds_ = std::min(milliseconds_ * 2, kPoll * 1000);
  }

 private:
  int milliseconds_ = 250;
};

}  // namespace

int RAIDRebuildingWait(const char *mdPath, int statusMask) {
  if (INVALID(!mdPath)) return -1;
  int failures = 0, looksForRecovery = 0;
  for (Pause pause;; pause.Sleep()) {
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
    if (info->spareDisks > 0 && info->status == RAID_DEGRADED && ++looksForRecovery <= 6) continue;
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
