/* For who changes many files in a row, as copies do. */
#ifndef TEBOSDK_STEPS_INDEX_H
#define TEBOSDK_STEPS_INDEX_H

#include <tebosdk/index.h>

TEBO_API_BEGIN

/* Between TEBOIndexTogether(1) and TEBOIndexTogether(0) the lines for the indexes are written as ever, but they come to the
 * disk, and to their daemons' notice, together once a second. Pairs may stand in each other. */
void TEBOIndexTogether(int begins);

TEBO_API_END
#endif
