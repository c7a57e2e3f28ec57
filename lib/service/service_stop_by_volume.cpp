#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "service/service_internal.h"

namespace {

constexpr char kPackages[] = "/usr/tebo/etc/package_volume.map";

std::vector<std::string> PackagesOn(const char *volume) {
  std::vector<std::string> packages;
  char uuid[64];
  const StringHash map;
  PTLIBSZHASH pairs = map.get;
  const StringList keys;
  PTLIBSZLIST names = keys.get;
  if (access(kPackages, F_OK) != 0 || TEBOFSUuidGet(volume, uuid, sizeof uuid) < 0) return packages;
  if (!map || !keys || TLIBCFileGetKeys(kPackages, nullptr, &pairs, "=") < 0 || TLIBCSzHashEnumKey(pairs, &names) < 0)
    return FAILED_BY("Fail to get key/value pair from [%s]", kPackages), packages;
  for (const char *name : keys)
    if (strcmp(map[name], uuid) == 0) packages.emplace_back(name);
  return packages;
}

bool HasData(const char *volume, int id) {
  TEBO_SERVICE_SETTING setting;
  return TEBOServiceSettingGet(id, &setting) >= 0 && strcmp(setting.volumePath, volume) == 0;
}

}  // namespace

int TEBOServiceStopbyVolume(const char *volumePath) {
  if (!volumePath) return FAIL(kErrBadParameter, "Bad parameters");
  if (!TLIBCSupportGet("support_usb_volume")) return 0;
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(volumePath, &volume) < 0) return FAILED("Fail to parse volume path from [%s]", volumePath);
  if (volume.type != VOLUME_USB) return 0;
  constexpr int kBegun = 0x5108, kDone = 0x5109;  // the front panel shows that something is going on
  const std::vector<std::string> packages = PackagesOn(volume.root);
  const bool hasWeb = HasData(volume.root, SERVICE_DATA_WEB), hasPrinter = HasData(volume.root, SERVICE_DATA_PRINTER);
  if (packages.empty() && !hasWeb && !hasPrinter) return 0;
  TEBOHWExternalControl(kBegun, 0, nullptr);
  for (const std::string &package : packages)
    if (const int status = Run({"/usr/tebo/bin/tebopkg", "pause", package}))
      LOG(LOG_ERR, "Pause package error, ret: %d", status);
  if (hasWeb && TLIBServiceStop("siteport", 0) < 0) FAILED_BY("Fail to set web disable");
  if (hasPrinter) TLIBNetService(NET_SERVICE_PRINTER, ACTION_STOP, nullptr);
  TEBOHWExternalControl(kDone, 0, nullptr);
  return 0;
}
