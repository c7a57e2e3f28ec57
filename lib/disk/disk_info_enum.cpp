#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/ebox.h>

namespace {

using DiskInfo = Owned<DISK_INFO, DiskInfoFree>;

// Appends the disks of one port type. Their number, or -1.
int AppendDisks(DISK_PORT_TYPE type, DISK_LIST **list) {
  if (type == EUNIT_DEVICE && !SupportEBox() && !TLIBCSupportSAS()) return 0;
  StringList names;
  if (TEBODiskPortEnum(type, &names.get) < 0) {
    return FAILED("unable to enum internal sata devices, errno=0x%X", static_cast<unsigned>(TLIBCErrGet()));
  }
  if (type == INTERNAL_DEVICE && names.size() == 0 && !TLIBCSupportDualhead()) return RECORD(kErrNoDisk);
  int count = 0, failures = 0;
  for (const char *name : names) {
    DiskInfo info;
    const int found = DiskInfoGet(name, Out(info));
    if (found < 0) LOG(LOG_ERR, "Failed to get disk information %s", name), failures++;
    if (found != 1) continue;
    if (DiskListPush(list, info.get()) < 0) return -1;
    static_cast<void>(info.release());  // the list's now
    count++;
  }
  return count == 0 && failures > 0 ? -1 : count;  // disks that all can't be read are not none
}

}  // namespace

int DiskInfoEnum(const DISK_FILTER *filter, DISK_LIST **list) {
  if (!list) return FAIL(kErrBadParameter, "bad parameters");
  const int wanted = filter && filter->containers ? *filter->containers : ~0;
  DISK_LIST *found = nullptr;
  int count = 0;
  for (const DISK_PORT_TYPE type :
       {INTERNAL_DEVICE, EUNIT_DEVICE, CACHE_DEVICE, EXTERNAL_USB_DEVICE, EXTERNAL_SATA_DEVICE}) {
    int container;
    if (TEBODiskPortToContainer(type, &container) < 0 || !(wanted & container)) continue;
    const int added = AppendDisks(type, &found);
    if (added < 0) return DiskInfoEnumFree(found), -1;
    count += added;
  }
  *list = found;
  return count;
}
