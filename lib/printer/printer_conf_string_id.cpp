#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPrinterConfStringIdGet(const char *printerId, char *deviceId, int size) {
  if (INVALID(!printerId || !*printerId || !deviceId || size < 1)) return -1;
  const std::string_view id = printerId;
  const bool usb = id.size() > 9 && id[4] == ':' && id[9] == ':';
  const AsRoot root;
  if (TLIBCFileGetSectionValue(kPrinterConf, printerId, usb ? "usblp string id" : "string id", deviceId, size) < 0)
    return FAILED("Get printer string id failed, printer=%s", printerId);
  return 0;
}

int TEBOPrinterConfStringIdParse(const char *deviceId, const char *field, char *value, int size) {
  if (INVALID(!deviceId || !*deviceId || !field || !*field || !value || size < 1)) return -1;
  const char *found = strcasestr(deviceId, field);
  if (!found) return -1;
  const std::string_view rest = found + strlen(field);
  CopyText(value, static_cast<size_t>(size), rest.substr(0, rest.find(';')));
  return 0;
}

int TEBOPrinterConfStringIdGetVendor(const char *deviceId, char *vendor, int size) {
  return TEBOPrinterConfStringIdParse(deviceId, "MFG:", vendor, size);
}

int TEBOPrinterConfStringIdGetModel(const char *deviceId, char *model, int size) {
  if (TEBOPrinterConfStringIdParse(deviceId, "MDL:", model, size) == 0) return 0;
  return TEBOPrinterConfStringIdParse(deviceId, "DES:", model, size);
}

int TEBOPrinterConfStringIdGetCmd(const char *deviceId, char *commands, int size) {
  return TEBOPrinterConfStringIdParse(deviceId, "CMD:", commands, size);
}

int TEBOPrinterModelDetect(PRINTER_DEV_INFO *info) {
  if (!info) return RECORD(kErrBadParameter);
  char deviceId[4096];
  if (TEBOPrinterConfStringIdGet(info->id, deviceId, sizeof deviceId) < 0 || !*deviceId) return RECORD(kErrCommand);
  bool manufacturer = false, model = false;
  for (const std::string_view field : Split(std::string_view(deviceId), ";")) {
    const size_t colon = field.find(':');
    if (colon == std::string_view::npos || colon + 1 == field.size()) continue;
    const std::string_view key = field.substr(0, colon), value = field.substr(colon + 1);
    if (!manufacturer && (key == "MFG" || key == "MANUFACTURER")) {
      CopyText(info->manufacturer, sizeof info->manufacturer, value);
      manufacturer = true;
    } else if (!model && (key == "MDL" || key == "MODEL")) {
      CopyText(info->model, sizeof info->model, value);
      model = true;
    }
  }
  return 0;
}

int TEBOPrinterSupportPostScript(const char *printerId) {
  if (!printerId || !*printerId) return RECORD(kErrBadParameter);
  char deviceId[4095];
  if (TEBOPrinterConfStringIdGet(printerId, deviceId, sizeof deviceId) < 0) return -1;
  const char *found = strstr(deviceId, "CMD:");
  if (!found) {
    LOG(LOG_ERR, "USB DEVICE_ID does not contain [%s]: [%s]", "CMD:", deviceId);
    return 0;
  }
  const std::string_view commands = found;
  return commands.substr(0, commands.find(';')).find("POSTSCRIPT") != std::string_view::npos;
}
