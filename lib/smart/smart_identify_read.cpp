#include "common/common.h"

#include <tebosdk/smart.h>

int SmartIdentifyRead(const char *disk, void *identity) {
  if (INVALID(!disk || !identity)) return -1;
  const AsRoot root;
  const Fd fd = Open(disk, O_RDONLY | O_NONBLOCK);
  if (!fd) return FAIL(kErrOpen, "open device %s fail", disk);
  memset(identity, 0, 512);
  const SMART_COMMAND_INTERFACE send = TEBOSmartctlCommandInterfaceGet(disk);
  if (send(fd.Get(), SMART_CMD_IDENTIFY, identity) != 0 && send(fd.Get(), SMART_CMD_IDENTIFY_PACKET, identity) != 0)
    return -1;
  const auto *bytes = static_cast<const uint8_t *>(identity);
  // Some bridges of USB disks accept any command and answer nothing.
  if (std::all_of(bytes, bytes + 512, [](uint8_t byte) { return byte == 0; })) return RECORD(kErrRead);
  const bool hasChecksum = bytes[510] == 0xA5;
  if (hasChecksum && TEBOSmartChecksum(identity) != 0) return FAIL(kErrChecksum, "Read identify failed\n");
  return 0;
}
