#include "common/common.h"
#include "ebox/ebox_internal.h"

namespace {

// What a unit is moved by: only its main chip has these lines.
void OfferUnit(EBOX_OPERATIONS &offered, bool is9705, uint8_t features) {
  offered.FanErr = is9705                  ? TEBOEBox9705WhichFanErr
                   : features & kFansApart ? TEBOEBox3xxxWhichFanErr
                                           : TEBOEBox3xxxIsFanErr;
  offered.FanSpeedGet = is9705 ? TEBOEBox9705FanSpeedGet : TEBOEBox3xxxFanSpeedGet;
  offered.FanNumberGet = TEBOEBoxFanNumberGet;
  offered.FanCTL = is9705 ? TEBOEBox9705FanCTL : TEBOEBox3xxxFanCTL;
  offered.PowerCTL = is9705 ? TEBOEBox9705PowerCTL : TEBOEBox3xxxPowerCTL;
  offered.LedRaidReadyCTL = is9705 ? TEBOEBox9705LedRaidReadyCTL : TEBOEBox3xxxLedRaidReadyCTL;
  if (is9705) offered.DeepSleepLedCTL = TEBOEBox9705DeepSleepLedCTL;
  if (is9705 || features & kButtonLock) {
    offered.PowerBtnDisableSet = is9705 ? TEBOEBox9705PowerBtnDisableSet : TEBOEBox3826PowerBtnDisableSet;
    offered.IsPowerBtnDisabled = is9705 ? TEBOEBox9705IsPowerBtnDisabled : TEBOEBox3826IsPowerBtnDisabled;
    offered.SwitchModeGet = is9705 ? TEBOEBox9705SwitchModeGet : TEBOEBox3826SwitchModeGet;
  }
  if (features & kTwoSupplies) {
    offered.RedundantPowerStatGet = is9705 ? TEBOEBox9705RedundantPowerStatGet : TEBOEBox3xxxRedundantPowerStatGet;
    offered.PSUBuzzerMute = is9705 ? TEBOEBox9705PSUBuzzerMute : TEBOEBox3xxxPSUBuzzerMute;
  }
}

EBOX_OPERATIONS Operations(EBOX_UNIT_HANDLE *chip, bool is9705, bool isMain) {
  const EBoxModel *model = FindEBoxModel(chip, is9705 ? EBoxChip::k9705 : EBoxChip::k3xxx);
  const uint8_t features = model ? model->features : 0;
  EBOX_OPERATIONS offered{};
  if (!isMain && !(features & kMoreChips)) return offered;
  offered.EncodeCmd = is9705 ? TEBOEBox9705EncodeCmd : TEBOEBox3xxxEncodeCmd;
  offered.ReadGpio = is9705 ? TEBOEBox9705ReadGpio : TEBOEBox3xxxReadGpio;
  offered.WriteGpio = is9705 ? TEBOEBox9705WriteGpio : TEBOEBox3xxxWriteGpio;
  offered.IsPowerOn = is9705 ? TEBOEBox9705IsPowerOn : TEBOEBox3xxxIsPowerOn;
  offered.UniqueGet = is9705 ? TEBOEBox9705UniqueGet : TEBOEBox3xxxUniqueGet;
  offered.LedDiskStatCTL = is9705 ? TEBOEBox9705LedDiskStatCTL : TEBOEBox3xxxLedDiskStatCTL;
  offered.LedDiskStatAllCTL = is9705 ? TEBOEBox9705LedDiskStatAllCTL : TEBOEBox3xxxLedDiskStatAllCTL;
  if (is9705) offered.LedDiskLightCTL = TEBOEBox9705LedDiskLightCTL;
  offered.VendorNameGet = TEBOEBoxHostInfoVendorNameGet;
  offered.DeviceIDGet = TEBOEBoxHostInfoDeviceIDGet;
  offered.DiskPathGet = TEBOEBoxHostInfoDiskPathGet;
  offered.EHProcessGet = TEBOEBoxHostInfoEHProcessGet;
  offered.IsPMPresent = TEBOEBoxIsPMPresent;
  offered.MaxDiskGet = TEBOEBoxMaxDiskGet;
  offered.Wait = TEBOEBox3xxxWait;
  offered.Signal = TEBOEBox3xxxSignal;
  if (isMain) OfferUnit(offered, is9705, features);
  return offered;
}

constexpr EBOX_OPERATIONS kUnitOperations = {
    .EncodeCmd = TEBOEBoxUnitEncodeCmd,
    .EncodeValue = nullptr,
    .ReadGpio = TEBOEBoxUnitReadGpio,
    .WriteGpio = TEBOEBoxUnitWriteGpio,
    .IsPowerOn = TEBOEBoxUnitIsPowerOn,
    .FanErr = TEBOEBoxUnitIsFanErr,
    .FanSpeedGet = TEBOEBoxUnitFanSpeedGet,
    .UniqueGet = TEBOEBoxUnitUniqueGet,
    .PowerCTL = TEBOEBoxUnitPowerCTL,
    .LedRaidReadyCTL = TEBOEBoxUnitLedRaidReadyCTL,
    .LedDiskStatCTL = TEBOEBoxUnitLedDiskStatCTL,
    .LedDiskStatAllCTL = TEBOEBoxUnitLedDiskStatAllCTL,
    .FanCTL = TEBOEBoxUnitFanCTL,
    .VendorNameGet = TEBOEBoxHostInfoVendorNameGet,
    .DeviceIDGet = TEBOEBoxHostInfoDeviceIDGet,
    .RedundantPowerStatGet = TEBOEBoxUnitRedundantPowerStatGet,
    .DiskPathGet = TEBOEBoxUnitDiskPathGet,
    .EHProcessGet = TEBOEBoxUnitInfoEHProcessGet,
    .IsPMPresent = TEBOEBoxIsPMPresent,
    .MaxDiskGet = TEBOEBoxUnitMaxDiskGet,
    .FanNumberGet = TEBOEBoxUnitFanNumberGet,
    .Wait = TEBOEBoxUnitWait,
    .Signal = TEBOEBoxUnitSignal,
    .PSUBuzzerMute = TEBOEBoxUnitPSUBuzzerMute,
    .PowerBtnDisableSet = TEBOEBoxUnitPowerBtnDisableSet,
    .IsPowerBtnDisabled = TEBOEBoxUnitIsPowerBtnDisabled,
    .IsSupportPowerBtnDisable = TEBOEBoxUnitIsSupportPowerBtnDisable,
    .SwitchModeGet = TEBOEBoxUnitSwitchModeGet,
    .DeepSleepLedCTL = TEBOEBoxUnitDeepSleepLedCTL,
    .LedDiskLightCTL = TEBOEBoxUnitLedDiskLightCTL,
};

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
  unit->operations = kUnitOperations;
  PrepareSemaphore(unit);
  unit->next = static_cast<EBOX_UNIT_HANDLE *>(calloc(1, sizeof(EBOX_UNIT_HANDLE)));
  return unit->next ? 1 : (RECORD(kErrNoMemory), 0);
}
