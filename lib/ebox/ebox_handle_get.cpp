#include "common/common.h"
#include "ebox/ebox_internal.h"

namespace {

EBOX_OPERATIONS Operations(EBOX_UNIT_HANDLE *chip, bool is9705, bool isMain) {
  const EBoxModel *model = FindEBoxModel(chip, is9705 ? EBoxChip::k9705 : EBoxChip::k3xxx);
  EBOX_OPERATIONS offered{};
  if (!isMain && !(model && model->hasMoreChips)) return offered;
  offered.EncodeCmd = is9705 ? TEBOEBox9705EncodeCmd : TEBOEBox3xxxEncodeCmd;
  offered.ReadGpio = is9705 ? TEBOEBox9705ReadGpio : TEBOEBox3xxxReadGpio;
  offered.IsPowerOn = is9705 ? TEBOEBox9705IsPowerOn : TEBOEBox3xxxIsPowerOn;
  offered.UniqueGet = is9705 ? TEBOEBox9705UniqueGet : TEBOEBox3xxxUniqueGet;
  offered.VendorNameGet = TEBOEBoxHostInfoVendorNameGet;
  offered.DeviceIDGet = TEBOEBoxHostInfoDeviceIDGet;
  offered.DiskPathGet = TEBOEBoxHostInfoDiskPathGet;
  offered.EHProcessGet = TEBOEBoxHostInfoEHProcessGet;
  offered.IsPMPresent = TEBOEBoxIsPMPresent;
  offered.Wait = TEBOEBox3xxxWait;
  offered.Signal = TEBOEBox3xxxSignal;
  return offered;
}

// A handle without operations. 0 when the host's chip is of neither family.
int OpenHost(const char *hostPath, EBOX_UNIT_HANDLE *handle, uint32_t host) {
  memset(handle, 0, sizeof *handle);
  handle->host = host;
  handle->semaphore = -1;
  const std::string path = hostPath;
  char device[32];
  return CopyText(handle->gpioPath, sizeof handle->gpioPath, path + "tebo_pm_gpio") &&
         CopyText(handle->infoPath, sizeof handle->infoPath, path + "tebo_pm_info") &&
         TEBOEBoxHostInfoDeviceIDGet(handle, device, sizeof device) &&
         (TEBOEUnit3xxxChip(device) || TEBOEUnit9705Chip(device));
}

void PrepareSemaphore(EBOX_UNIT_HANDLE *handle) {
  if (!TEBOEBox3xxxSemGet(handle, &handle->semaphore)) LOG(LOG_ERR, "init public member Semid fail\n");
}

}  // namespace

int TEBOEBoxHandleGet(const char *hostPath, EBOX_UNIT_HANDLE *chip, uint32_t host) {
  if (INVALID(!hostPath || !chip) || !TEBOEBoxSysfsDevIs(hostPath) || !OpenHost(hostPath, chip, host)) return 0;
  char device[32], emid[32], model[32];
  if (!TEBOEBoxHostInfoDeviceIDGet(chip, device, sizeof device) ||
      !TEBOEBoxHostInfoDeviceEMIDGet(chip, emid, sizeof emid) ||
      !TEBOEBoxHostInfoDeviceUniqueGet(chip, model, sizeof model))
    return 0;
  chip->operations = Operations(chip, TEBOEUnit9705Chip(device), strcmp(emid, "0") == 0);
  PrepareSemaphore(chip);
  return 1;
}

int TEBOEBoxUnitHandleGet(const char *hostPath, EBOX_UNIT_HANDLE *unit, uint32_t host) {
  if (INVALID(!hostPath || !unit) || !OpenHost(hostPath, unit, host)) return 0;
  unit->operations.IsPowerOn = TEBOEBoxUnitIsPowerOn;
  unit->operations.UniqueGet = TEBOEBoxUnitUniqueGet;
  unit->operations.VendorNameGet = TEBOEBoxHostInfoVendorNameGet;
  unit->operations.DeviceIDGet = TEBOEBoxHostInfoDeviceIDGet;
  unit->operations.IsPMPresent = TEBOEBoxIsPMPresent;
  PrepareSemaphore(unit);
  unit->next = static_cast<EBOX_UNIT_HANDLE *>(calloc(1, sizeof(EBOX_UNIT_HANDLE)));
  return unit->next ? 1 : (RECORD(kErrNoMemory), 0);
}
