/* The metadata of a file that its file system can't hold.
 *
 * The streams of a file lie in the hidden folder "@eaDir" beside it; on FAT and NTFS its metadata is one file beside it,
 * whose name begins with "._". */
#ifndef TEBOSDK_EA_H
#define TEBOSDK_EA_H

#include <tebosdk/api.h>

/* Copies one file of metadata; negative on failure. */
typedef int (*TEBO_EA_COPIER)(const char *source, const char *destination);

/* Which index services are to hear of a change; NULL stands for both. */
typedef struct TEBO_EA_INDEX {
  int file, media;
} TEBO_EA_INDEX;

TEBO_API_BEGIN

/* 1 when a name, or the last part of an absolute path, is one of the system's hidden folders; 0; -1 for NULL. */
int TEBOEAIsHiddenDir(const char *path);

/* Copies a file's or folder's metadata, or moves it, to that of another one; with streamFolder also a copy carries the
 * folder of older streams, as a move always does. Types are those of TEBOGetFSType(), -1 unknown. The copier may be
 * NULL. 0, also when there is no metadata; -4 when the destination keeps it in another way than the source; -1. */
int TEBOEACopyEx(const char *source, const char *destination, int move, int streamFolder, int sourceType,
                 int destinationType, int fileIndex, int mediaIndex, TEBO_EA_COPIER copier);

/* Removes the metadata of a file or folder that is gone. 0 or -1. */
int TEBOEARemove(const char *path, int type, const TEBO_EA_INDEX *index);

TEBO_API_END
#endif
