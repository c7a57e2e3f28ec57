/* The shares that services of the system have. */
#ifndef TEBOSHARE_H
#define TEBOSHARE_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* Makes a share with its folder, which administrators may use. 0; -1, with kErrShareExists when there is one of the name. */
int TEBOShareDefaultShareCreate(const char *name, const char *path);

/* Moves a share to another volume, once the moves of shares that were cut off are finished. The last two may be 0. 0 or -1. */
int TEBOShareMove(const char *name, const char *volume, uint32_t first, uint32_t second);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
