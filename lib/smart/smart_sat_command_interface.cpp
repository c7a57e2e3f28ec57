#include "common/common.h"

#include <tebosdk/smart.h>

#include "common/kernel/scsi.h"
#include "smart/smart_internal.h"

int sat_command_interface(int fd, int command, void *data) {
  const AsRoot root;
  if (command == SMART_CMD_PROBE) return 0;
  const AtaCommand *ata = FindAtaCommand(command);
  if (!ata || command == SMART_CMD_SET_STANDBY_TIMER) return FAIL(kErrBadParameter, "unknown command:%d \n", command);
  const bool reads = ata->count > 0, asksPower = command == SMART_CMD_CHECK_POWER;
  if ((reads || asksPower) && !data) return RECORD(kErrBadParameter);

  constexpr uint8_t kPassThrough16 = 0x85, kNoData = 3 << 1, kPioIn = 4 << 1;
  constexpr uint8_t kFromDiskInBlocks = 0x0C, kLengthInCount = 2, kGiveRegisters = 0x20;
  uint8_t cdb[16] = {kPassThrough16, reads ? kPioIn : kNoData, kFromDiskInBlocks};
  if (reads) cdb[2] |= kLengthInCount;
  if (asksPower) cdb[2] |= kGiveRegisters;
  cdb[4] = ata->features;
  cdb[6] = ata->count;
  cdb[8] = ata->lbaLow;
  if (ata->command == kAtaSmart) cdb[10] = 0x4F, cdb[12] = 0xC2;
  cdb[14] = ata->command;

  ScsiSense sense;
  const bool sent = SendScsiCommand(fd, cdb, sizeof cdb, data, reads ? 512 : 0, &sense);
  constexpr int kIllegalRequest = 5, kAborted = 11;
  if (!sent && ata->command == kAtaSmart && (sense.Key() == kIllegalRequest || sense.Key() == kAborted))
    return RECORD(kErrNotSupported);
  const bool registersMissing = asksPower && !sense.HasAtaRegisters();
  if (!sent || registersMissing) return FAIL(kErrDevice, "sat ioctl HDIO_DRIVE_CMD error \n");
  if (asksPower) *static_cast<uint8_t *>(data) = sense.AtaCount();
  return 0;
}
