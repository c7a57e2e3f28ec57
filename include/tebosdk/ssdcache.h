/* SSD caches of storage spaces. A cache is a space of its own, an array of SSDs whose super block names the space that it
 * serves; over that space it runs as a layer (vspace.h). "teboflashcache.h" has the modes and the library that runs it.
 *
 * Functions return 0 or -1 unless told otherwise. */
#ifndef TEBOSDK_SSDCACHE_H
#define TEBOSDK_SSDCACHE_H

#include <stdint.h>
#include <teboflashcache.h>
#include <tebosdk/api.h>
#include <tebosdk/space.h>

typedef struct SSD_CACHE_CREATE_REQ {
  int level; /* RAID_... */
  PTLIBSZLIST disks;
  const char *spaceUuid; /* of the space to serve */
  int unused;
  const char *mdPath; /* NULL: a free one */
  int mode;           /* SSD_CACHE_MODE_... */
} SSD_CACHE_CREATE_REQ;

/* Which cache is meant: that of a space, by the space's reference or path, or the one on a device. */
typedef struct SSD_CACHE_QUERY {
  const char *reference, *path;
  const char *cacheDevice;
} SSD_CACHE_QUERY;

TEBO_API_BEGIN

/* ---- The spaces that caches are on ---- */

/* Makes the array; all that is on the disks is lost. The buffer gets its path. */
int TEBOSpaceSSDCacheCreate(const SSD_CACHE_CREATE_REQ *request, char *mdPath, int size);
/* Gives each disk a single partition for a cache, and a new list of them, released with TLIBCSzListFree. */
int TEBOSpaceSSDCacheDiskInit(PTLIBSZLIST disks, PTLIBSZLIST *partitions);
/* Refused as long as the SSDs hold blocks that their space lacks: deleting the layer writes those back, and with the space
 * they are nobody's. */
int TEBOSpaceSSDCacheDelete(const char *path);
int TEBOSpaceSSDCacheInfoGet(const SSD_CACHE_QUERY *query, SPACE_INFO **space); /* released with TEBOSpaceInfoFree */

/* ---- What a space knows of its cache. A "back" cache that is lost for good is given up with the second function and a
 *      run of TLIBSpaceSsdCacheConfCheck ---- */

int TLIBSpaceCacheInfoSet(const SPACE_INFO *space, const FLASHCACHE_CONFIG *config); /* its mode and UUID */
int TLIBSpaceCacheInfoDelete(const SPACE_INFO *space);

/* Whether a volume may be mounted, or a LUN served, by the reference of its space. 1; 0 while some of its blocks are on SSDs
 * that are missing or not in use; -1 without a reference. */
int TEBOSpaceCanEnable(const char *reference);

/* Puts the configuration of all caches in order, at boot and before their layers are loaded: after what the disks say. With
 * notify people hear of missing SSDs. 0. */
int TLIBSpaceSsdCacheConfCheck(int notify);

/* ---- How large a new cache may be, for it takes memory. Found is 0 when there is not enough for any ---- */

int TLIBSpaceSsdCacheSizeEvaluate(uint64_t *bytes, int *found);
int TLIBSpaceSsdCacheMaxSizeGet(uint64_t *bytes, int *found); /* with as much memory as the model takes */
int TLIBSpaceSsdCacheSizeEvaluateCommon(uint64_t *bytes, int *found, int isMax);

TEBO_API_END
#endif
