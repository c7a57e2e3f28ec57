#include "common/common.h"

#include <inttypes.h>

#include "raid/raid_internal.h"

int RAIDExpand(const char *mdPath, uint64_t kibibytes) {
  if (!mdPath) return FAIL(kErrBadParameter, "Bad parameters");
  if (RunMdadm({"--grow", mdPath, "-z", kibibytes ? std::to_string(kibibytes) : "max"}) == 0) return 0;
  return FAILED("mdadm failed to grow %s to size: %" PRIu64 "\n", mdPath, kibibytes);
}
