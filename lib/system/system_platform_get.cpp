#include "common/common.h"

#include <tebosdk/system.h>

int TEBOSysPlatformGet(const char *settings, char *platform, int size) {
  const AsRoot root;
  if (INVALID(!settings || !platform || size < 1)) return -1;
  const auto unique = KeyValue(settings, "unique");  // maker_platform_model
  if (!unique) return RECORD(kErrKeyAbsent), FAILED_BY("failed to get unique from %s errno=", settings);
  const size_t first = unique->find('_'), second = unique->find('_', first + 1);
  if (first == std::string::npos || second == std::string::npos)
    return FAIL(kErrMalformed, "failed to parse platform from unique: [%s]", unique->c_str());
  const std::string name = unique->substr(first + 1, second - first - 1);
  return CopyText(platform, static_cast<size_t>(size), name)
             ? 0
             : FAIL(kErrTooSmall, "The platform's name [%s] doesn't fit", name.c_str());
}

int TLIBIsJuniorInstallModel() {
  const AsRoot root;
  const std::string unique = KeyValue(kDefaults, "unique").value_or("");
  for (const char *name : {"junior", "powerpc", "ppc824x"})
    if (unique.find(name) != std::string::npos) return 1;
  return 0;
}
