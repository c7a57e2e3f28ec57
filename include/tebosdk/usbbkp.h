/* External disks that were pulled out. */
#ifndef TEBOSDK_USBBKP_H
#define TEBOSDK_USBBKP_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Unmounts a disk that is gone, or is about to go, and forgets it. Port types are those of TEBODiskPortCheck(). 0 or -1 */
int USBBKPHotPullOut(const char *disk, int portType);

/* The same for every USB disk that the kernel no longer has. 1 when there was one, 0, or -1. */
int TEBOUSBCheckAllDevUnmount(void);

TEBO_API_END
#endif
