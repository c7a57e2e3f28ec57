/* Inner steps of the moves of shares. */
#ifndef TEBOSDK_STEPS_COPY_H
#define TEBOSDK_STEPS_COPY_H

#include <tebosdk/copy.h>

TEBO_API_BEGIN

/* TEBOFileCopyDirectory() for a folder that others go on using: what they have taken away or renamed by the time that its
 * turn comes is no failure. The caller looks afterwards for what has another name: each folder has a mark of its source.
 * before(argument), which may be NULL, is called before each file. */
int TEBOCopyDirectoryInUse(const char *source, const char *destination, const TEBOCopyArgs *options,
                           void (*before)(void *argument), void *argument);

TEBO_API_END

#endif
