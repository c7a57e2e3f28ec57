/* Inner steps of the moves of shares, for who keeps a record of where each one is. */
#ifndef TEBOSDK_STEPS_SHARE_H
#define TEBOSDK_STEPS_SHARE_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

/* A record of where a share is. Both functions tell whether it leads to the new folder: 1; 0, to the old one; -1, that can't be
 * found out. */
typedef struct {
  int (*leadsToNew)(void *argument);
  int (*change)(void *argument); /* the new folder is whole: from now on the record is to lead there */
  void *argument;
} TEBOSHARE_RECORD;

/* ShareMove() with SHARE_MOVE_BOTH and no options, which has the record change before anything of the old folder is deleted.
 * Where it can't, the share stays. 0 or -1. */
int ShareMoveWithRecord(const char *oldPath, const char *newPath, const TEBOSHARE_RECORD *record);

/* Puts in order what such a move has left that was killed: it is finished, or the old folder has its name again. 0: nothing is
 * left; -1: that waits, as a disk is away. */
int ShareMoveFinish(const char *oldPath, const char *newPath, const TEBOSHARE_RECORD *record);

TEBO_API_END

#endif
