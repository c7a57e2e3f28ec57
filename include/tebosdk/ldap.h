/* The directory (LDAP) that the machine takes accounts from. Their names are user@suffix. */
#ifndef TEBOSDK_LDAP_H
#define TEBOSDK_LDAP_H

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* 1 while the machine is bound to a directory and its client runs, whose process id is stored unless pid is NULL. */
int TEBOLDAPIsBinded(pid_t *pid);

int TEBOLDAPLoginSuffixGet(char *suffix, uint32_t size); /* 0 or -1 */
/* Joins a user's name and a suffix, the directory's own for NULL. 0 or -1. */
int TEBOLDAPCatName(char *name, size_t size, const char *suffix, const char *user);

TEBO_API_END
#endif
