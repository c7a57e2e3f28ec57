// Calls that are declared already, for others to build on, and are written one after the other in these days.
#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/quota.h>
#include <tebosdk/swap.h>

// Each call in here ignores its arguments, which is why they have no names, and only records that
// it isn't supported. C++ allows one definition of such a function in a program: where a call's
// working body is linked in, its line here has to go. The signature must match the header's
// exactly, or it would become an overload that nobody calls.
int TEBOFSMountOptsDetect(const char *, char *, size_t, int *) { return RECORD(kErrNotSupported); }
int TEBOFstabAdd(const char *, const char *, const char *) { return RECORD(kErrNotSupported); }
int TEBOFstabAddWithOpts(const char *, const char *, const char *, const char *) { return RECORD(kErrNotSupported); }
int TEBOFstabRemove(const char *) { return RECORD(kErrNotSupported); }
// The buffer isn't written, not even with an end of string. A caller must look at the result
// before it reads the text.
int TEBOFSGetExt4Uuid(const char *, char *, int) { return RECORD(kErrNotSupported); }
int TEBOFSGetDiskNameByDevice(const char *, char *, size_t) { return RECORD(kErrNotSupported); }
int FSExt4LazyinitInfo(const char *, int *, int *) { return RECORD(kErrNotSupported); }
int TEBOUSBPartsUuidGen(const char *) { return RECORD(kErrNotSupported); }
int TEBOFSUuidGet(const char *, char *, size_t) { return RECORD(kErrNotSupported); }
int TEBOUSBGuidGet(const char *, char *, size_t) { return RECORD(kErrNotSupported); }
int TLIBExtDevGuidPartNumGet(const char *, char *, int, int *) { return RECORD(kErrNotSupported); }
int TEBOSinglePartMount(const char *, int, int, int) { return RECORD(kErrNotSupported); }
int TEBOSinglePartUnMount(const char *, int) { return RECORD(kErrNotSupported); }
// Nothing on the device is touched, so a caller that gets the error has nothing to undo.
int FSCreate(const char *, int) { return RECORD(kErrNotSupported); }
int TEBOFSMKExternalFS(const char *, int) { return RECORD(kErrNotSupported); }
int TEBOFSMKFSOptGet(int, char *, int) { return RECORD(kErrNotSupported); }
int TEBOFSDelete(const char *) { return RECORD(kErrNotSupported); }
// Both numbers stay as the caller left them; dividing one by the other after a failure would use
// whatever was there before.
int FSMkfsStatusGet(const char *, uint64_t *, uint64_t *) { return RECORD(kErrNotSupported); }
int FSMkfsStatusClear(const char *) { return RECORD(kErrNotSupported); }
int FSShortDevName(const char *, char *, int) { return RECORD(kErrNotSupported); }
int TEBOFSCheck(const char *) { return RECORD(kErrNotSupported); }
// The pointer behind the second argument isn't set, so after the error there is nothing new to
// free.
int FSSetAutoFsck(const char *, char **, int) { return RECORD(kErrNotSupported); }
int TEBOFsIsVolumeNeedFsck(const char *) { return RECORD(kErrNotSupported); }
int FSClearNoUsedAutoCheck(void) { return RECORD(kErrNotSupported); }
int TEBOFsGetRemapFilePath(const char *, char *, size_t) { return RECORD(kErrNotSupported); }
int TEBOFSExpand(const char *) { return RECORD(kErrNotSupported); }
int FSExpandProgress(const char *, float *) { return RECORD(kErrNotSupported); }
// For questions like this one the error is a third answer besides yes and no. Callers should
// compare with the value they expect instead of testing for anything but 0.
int TEBOVolExpansible(const char *) { return RECORD(kErrNotSupported); }
int FSOnlineResizable(const char *) { return RECORD(kErrNotSupported); }
int FSResizeQuery(const char *, int) { return RECORD(kErrNotSupported); }
int FSCheck64bitFeature(const char *) { return RECORD(kErrNotSupported); }
int FSCheckMetabgFeature(const char *) { return RECORD(kErrNotSupported); }
int TEBOFSReserveSpaceForOnlineResizeGet(const char *, uint64_t *) { return RECORD(kErrNotSupported); }
int TEBOVolDevSize(const char *, uint64_t *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsCreateSubVol(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsDeleteSubVol(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsIsSubVol(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsSnapshotTake(const char *, const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsResize(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsResizeQuery(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsQuotaOn(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsQuotaOff(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsQuotaCheck(const char *) { return RECORD(kErrNotSupported); }
int TEBOBtrfsUsrQuotaOn(const char *) { return RECORD(kErrNotSupported); }
int TEBOFSSetNodatacow(const char *) { return RECORD(kErrNotSupported); }
// No tool is started and no pool is changed, so the call may be repeated without effect on the
// disks.
int TEBOZFSVolumeCreate(const char *, const char *) { return RECORD(kErrNotSupported); }
int TEBOZFSVolumeDelete(const char *) { return RECORD(kErrNotSupported); }
int TEBOZFSVolumeMount(const char *) { return RECORD(kErrNotSupported); }
int TEBOZFSVolumeUmount(const char *) { return RECORD(kErrNotSupported); }
int TEBOZFSExpandVolume(const char *) { return RECORD(kErrNotSupported); }
// The result has no sign, so -1 would turn into 18446744073709551615 bytes, a huge size. The comma
// drops what RECORD gives and returns 0 instead. As 0 may also be a true size, only the recorded
// error tells the two apart.
uint64_t TLIBGetFsAvailSize(const char *) { return RECORD(kErrNotSupported), 0; }
uint64_t TLIBGetFsFreeSize(const char *) { return RECORD(kErrNotSupported), 0; }
uint64_t TLIBGetFsUsedSize(const char *) { return RECORD(kErrNotSupported), 0; }
// Here the size would go through the pointer, which leaves the result free to carry the error
// itself.
int TLIBGetDirSize(const char *, uint64_t *) { return RECORD(kErrNotSupported); }
int CheckTargetFolderSize(const char *, const char *, const char *, const char *) { return RECORD(kErrNotSupported); }
int TEBOFSHasFreeSizeForMetaDataStore(const char *) { return RECORD(kErrNotSupported); }
// No folder is made, and the pointer for the end of the path isn't set: a caller can't learn from
// it how far the path exists.
int TEBOFSMkdirP(const char *, const char **, int, uid_t, gid_t, mode_t) { return RECORD(kErrNotSupported); }
int TEBOFSAclChmod(const char *, int, mode_t) { return RECORD(kErrNotSupported); }
int TEBOFSAclChmodWithFS(const char *, int, mode_t, int) { return RECORD(kErrNotSupported); }
int TEBOFSFallocate(int, int, int64_t, int64_t) { return RECORD(kErrNotSupported); }
// The record isn't filled, not even with zeros, so its fields mean nothing after the error.
int TEBOQuotaGet(const char *, const char *, TEBO_QUOTA *) { return RECORD(kErrNotSupported); }
int TEBOQuotaGetByUID(uint32_t, const char *, TEBO_QUOTA *) { return RECORD(kErrNotSupported); }
int TEBOQuotaSet(const char *, const char *, const float *, int) { return RECORD(kErrNotSupported); }
int TEBOQuotaSetByUID(uint32_t, const char *, const float *, int) { return RECORD(kErrNotSupported); }
int TEBOQuotaSync(int, const char *) { return RECORD(kErrNotSupported); }
int TEBOQuotaFmtGet(const char *) { return RECORD(kErrNotSupported); }
// The list is neither read nor freed; it stays the caller's.
int TEBOQuotaClean(PTLIBSZLIST, const char *) { return RECORD(kErrNotSupported); }
int TEBOQuotaCleanAllVols(PTLIBSZLIST) { return RECORD(kErrNotSupported); }
int QuotaCheck(const char *) { return RECORD(kErrNotSupported); }
int QuotaOn(const char *) { return RECORD(kErrNotSupported); }
int TEBOQuotaInit(const char *) { return RECORD(kErrNotSupported); }
int TEBOQuotaOff(const char *) { return RECORD(kErrNotSupported); }
// TEBOFSMountOptsDetect tests this answer for anything but 0, without comparing it with 1. Whoever
// changes the values returned here must keep that in mind.
int TEBOSupportQUOTA(void) { return RECORD(kErrNotSupported); }
// As with the sizes above, the comma gives a plain 0, here turned into a float, so that an error
// code isn't taken for a converted number.
float TEBOUnitTrans(unsigned int, float) { return RECORD(kErrNotSupported), 0; }
int TEBOSwapFileCreate(const char *, int) { return RECORD(kErrNotSupported); }
int TEBOIsSwapEnable(const char *) { return RECORD(kErrNotSupported); }
int TEBOSwapOn(const char *, int) { return RECORD(kErrNotSupported); }
