/* Layers between a storage space and what lies on it, such as an SSD cache or the origin of snapshots: each is a device
 * over the one below it, and the topmost is the one to use. This version finds the layers that run and makes none. */
#ifndef TEBOSDK_VSPACE_H
#define TEBOSDK_VSPACE_H

#include <tebosdk/api.h>
#include <tebosdk/space.h>

enum { VSPACE_CHANGE_REF_PATH = 1, VSPACE_CHANGE_RAID_UUID = 2 };

typedef struct VSPACE_CHANGE_REQ {
  int what; /* VSPACE_CHANGE_... joined */
  SPACE_INFO *space;
  const char *reference, *raidUuid; /* the new ones */
  SPACE_PROGRESS_CALLBACK progress; /* or NULL */
} VSPACE_CHANGE_REQ;

TEBO_API_BEGIN

/* Functions return 0 or -1. */

int TEBOVSpaceLayerSpacePathGet(const char *device, char *path, int size); /* the space below a layer's device */
int TEBOVSpaceInfoCheck(SPACE_INFO *space);                                /* fills topPath and originPath */

/* The device to use when all layers of a new space are made; the path of the space when they are gone. */
int TEBOVSpaceCreateAll(SPACE_INFO *space, char *path, int size);
int TEBOVSpaceDeleteAll(SPACE_INFO *space, char *path, int size); /* the buffer may be NULL */
int TEBOVSpaceChangeAll(const VSPACE_CHANGE_REQ *request);        /* after a change of the space's names */

TEBO_API_END
#endif
