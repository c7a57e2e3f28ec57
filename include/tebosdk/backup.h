/* Archive bits: the appliance's kernel sets one on each file and folder that changes, and a backup clears it. */
#ifndef TEBOSDK_BACKUP_H
#define TEBOSDK_BACKUP_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Clears the archive bit of a file or of a folder itself, where the kernel knows it. 0; -1 when it can't be opened. */
int TEBOBackupCleanFileArchiveBit(const char *file);
int TEBOBackupCleanDirArchiveBit(const char *folder);

TEBO_API_END
#endif
