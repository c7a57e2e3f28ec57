/*
 * Reads the model's port bitmaps from the default settings and keeps them in a static record.
 */
#include "common/common.h"
#include "external/external_internal.h"

// The text is hexadecimal: "18" sets bits 3 and 4. A missing key gives 0.
static uint64_t Bitmap(const char *key) {
  return ParseNumber<uint64_t>(KeyValue(kDefaults, key).value_or(""), 16).value_or(0);
}

const PortBitmaps &ReadPortBitmaps() {
  static PortBitmaps ports;
  if (ports.usb == 0) {
    ports = {KeyValue(kDefaults, "usbportcfg").has_value(), Bitmap("usbportcfg"), Bitmap("esataportcfg"),
             Bitmap("internalportcfg"), Bitmap("cacheportcfg")};
  }
  return ports;
}
