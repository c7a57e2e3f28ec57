#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxHostInfoGet(const char *key, const char *infoPath, char *value, int size) {
  const AsRoot root;
  if (!key || !infoPath || !value || size < 1) return 0;
  return TLIBCFileGetKeyValue(infoPath, key, value, size, 0) > 0;
}

static int Read(const char *key, const EBOX_UNIT_HANDLE *handle, char *value, int size, int least) {
  return handle && size >= least && TEBOEBoxHostInfoGet(key, handle->infoPath, value, size);
}

int TEBOEBoxHostInfoVendorNameGet(EBOX_UNIT_HANDLE *handle, char *name, int size) {
  return Read("vendorid", handle, name, size, 1);
}
int TEBOEBoxHostInfoDeviceIDGet(EBOX_UNIT_HANDLE *handle, char *id, int size) {
  return Read("deviceid", handle, id, size, 32);
}
int TEBOEBoxHostInfoDevicePortNOGet(EBOX_UNIT_HANDLE *handle, char *port, int size) {
  return Read("port_no", handle, port, size, 32);
}
int TEBOEBoxHostInfoDeviceSataHostGet(EBOX_UNIT_HANDLE *handle, char *host, int size) {
  return Read("sata_host", handle, host, size, 32);
}
int TEBOEBoxHostInfoDiskPathGet(EBOX_UNIT_HANDLE *handle, char *paths, int size) {
  return Read("tebo_device_list", handle, paths, size, 128);
}

int TEBOEBoxHostInfoDeviceEMIDGet(EBOX_UNIT_HANDLE *handle, char *id, int size) {
  if (Read("EMID", handle, id, size, 32)) return 1;
  return FAIL(kErrKeyAbsent, "Failed to get EMID of host %u", handle ? handle->host : 0), 0;
}

int TEBOEBoxHostInfoDeviceUniqueGet(EBOX_UNIT_HANDLE *handle, char *model, int size) {
  if (Read("Unique", handle, model, size, 32)) return 1;
  return FAIL(kErrKeyAbsent, "Failed to get Unique of host %u", handle ? handle->host : 0), 0;
}

int TEBOEBoxHostInfoEHProcessGet(EBOX_UNIT_HANDLE *handle, uint32_t *busy) {
  const AsRoot root;
  if (INVALID(!handle || !busy)) return 0;
  const std::string value = KeyValue(handle->infoPath, "error_handle").value_or("");
  *busy = value.starts_with("yes");
  if (*busy || value.starts_with("no")) return 1;
  return FAIL(kErrMalformed, "value of [%s] is [%s]. Not right", "error_handle", value.c_str()), 0;
}

int TEBOEBoxIsPMPresent(EBOX_UNIT_HANDLE *handle) {
  char paths[128];
  return TEBOEBoxHostInfoDiskPathGet(handle, paths, sizeof paths);
}

int TEBOEBoxSysfsDevIs(const char *hostPath) {
  const AsRoot root;
  if (!hostPath || !SupportEBox()) return 0;
  return KeyValue(Format("%stebo_pm_info", hostPath).c_str(), "tebo_device_list").has_value();
}
