#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPRINTERDevInfoGet(const char *printerId, int kind, PRINTER_DEV_INFO *info) {
  if (!printerId || !info || (kind != USB_KIND_OTHER && kind != USB_KIND_PRINTER && kind != USB_KIND_IP))
    return RECORD(kErrBadParameter);
  CopyText(info->id, sizeof info->id, printerId);
  StringHash settings;
  if (ReadPrinterSettings(printerId, &settings) < 0) return -1;
  const auto fill = [&](auto &field, const char *key, const char *absent = "") {
    const char *value = settings[key];
    CopyText(field, sizeof field, value ? value : absent);
  };
  fill(info->manualLockTimer, "manuallock timer", "300");
  fill(info->autoLockTimer, "autolock timer", "60");
  fill(info->mode, "mode");
  if (!*info->mode) CopyText(info->mode, sizeof info->mode, "usbip");
  fill(info->producer, "producer");
  fill(info->product, "product name");
  fill(info->airprint, "enable airprint");
  fill(info->googleCloudPrint, "enable google cloud print");
  fill(info->driverBrand, "driver brand");
  fill(info->driver, "driver");
  fill(info->deviceId, "usblp string id");
  fill(info->fitToPage, "fit to page");
  return 0;
}
