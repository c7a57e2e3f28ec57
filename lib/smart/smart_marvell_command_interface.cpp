#include "common/common.h"

#include <scsi/scsi_ioctl.h>
#include <sys/ioctl.h>
#include <tebosdk/smart.h>

#include "smart/smart_internal.h"

int marvell_command_interface(int fd, int command, void *data) {
  const AsRoot root;
  if (command == SMART_CMD_PROBE) {
    return ioctl(fd, SCSI_IOCTL_SEND_COMMAND, nullptr) == 0 || errno == EINVAL ? 0 : RECORD(kErrDevice);
  }
  const AtaCommand *ata = FindAtaCommand(command);
  if (!ata || command == SMART_CMD_READ_LOG_DIRECTORY) return RECORD(kErrBadParameter);
  const bool takes = command == SMART_CMD_SET_STANDBY_TIMER, asksPower = command == SMART_CMD_CHECK_POWER;
  if ((ata->count > 0 || takes || asksPower) && !data) return RECORD(kErrBadParameter);

  struct {
    int32_t inLength = 540, outLength = 540;
    uint8_t bytes[540] = {0x0C, 0, 0, 0, 6, 0};  // the driver's own SCSI command
  } request;
  uint8_t *registers = request.bytes + 6;
  registers[0] = ata->command;
  registers[1] = ata->lbaLow;
  registers[2] = ata->features;
  registers[3] = takes ? *static_cast<uint8_t *>(data) : ata->count;
  if (ioctl(fd, SCSI_IOCTL_SEND_COMMAND, &request) != 0) {
    return FAIL(kErrDevice, "marvell ioctl SCSI_IOCTL_SEND_COMMAND error \n");
  }
  if (asksPower)
    memcpy(data, registers + 3, 1);
  else if (ata->count > 0)
    memcpy(data, registers, 512);
  return 0;
}
