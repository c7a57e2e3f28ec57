/* Web sites of users: each a folder of the web share, with a host name and a port. */
#ifndef TEBOSDK_VHOST_H
#define TEBOSDK_VHOST_H

#include <stdint.h>
#include <tebosdk/api.h>

enum { VHOST_HTTP = 0, VHOST_HTTPS = 1 };

typedef struct TEBO_VHOST_INFO {
  int32_t type; /* VHOST_... */
  int32_t port;
  char *serverName;     /* the host name that the site answers to */
  char *documentFolder; /* its folder in /var/services/web; a name without "/" */
  struct TEBO_VHOST_INFO *next;
} TEBO_VHOST_INFO;

TEBO_API_BEGIN

/* Records and their texts are of malloc's. */
TEBO_VHOST_INFO *TEBOVHostCreate(void);      /* an empty one; or NULL */
void TEBOVHostDestory(TEBO_VHOST_INFO *one); /* releases one */
void TEBOVHostFree(TEBO_VHOST_INFO *list);   /* releases a list */
void TEBOVHostAppend(TEBO_VHOST_INFO **list, TEBO_VHOST_INFO *one);
int TEBOVHostJoin(TEBO_VHOST_INFO *list, TEBO_VHOST_INFO *more); /* puts one list behind the other. 0 or -1 */

/* All sites, or those of one file: how many, or -1. */
int TEBOVHostInfoALLGet(TEBO_VHOST_INFO **list);
int TEBOVHostInfoGet(const char *path, int type, TEBO_VHOST_INFO **list);
int TEBOVHostValueGet(char *line, char **value); /* what follows the last blank of a line. 0 or -1 */
/* Replaces all sites, and makes folders that are missing. The web server takes them up at its next reload. 0; -1, and all
 * stays as it was: also for a site that would keep the server from starting, or others from being seen. The count is
 * ignored: it is that of the list. */
int TEBOVHostInfoAllSet(TEBO_VHOST_INFO *list, int count);
/* The ports that the web server listens on for the sites of a file: their number; -1 when there are more than max. */
int TEBOVHostPortGet(const char *path, int *ports, int max);

TEBO_API_END
#endif
