#pragma once

#include <stddef.h>
#include <stdint.h>

// The registers of a command. A command that reads has a count: of sectors of 512 bytes.
struct AtaCommand {
  int code;  // SMART_CMD_...
  uint8_t command, features, lbaLow, count;
};

const AtaCommand *FindAtaCommand(int code);

inline constexpr uint8_t kAtaSmart = 0xB0;
