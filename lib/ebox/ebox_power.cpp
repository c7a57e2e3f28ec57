#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxIsPoweron(const EBOX_INFO *unit) {
  const AsRoot root;
  // A unit that can't be asked counts as running: its disks are there.
  return unit && unit->handle && unit->handle->operations.IsPowerOn(unit->handle, nullptr) != 0;
}

int TEBOEBoxIsActive(int host) {
  const AsRoot root;
  Owned<EBOX_INFO, TEBOEBoxInfoEnumFree> units;
  if (host < -1 || TEBOEBoxInfoEnum(Out(units)) < 1) return 0;
  for (const EBOX_INFO *unit = units.get(); unit; unit = unit->next)
    if (host == -1 || unit->host == static_cast<uint32_t>(host)) return TEBOEBoxIsPoweron(unit);
  return 0;
}

static std::string FolderOfHost(uint32_t host) { return Format("/sys/class/scsi_host/host%u/", host); }

int TEBOEBoxDevIs(uint32_t host) {
  const AsRoot root;
  return TEBOEBoxSysfsDevIs(FolderOfHost(host).c_str());
}

int TEBOEBoxPowerControl(uint32_t host, int on) {
  const AsRoot root;
  EBOX_UNIT_HANDLE chip;
  if (!TEBOEBoxHandleGet(FolderOfHost(host).c_str(), &chip, host) || !chip.operations.PowerCTL) return 0;
  return chip.operations.PowerCTL(&chip, on);
}
