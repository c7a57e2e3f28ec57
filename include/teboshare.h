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

/* Moves a share to another volume, once the moves of shares that were cut off are finished. The last two may be 0. 0 or -1.
 * Its clients are cut off at the end: Samba's find it again once the caller has had Samba read its configuration, and those of
 * NFS once the exports name the new folder. It stays where it is, and the system log names the reason, when somebody would go
 * on writing to the old folder, such as a container that has it mounted. */
int TEBOShareMove(const char *name, const char *volume, uint32_t first, uint32_t second);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
