/* Steps of the functions of tebosdk/spacechange.h, for whoever must take one alone. */
#ifndef TEBOSDK_STEPS_SPACECHANGE_H
#define TEBOSDK_STEPS_SPACECHANGE_H

#include <tebosdk/spacechange.h>

TEBO_API_BEGIN

/* Prepares disks for an array of the space; the new list has the devices to add. NULL: it is nothing that takes disks. */
int InitDisks(SPACE_INFO *space, PTLIBSZLIST disks, RAID_INFO *raid, PTLIBSZLIST *devices);
int TEBOSpaceRAIDAddDisk(const SPACE_ADD_DISK_INPUT *request, const char *mdPath, PTLIBSZLIST devices);
int TEBOSpaceExpandByCreateRAID(SPACE_INFO *space, const char *mdPath, int level, PTLIBSZLIST devices);
int TEBOSpaceVXRAddDisk(const SPACE_ADD_DISK_INPUT *request);
int TEBOSpaceVXRAddPartition(const SPACE_ADD_DISK_INPUT *request, SPACE_PARTITION_LIST *plan);
int TEBOSpaceMigrateRAID1To5(const SPACE_RAID5_MIGRATION *request);
void NotifyAddDiskProgress(const SPACE_ADD_DISK_INPUT *request, int step, const char *device); /* which may be NULL */
void NotifyAddDiskProgressMultiDev(const SPACE_ADD_DISK_INPUT *request, int step, PTLIBSZLIST devices);

TEBO_API_END
#endif
