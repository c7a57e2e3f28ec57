// Calls that are declared already, for others to build on, and are written one after the other in these days.
#include "common/common.h"

#include <tebosdk/volume.h>

int TLIBVolumeTableUpdate() { return RECORD(kErrNotSupported); }
int TEBOVolumeCreate(SPACE_INFO *, int) { return RECORD(kErrNotSupported); }
int TEBOVolumeCreateFS(SPACE_INFO *, int) { return RECORD(kErrNotSupported); }
int TEBOVolumeExpand(SPACE_INFO *) { return RECORD(kErrNotSupported); }
int TEBOVolManageWithTempDev(SPACE_INFO *, int, int) { return RECORD(kErrNotSupported); }
void TEBOVolumeMountAll() { RECORD(kErrNotSupported); }
void TEBOVolumeUnmountAll() { RECORD(kErrNotSupported); }
int TEBOVolCrashedHandler(SPACE_INFO *, int) { return RECORD(kErrNotSupported); }
void TEBOVolCrashedErrLog(SPACE_INFO *, int) { RECORD(kErrNotSupported); }
int VolumeReadaheadGet(const char *) { return RECORD(kErrNotSupported); }
void VolumeReadaheadAllset() { RECORD(kErrNotSupported); }
