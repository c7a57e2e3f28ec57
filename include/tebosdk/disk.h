/* Disks: what their names mean, and what the kernel and the disk itself tell about them. */
#ifndef TEBOSDK_DISK_H
#define TEBOSDK_DISK_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Writes a disk's name or path without its partition number: "/dev/sda" for "/dev/sda5". 0; -1 when it does not fit. */
int DiskPartitionNumRemove(const char *path, char *disk, int size);

TEBO_API_END
#endif
