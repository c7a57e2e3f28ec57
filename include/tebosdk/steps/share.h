/* Inner steps of the moves of shares, for who keeps a record of where each one is. */
#ifndef TEBOSDK_STEPS_SHARE_H
#define TEBOSDK_STEPS_SHARE_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Whether the record leads to the new folder: 1; 0, to the old one; -1, that can't be found out. With mayChange the new one is
 * whole, and the record is to lead there from now on. */
typedef int (*TEBOSHARE_FOLLOW)(int mayChange, void *argument);

/* ShareMove() with SHARE_MOVE_BOTH and no options, which has the record follow before anything of the old folder is deleted.
 * Where it can't, the share stays. 0 or -1. */
int ShareMoveWithRecord(const char *oldPath, const char *newPath, TEBOSHARE_FOLLOW follow, void *argument);

/* Puts in order what such a move has left that was killed: it is finished, or the old folder has its name again. 0: nothing is
 * left; -1: that waits, as a disk is away. */
int ShareMoveFinish(const char *oldPath, const char *newPath, TEBOSHARE_FOLLOW follow, void *argument);

TEBO_API_END

#endif
