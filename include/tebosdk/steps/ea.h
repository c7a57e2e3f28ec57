/* An inner step of moves. */
#ifndef TEBOSDK_STEPS_EA_H
#define TEBOSDK_STEPS_EA_H

#include <tebosdk/ea.h>

TEBO_API_BEGIN

/* Gives the destination the metadata of a file that is about to be renamed within its file system, which has this type: by second
 * names (hard links), or by copies that are on the disk where those can't be had. The caller removes the source's once the file has
 * its new name. The copier may be NULL. 0, or as TEBOEACopyEx(). */
int TEBOEALink(const char *source, const char *destination, int type, TEBO_EA_COPIER copier);

TEBO_API_END

#endif
