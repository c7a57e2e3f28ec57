#include "common/common.h"

#include <tebosdk/external.h>

#include "external/external_internal.h"

namespace {

int PushExpansionUnitDisks(PTLIBSZLIST *list) {
  char names[1024];
  if (TEBOEnumAllEUnitsDisks(0, names, sizeof names) < 0) return -1;
  return TLIBCStrTok(names, " ", list) < 0 ? -1 : 0;
}

// The host behind an eSATA port keeps a list of its expansion unit's disks, which is empty when the port is a plain
// one.
bool IsPlainEsataPort(int host) {
  const std::string path = Format("/sys/class/scsi_host/host%d/tebo_pm_info", host);
  StringHash info;
  return TLIBCFileGetKeys(path.c_str(), nullptr, &info.get, "=") > 0 && info["tebo_device_list"] &&
         !*info["tebo_device_list"];
}

}  // namespace

int TEBODiskPortEnumAll(DISK_PORT_TYPE type, PTLIBSZLIST *list) {
  const AsRoot root;
  if (INVALID(!list || !*list)) return -1;
  if (TLIBCSupportSAS()) return RECORD(kErrNotSupported);
  const PortBitmaps &ports = ReadPortBitmaps();
  if (!ports.known) return RECORD(kErrOpen);

  uint64_t disks = 0;
  switch (type) {
    case EUNIT_DEVICE:
      if (PushExpansionUnitDisks(list) < 0) return -1;
      break;
    case INTERNAL_DEVICE:
      disks = ports.internal;
      break;
    case EXTERNAL_SATA_DEVICE:
      disks = ports.esata;
      break;
    case EXTERNAL_USB_DEVICE:
      disks = ports.usb;
      break;
    default:
      return RECORD(kErrPortType);
  }
  for (int i = 0; i < 26; i++) {
    if (!(disks >> i & 1) || (type == EXTERNAL_SATA_DEVICE && !IsPlainEsataPort(i))) continue;
    if (TLIBCSzListPush(list, Format("sd%c", 'a' + i).c_str()) < 0) return -1;
  }
  TLIBCSzListSortItems(*list, 1);
  return 0;
}
