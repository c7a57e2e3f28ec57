#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPrinterNetConfGet(const char *printerId, NP_CONF *conf) {
  if (INVALID(!printerId || !*printerId || !conf)) return -1;
  CopyText(conf->id, sizeof conf->id, printerId);
  StringHash settings;
  if (ReadPrinterSettings(printerId, &settings) < 0) return -1;
  const auto fill = [&](auto &field, const char *key) {
    const char *value = settings[key];
    CopyText(field, sizeof field, value ? value : "");
  };
  fill(conf->address, "IP");
  fill(conf->queue, kQueueKey);
  fill(conf->backend, "Backend");
  fill(conf->remoteQueue, "QName");
  fill(conf->brand, "Brand");
  fill(conf->model, "Model");
  fill(conf->airprint, "enable airprint");
  fill(conf->googleCloudPrint, "enable google cloud print");
  fill(conf->driverBrand, "driver brand");
  fill(conf->driver, "driver");
  fill(conf->deviceId, "string id");
  fill(conf->fitToPage, "fit to page");
  return 0;
}

int TEBOPrinterNetConfSetup(const NP_CONF *conf, int force) {
  if (INVALID(!conf)) return -1;
  PrinterSettings settings;
  const auto set = [&](const char *key, const char *value, bool alsoEmpty = false) {
    if (*value || alsoEmpty) settings.emplace_back(key, InOneLine(value));
  };
  const auto isOneOf = [backend = std::string_view(conf->backend)](std::string_view first, std::string_view second) {
    return backend == first || backend == second;
  };
  set("IP", conf->address);
  set(kQueueKey, conf->queue);
  set("Backend", conf->backend);
  if (isOneOf("lpd", "ipp")) set("QName", conf->remoteQueue);
  if (isOneOf("socket", "bjnp")) set("QName", conf->remoteQueue, true);  // which have none
  set("Brand", conf->brand);
  set("Model", conf->model);
  set("enable airprint", conf->airprint);
  set("enable google cloud print", conf->googleCloudPrint);
  set("driver brand", conf->driverBrand, force);
  set("driver", conf->driver, force);
  set("string id", conf->deviceId);
  set("fit to page", conf->fitToPage);
  return SetPrinterSettings(conf->id, settings);
}
