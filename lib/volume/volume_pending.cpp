// Calls that are declared already, for others to build on, and are written one after the other in these days.
#include "common/common.h"

#include <tebosdk/volume.h>

int TLIBVolumeTableUpdate() { return RECORD(kErrNotSupported); }
int TEBOVolumeCreate(SPACE_INFO *, int) { return RECORD(kErrNotSupported); }
int TEBOVolumeCreateFS(SPACE_INFO *, int) { return RECORD(kErrNotSupported); }
int TEBOVolumeExpand(SPACE_INFO *) { return RECORD(kErrNotSupported); }
int TEBOVolManageWithTempDev(SPACE_INFO *, int, int) { return RECORD(kErrNotSupported); }
int VolumeMount(const char *, const char *) { return RECORD(kErrNotSupported); }
int VolumeUnmount(const char *) { return RECORD(kErrNotSupported); }
int TEBOVolRemount(const char *, int) { return RECORD(kErrNotSupported); }
void TEBOVolumeMountAll() { RECORD(kErrNotSupported); }
void TEBOVolumeUnmountAll() { RECORD(kErrNotSupported); }
int TEBOVolStopCGI(const char *) { return RECORD(kErrNotSupported); }
int TEBOVolCrashedHandler(SPACE_INFO *, int) { return RECORD(kErrNotSupported); }
void TEBOVolCrashedErrLog(SPACE_INFO *, int) { RECORD(kErrNotSupported); }
int VolumeReadaheadGet(const char *) { return RECORD(kErrNotSupported); }
void VolumeReadaheadAllset() { RECORD(kErrNotSupported); }
int TLIBVolumeMountPluginInit(PTLIBPLUGIN *) { return RECORD(kErrNotSupported); }
int TLIBVolumeUnmountPluginInit(PTLIBPLUGIN *) { return RECORD(kErrNotSupported); }
int TLIBVolumeMountUnmountPluginSetArgs(PTLIBPLUGIN, const char *, const char *, const char *, const char *) {
  return RECORD(kErrNotSupported);
}
int TLIBVolumeMountUnmountPluginAction(int, PTLIBPLUGIN, int) { return RECORD(kErrNotSupported); }
int TLIBVolumeDevLocationToStr(int, char *, size_t) { return RECORD(kErrNotSupported); }
int TEBODiskDevPartsGetVolInfo(const char *, EXT_DISK_VOL_INFO *, int) { return RECORD(kErrNotSupported); }
int TEBODiskUSBDevGetVolInfo(const char *, USB_DISK_VOL_INFO *) { return RECORD(kErrNotSupported); }
int TLIBVolumeExternalMount(const char *, const char *, const char *) { return RECORD(kErrNotSupported); }
int TLIBVolumeExternalPartMount(DISK_PARTITION *, int, int, int, int) { return RECORD(kErrNotSupported); }
int VolumeExternalDecideMountOpt(int, int, char *, size_t) { return RECORD(kErrNotSupported); }
int VolumeExternalDiskMapSet(char *, size_t, char *, size_t, int) { return RECORD(kErrNotSupported); }
int TLIBVolumeExternalUnmount(const char *, int) { return RECORD(kErrNotSupported); }
int TLIBVolumeExternalPartUnmount(const char *, EXT_PART_VOL_INFO *, int, int, int, int) {
  return RECORD(kErrNotSupported);
}
int TLIBVolumeExternalVolInit(const char *, int) { return RECORD(kErrNotSupported); }
