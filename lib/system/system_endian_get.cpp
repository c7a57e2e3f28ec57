#include "common/common.h"

#include <tebosdk/system.h>

#include "system/system_image.h"

int TEBOSysEndianGet(const char *root, const char *platform) {
  const AsRoot asRoot;
  constexpr int kBig = 1, kLittle = 2;
  if (!root && !platform) return kLittle;
  if (const auto word = ImageInformation(root, "endian", "endian")) {
    if (*word == "big") return kBig;
    if (*word == "little") return kLittle;
    LOG(LOG_ERR, "unknown endian word [%s]", word->c_str());
  }
  if (!platform) return -1;
  return BeginsWithOneOf(platform, {"ppc", "powerpc"}) ? kBig : kLittle;
}
