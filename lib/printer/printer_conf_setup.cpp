#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPrinterConfSetup(const PRINTER_DEV_INFO *info, int force) {
  if (!info) return RECORD(kErrBadParameter);
  PrinterSettings settings;
  const auto set = [&](const char *key, const char *value, bool alsoEmpty = false) {
    if (*value || alsoEmpty) settings.emplace_back(key, value);
  };
  set("producer", info->producer);
  set("product name", info->product);
  set("mode", info->mode);
  set("autolock timer", info->autoLockTimer, force);
  set("manuallock timer", info->manualLockTimer, force);
  set("enable airprint", info->airprint);
  set("enable google cloud print", info->googleCloudPrint);
  set("driver", info->driver, force);
  set("driver brand", info->driverBrand, force);
  set("usblp string id", info->deviceId);
  set("fit to page", info->fitToPage);
  return SetPrinterSettings(info->id, settings);
}
