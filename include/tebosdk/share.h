/* Shared folders. */
#ifndef TEBOSDK_SHARE_H
#define TEBOSDK_SHARE_H

#include <sys/types.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Removes a share's folder on a volume ("/volume...") with its metadata; every other path, and a type with bit 1 set,
 * stays. 1, also when something could not be removed, which is logged and recorded; -1 for bad arguments. */
int SHAREIRemoveDir(const char *path, int type);

/* Makes a folder with a mode. An existing one stays as it is, or is removed first unless it is to be kept. 0 or -1. */
int TEBOShareSetDestFolder(const char *path, int keep, mode_t mode);

/* The folder of a path's volume that shares are made in: the volume itself, but on an external disk of a machine that lives
 * on such disks its "@sharebin", which is made when missing. 0 or -1. */
int TEBOShareBinPathGet(const char *path, char *folder, int size);

TEBO_API_END
#endif
