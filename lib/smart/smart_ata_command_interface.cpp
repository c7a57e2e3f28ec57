#include "common/common.h"

#include <linux/hdreg.h>
#include <sys/ioctl.h>
#include <tebosdk/smart.h>

#include "smart/smart_internal.h"

namespace {

// An optical drive and its like answer to the other identify command.
int SuitableIdentify(int fd, int command) {
  hd_driveid identity;
  const bool packet = ioctl(fd, HDIO_GET_IDENTITY, &identity) == 0 && identity.config & 0x8000;
  return packet ? SMART_CMD_IDENTIFY + SMART_CMD_IDENTIFY_PACKET - command : command;
}

// Whether the disk only refuses what it was asked for.
bool Answers(int fd) {
  uint8_t identify[4 + 512] = {0xEC, 0, 0, 1};
  return errno != EIO || ioctl(fd, HDIO_DRIVE_CMD, identify) == 0;
}

}  // namespace

int ata_command_interface(int fd, int command, void *data) {
  const AsRoot root;
  if (command == SMART_CMD_PROBE) {
    return ioctl(fd, HDIO_DRIVE_CMD, nullptr) == 0 || errno == EINVAL ? 0 : RECORD(kErrDevice);
  }
  if (command == SMART_CMD_IDENTIFY || command == SMART_CMD_IDENTIFY_PACKET) command = SuitableIdentify(fd, command);
  const AtaCommand *ata = FindAtaCommand(command);
  if (!ata || command == SMART_CMD_SET_STANDBY_TIMER) return RECORD(kErrBadParameter);
  const bool answers = ata->count > 0 || command == SMART_CMD_CHECK_POWER;
  if (answers && !data) return RECORD(kErrBadParameter);

  uint8_t block[4 + 512] = {ata->command, ata->lbaLow, ata->features, ata->count};
  if (ioctl(fd, HDIO_DRIVE_CMD, block) != 0)
    return RECORD(ata->command == kAtaSmart && Answers(fd) ? kErrNotSupported : kErrDevice);
  if (command == SMART_CMD_CHECK_POWER)
    memcpy(data, block + 2, 1);
  else if (answers)
    memcpy(data, block + 4, 512);
  return 0;
}
