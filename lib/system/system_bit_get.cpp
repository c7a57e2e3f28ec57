#include "common/common.h"

#include <tebosdk/system.h>

#include "system/system_image.h"

int TEBOSysBitGet(const char *root, const char *platform) {
  const AsRoot asRoot;
  if (!root && !platform) return 32;
  if (const auto bits = ImageNumber(root, "bits", "bits")) return *bits;
  if (!platform) return -1;
  return BeginsWithOneOf(platform, {"ppc", "powerpc", "88f"}) ? 32 : 64;
}
