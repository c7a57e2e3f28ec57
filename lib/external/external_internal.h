#pragma once

#include <stdint.h>

// Bit n stands for the disk "sd" + ('a' + n).
struct PortBitmaps {
  bool known;  // false: the model's settings lack the bitmap of the USB ports
  uint64_t usb, esata, internal, cache;
};

// Kept for the life of the process once a USB port is known.
const PortBitmaps &ReadPortBitmaps();
