// Plays the BIOS device for a test in the emulated machine: the real requests cross the kernel and end up here.
#pragma once

#include "tests/test.h"

// Starts the device. Request N is answered with the bytes of the file /tmp/bios/N (without one it fails), and what the
// library sent is in /tmp/bios/N.sent afterwards. A request whose answer is its result takes it from /tmp/bios/N.result.
void StartBiosDevice();

template <class Record>
void PutBiosAnswer(int request, const Record &record) {
  Put(Format("/tmp/bios/%d", request), {reinterpret_cast<const char *>(&record), sizeof record});
}
