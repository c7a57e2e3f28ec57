#include "common/common.h"

#include <tebosdk/smart.h>

#include "smart/smart_internal.h"

static constexpr AtaCommand kCommands[] = {
    {SMART_CMD_ENABLE, kAtaSmart, 0xD8, 1, 0},
    {SMART_CMD_READ_VALUES, kAtaSmart, 0xD0, 0, 1},
    {SMART_CMD_READ_THRESHOLDS, kAtaSmart, 0xD1, 1, 1},
    {SMART_CMD_READ_SELFTEST_LOG, kAtaSmart, 0xD5, 6, 1},
    {SMART_CMD_READ_LOG_DIRECTORY, kAtaSmart, 0xD5, 0, 1},
    {SMART_CMD_CHECK_POWER, 0xE5, 0, 0, 0},
    {SMART_CMD_SET_STANDBY_TIMER, 0xE3, 0, 0, 0},
    {SMART_CMD_STANDBY, 0xE0, 0, 0, 0},
    {SMART_CMD_IDENTIFY, 0xEC, 0, 0, 1},
    {SMART_CMD_IDENTIFY_PACKET, 0xA1, 0, 0, 1},
};

const AtaCommand *FindAtaCommand(int code) {
  for (const AtaCommand &each : kCommands)
    if (each.code == code) return &each;
  return nullptr;
}
