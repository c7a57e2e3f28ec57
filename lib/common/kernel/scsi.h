// SCSI commands to an open disk.
#pragma once

#include <stddef.h>
#include <stdint.h>

// What a SCSI command brings back beside its data: why the disk refused it, or the ATA registers after it.
struct ScsiSense {
  uint8_t bytes[32];
  bool HasDescriptors() const { return (bytes[0] & 0x7F) >= 0x72; }
  int Key() const { return bytes[HasDescriptors() ? 1 : 2] & 0x0F; }
  bool HasAtaRegisters() const { return HasDescriptors() ? bytes[8] == 9 : bytes[4] != 0; }  // the status is never 0
  uint8_t AtaCount() const { return bytes[HasDescriptors() ? 13 : 6]; }
};

// Sends a SCSI command that reads this many bytes, or none, or sends them to the disk. False when it didn't arrive or the
// disk refused it.
bool SendScsiCommand(int fd, const uint8_t *command, size_t length, void *data, size_t size, ScsiSense *sense,
                     bool toDisk = false);
