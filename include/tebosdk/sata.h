/* Disks on eSATA ports. */
#ifndef TEBOSDK_SATA_H
#define TEBOSDK_SATA_H

#include <tebosdk/api.h>
#include <tebosdk/volume.h>

/* The volume of an eSATA disk. */
typedef USB_DISK_VOL_INFO EXTERNAL_VOL_INFO;

TEBO_API_BEGIN

int TEBOESATACheckSupport(void); /* 1 when the model has eSATA ports, else 0 */
int TEBOSATADevEnum(void);       /* 1 when a disk is on one, else 0 */

/* The first volume that is mounted from a disk, with its share. 0, also when none is, or the disk can't be read; -1. */
int TEBOSATAGetVolInfo(const char *disk, EXTERNAL_VOL_INFO *info);

int TEBOSATAEjectDisk(
    const char *disk); /* the kernel forgets it. 0, also for disks that are not ejected; -1, as for one in use */
int TEBOSATAHotPullOut(const char *disk); /* 0 or -1 */

TEBO_API_END
#endif
