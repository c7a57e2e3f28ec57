/*
 * Reads the serial number or the custom one from its kernel file, up to the line end. Two of the
 * getters refuse while TEBOHAIsRunning() holds, and otherwise go through the "Original" ones,
 * which don't ask.
 */
#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/ha.h>

namespace {

constexpr char kSerial[] = "/proc/sys/kernel/tebo_serial";
constexpr char kCustomSerial[] = "/proc/sys/kernel/tebo_custom_serial";
constexpr size_t kLongest = 36;

int SerialNumberRead(const char *path, char *serial, int size) {
  if (INVALID(!serial || size < 1)) return -1;
  const auto text = ReadFile(path);
  if (!text) return RECORD(kErrOpen);
  // strcspn also stops at the terminating zero, so a text without a line end is taken whole.
  const std::string_view line(text->c_str(), strcspn(text->c_str(), "\n"));
  // The cut to 36 characters comes before the copy, so a longer line is no failure by itself.
  if (CopyText(serial, static_cast<size_t>(size), line.substr(0, kLongest))) return 0;
  // The whole buffer is cleared, so that no part of a number can pass for a full one.
  memset(serial, 0, static_cast<size_t>(size));
  return RECORD(kErrBadParameter);
}

}  // namespace

int TLIBGetOriginalSerialNumber(char *serial, int size) {
  const AsRoot root;
  return SerialNumberRead(kSerial, serial, size);
}
int TLIBGetOriginalCustomSerialNumber(char *serial, int size) {
  const AsRoot root;
  return SerialNumberRead(kCustomSerial, serial, size);
}

int TLIBGetSerialNumber(char *serial, int size) {
  return TEBOHAIsRunning() ? RECORD(kErrNotSupported) : TLIBGetOriginalSerialNumber(serial, size);
}

int TLIBGetCustomSerialNumber(char *serial, int size) {
  return TEBOHAIsRunning() ? RECORD(kErrNotSupported) : TLIBGetOriginalCustomSerialNumber(serial, size);
}
