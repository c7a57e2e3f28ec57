#pragma once

#include <tebosdk/usbcopy.h>

#include "common/volumes/external_disks.h"

// A disk and a memory card can each be the source of a copy of its own.
struct CopyKeys {
  const char *folder;         // in the settings: where it goes
  const char *device, *path;  // in kApplying: its source
};
inline constexpr CopyKeys kCopies[] = {{"usbcopyfolder", kCopySources[0], "usbcopypath"},
                                       {"sdcopyfolder", kCopySources[1], "sdcopypath"}};

enum CopyLight { kCopyReady = 10, kCopyNotReady = 12 };

// Whether a source is there whose copy has somewhere to go.
bool IsAnyCopyReady();

// The bytes that a mounted source holds and those that are free at the destination; nothing when one can't be asked.
struct CopySizes {
  uint64_t data, room;
};
std::optional<CopySizes> CompareForCopy(const char *source, const char *destination);
