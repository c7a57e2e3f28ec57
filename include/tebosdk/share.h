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

TEBO_API_END
#endif
