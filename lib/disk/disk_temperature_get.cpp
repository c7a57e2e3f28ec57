#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/smart.h>

int TEBODiskTemperatureGet(const char *path) {
  if (!TEBODiskIsRunning(path)) return RECORD(kErrNotFound);
  uint8_t values[512];
  if (SmartDataRead(path, values, nullptr) < 0)
    return TLIBCErrGet() == kErrNotSupported ? -1 : FAILED("read value %s fail", path);
  int temperature = SmartTemperatureGet(values);
  if (temperature < 0) temperature = SmartAirflowTempGet(values);
  if (temperature < 0) return RECORD(kErrNotFound);
  return temperature > 200 ? 0 : temperature;
}

int TEBODiskTemperatureC(const char *path) {
  const int temperature = TEBODiskTemperatureGet(path);
  return temperature < 0 ? FAILED("Failed to get status of RAID Temperature") : temperature;
}
