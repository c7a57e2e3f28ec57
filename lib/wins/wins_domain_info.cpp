// What the last join learnt about the domain's controllers.
#include "common/common.h"

#include <stdarg.h>

#include "wins/wins_internal.h"

namespace {

constexpr char kInfo[] = "/usr/tebo/etc/private/domain_info";

int WinsDomainInfoGet(const char *key, char *value, int size) {
  const KeepRecord keep;
  return access(kInfo, F_OK) != 0 && errno == ENOENT ? 0 : TLIBCFileGetKeyValue(kInfo, key, value, size, 0);
}

}  // namespace

int TEBOWinDomainInfoSet(const char *key, const char *format, ...) {
  if (INVALID(!key || !format)) return -1;
  char value[1024];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(value, sizeof value, format, arguments);
  va_end(arguments);
  const AsRoot root;
  return TLIBCFileSetKeyValue(kInfo, key, value, nullptr) < 0 ? -1 : 0;
}

int TEBOWinDomainInfoDCGet(const char *nameKey, const char *timeKey, char *name, int size) {
  if (INVALID(!nameKey || !timeKey || !name || size <= 0)) return -1;
  *name = '\0';
  const AsRoot root;
  const int length = WinsDomainInfoGet(nameKey, name, size);
  if (length <= 0) return length;
  char text[32];
  const int timeLength = WinsDomainInfoGet(timeKey, text, sizeof text);
  if (timeLength <= 0) return timeLength < 0 ? -1 : 1;
  const int64_t age = time(nullptr) - ParseNumber<int64_t>(text).value_or(0);
  return age >= 0 && age < 31;  // the clock may have been set back since
}
