/* Inner steps of the moves of shares. */
#ifndef TEBOSDK_STEPS_COPY_H
#define TEBOSDK_STEPS_COPY_H

#include <tebosdk/copy.h>

TEBO_API_BEGIN

/* Copies a folder that the caller removes when all of it has arrived: metadata that finds no place is a failure, whatever
 * the reason, and what older releases and other programs keep of a file goes along. 0 or -1. */
int TEBOCopyWhole(const char *source, const char *destination, const TEBOCopyArgs *options);

/* The same for one entry of a folder; a folder is made without what it holds. Links aren't followed. Who copies many entries finds
 * out once which types TEBOGetFSType() gives for the two file systems. */
int TEBOCopyWholeEntry(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                       int destinationType);
/* The same for the metadata of an entry alone; no index hears of it. */
int TEBOCopyWholeMetadata(const char *source, const char *destination, int sourceType, int destinationType);

/* Copies the folder of what other programs keep of a file. Any client can write there: no program in the copy acts for its
 * owner. With links, as TEBOEALink() does it. 0 or -1. */
int TEBOCopyStreamFolder(const char *source, const char *destination, int links);

/* TEBOCopyWhole() for a folder that others go on using: what they have taken away or renamed by the time that its
 * turn comes is no failure. The caller looks afterwards for what has another name: each folder has a mark of its source.
 * before(argument), which may be NULL, is called before each file. */
int TEBOCopyDirectoryInUse(const char *source, const char *destination, const TEBOCopyArgs *options,
                           void (*before)(void *argument), void *argument);

TEBO_API_END

#endif
