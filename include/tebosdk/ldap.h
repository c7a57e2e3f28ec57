/* The directory (LDAP) that the machine takes accounts from. */
#ifndef TEBOSDK_LDAP_H
#define TEBOSDK_LDAP_H

#include <sys/types.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* 1 while the machine is bound to a directory and its client runs, whose process id is stored unless pid is NULL. */
int TEBOLDAPIsBinded(pid_t *pid);

TEBO_API_END
#endif
