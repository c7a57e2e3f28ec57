#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxAllHostInfoGet(EBOX_INFO *host) {
  const AsRoot root;
  if (INVALID(!host || !host->handle)) return 0;
  EBOX_UNIT_HANDLE *chip = host->handle;
  const EBOX_OPERATIONS &offered = chip->operations;
  char disks[1024];
  if (!offered.VendorNameGet || !offered.VendorNameGet(chip, host->vendor, sizeof host->vendor) ||
      !offered.DeviceIDGet(chip, host->deviceID, sizeof host->deviceID) ||
      !offered.DiskPathGet(chip, disks, sizeof disks))
    return 0;
  host->disks = TLIBCSzListAlloc(8);
  host->deepSleep = KeyValue(chip->infoPath, "deepsleep_support") == "yes";
  return host->disks && TLIBCStrTok(disks, ",", &host->disks) >= 0;
}

int TEBOEBoxInfoGet(const char *hostName, EBOX_INFO *host) {
  if (INVALID(!hostName || !host)) return 0;
  const auto number = strncmp(hostName, "host", 4) == 0 ? ParseNumber<uint32_t>(hostName + 4) : std::nullopt;
  if (!number) return 0;
  memset(host, 0, sizeof *host);
  host->host = *number;
  host->sequence = 1;
  CopyText(host->hostPath, sizeof host->hostPath, Format("/sys/class/scsi_host/%s/", hostName));
  host->handle = static_cast<EBOX_UNIT_HANDLE *>(calloc(1, sizeof(EBOX_UNIT_HANDLE)));
  if (host->handle && TEBOEBoxHandleGet(host->hostPath, host->handle, host->host) && TEBOEBoxAllHostInfoGet(host))
    return 1;
  TEBOEBoxInfoFree(host);
  TEBOEBoxHandleListFree(host->handle);
  host->handle = nullptr;
  return 0;
}
