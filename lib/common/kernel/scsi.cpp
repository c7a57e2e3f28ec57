#include "common/common.h"

#include <scsi/sg.h>
#include <sys/ioctl.h>

#include "common/kernel/scsi.h"

bool SendScsiCommand(int fd, const uint8_t *command, size_t length, void *data, size_t size, ScsiSense *sense,
                     bool toDisk) {
  uint8_t cdb[16] = {};
  memcpy(cdb, command, std::min(length, sizeof cdb));
  *sense = {};
  sg_io_hdr request{};
  request.interface_id = 'S';
  request.dxfer_direction = size == 0 ? SG_DXFER_NONE : toDisk ? SG_DXFER_TO_DEV : SG_DXFER_FROM_DEV;
  request.cmdp = cdb;
  request.cmd_len = static_cast<unsigned char>(length);
  request.sbp = sense->bytes;
  request.mx_sb_len = sizeof sense->bytes;
  request.timeout = 20000;
  if (size > 0) {
    if (!toDisk) memset(data, 0, size);
    request.dxferp = data;
    request.dxfer_len = static_cast<unsigned>(size);
  }
  // The ioctl succeeds also when the disk refuses. "Recovered" is how registers come back with a command that went well.
  constexpr int kCheckCondition = 2, kRecovered = 1;
  if (ioctl(fd, SG_IO, &request) != 0 || request.host_status != 0) return false;
  return request.status == 0 || (request.status == kCheckCondition && sense->Key() <= kRecovered);
}
