#include "common/common.h"

#include <tebosdk/disk.h>

int TEBODiskIsMvSocDriver(const char *path) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "Bad parameter");
  const std::string pattern = Format("/sys/block/%s/device/../../scsi_host/host*/proc_name", BaseName(path));
  const auto hosts = Glob(pattern);
  if (!hosts || hosts->empty()) {
    return FAIL(kErrNotFound, "Can't get sata chip name from pattern %s", pattern.c_str());
  }
  for (const std::string &host : *hosts) {
    const auto driver = ReadFirstLine(host);
    if (!driver) LOG(LOG_ERR, "can't open %s", host.c_str());
    if (driver == "mvSata") return 1;
  }
  return 0;
}
