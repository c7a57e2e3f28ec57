#include "common/common.h"

#include <tebosdk/disk.h>

int TEBODiskPartitionNumGet(const char *name, char *disk, size_t size) {
  if (INVALID(!name || !disk || size < 2)) return -1;
  const size_t length = strcspn(name, "123456789");  // a 0 belongs to the name: md0
  if (!CopyText(disk, size, std::string_view(name, length)) || length == 0) return RECORD(kErrBadParameter);
  int number = 0;
  const char *digits = name + length;
  const auto [end, error] = std::from_chars(digits, digits + strlen(digits), number);
  return *digits == '\0' || error == std::errc() ? number : RECORD(kErrBadParameter);
}
