/* Swap space in a file or a partition. */
#ifndef TEBOSDK_SWAP_H
#define TEBOSDK_SWAP_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

int TEBOSwapFileCreate(const char *path, int mebibytes); /* 0 or -1 */
int TEBOIsSwapEnable(const char *path);                  /* 1 when the system swaps there, else 0 */
int TEBOSwapOn(const char *path, int on);                /* 1 on, 0 off; 0 or -1 */

TEBO_API_END
#endif
