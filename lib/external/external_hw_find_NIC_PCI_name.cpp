/*
 * Follows the "device" link of a network interface in sysfs and gives the last part of the path,
 * such as "0000:01:00.0".
 */
#include "common/common.h"

#include <tebosdk/external.h>

int TEBOExternalHWFindNICPCIName(const char *interface, char *name, size_t size) {
  if (INVALID(!interface || !name || size == 0)) return -1;
  *name = '\0';
  const Heap<char> device(realpath(Format("/sys/class/net/%s/device", interface).c_str(), nullptr));
  if (!device) return RECORD(kErrNotFound);
  return CopyText(name, size, BaseName(device.get())) ? 0 : RECORD(kErrTooSmall);
}
