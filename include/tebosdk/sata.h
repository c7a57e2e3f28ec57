/* Disks on eSATA ports. */
#ifndef TEBOSDK_SATA_H
#define TEBOSDK_SATA_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

int TEBOSATAEjectDisk(const char *disk);  /* the kernel forgets it. 0, also for disks that are not ejected; -1 */
int TEBOSATAHotPullOut(const char *disk); /* 0 or -1 */

TEBO_API_END
#endif
