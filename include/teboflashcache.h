/* SSD caches in the kernel and their configuration. A cache lies on an array of SSDs, "/dev/md3", and over the device of
 * the cached space; the device to use in its place is the cache's own, "/dev/mapper/cachedev_md3".
 *
 * Functions return 0, or what their comment says, and a negative value on failure. This library is loaded at run time. */
#ifndef TEBOFLASHCACHE_H
#define TEBOFLASHCACHE_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* What a cache does with written blocks. As long as it has one of the "back" modes, they may be on the SSDs alone. */
enum {
  SSD_CACHE_MODE_BACK = 1,   /* keeps them and writes them back later */
  SSD_CACHE_MODE_AROUND = 2, /* passes them on at once */
  SSD_CACHE_MODE_NONE = 3,
  SSD_CACHE_MODE_BACK_BYPASS = 4, /* the space is used without its cache */
  SSD_CACHE_MODE_BACK_CRASH = 5   /* the array of the SSDs has crashed */
};

/* Which caches are meant; other fields than the kind's own are NULL. */
enum {
  FLASHCACHE_QUERY_SPACE_UUID = 2,
  FLASHCACHE_QUERY_CACHE_DEV = 3,
  FLASHCACHE_QUERY_REFERENCE = 5,
  FLASHCACHE_QUERY_LAYER_DEV = 6
};
typedef struct FLASHCACHE_QUERY {
  int kind; /* FLASHCACHE_QUERY_... */
  const char *cacheDevice;
  const char *unused;
  const char *spaceOrLayer; /* the UUID of the cached space, or the device of the cache */
  const char *reference;
} FLASHCACHE_QUERY;

/* All that is known of a cache. Records and texts come from malloc(). */
typedef struct FLASHCACHE_CONFIG {
  char *cacheUuid, *cacheDevice;             /* of the SSDs' array */
  char *spaceUuid, *spaceDevice, *reference; /* of the cached space */
  int mode;                                  /* SSD_CACHE_MODE_... */
  int parameters[4];                         /* kept for callers */
  struct FLASHCACHE_CONFIG *next;
  char *id;    /* "ssd_1" */
  char *disks; /* where the SSDs are: "0-5,0-6" */
  int isCacheMissing, isSpaceMissing;
  int isLoadable;
  uint64_t size; /* in bytes; 0: not known yet */
  int parameter; /* kept for callers */
  int unused;
} FLASHCACHE_CONFIG;

/* A cache that runs. */
typedef struct FLASHCACHE_STAT {
  char *cacheDevice, *layerDevice;
  int mode; /* SSD_CACHE_MODE_BACK or SSD_CACHE_MODE_AROUND */
  int hasFailed;
  uint64_t size, dirty; /* in bytes; the dirty ones are on the SSDs alone */
  struct FLASHCACHE_STAT *next;
} FLASHCACHE_STAT;

typedef struct FLASHCACHE_CREATE_REQ {
  const char *cacheDevice, *spaceDevice;
  int unused[2];
  uint64_t kibibytes; /* 0: as large as the SSDs */
  int mode, parameters[4], parameter;
} FLASHCACHE_CREATE_REQ;

enum { FLASHCACHE_SYSCTL_FAST_REMOVE = 4 };

/* ---- Configuration: one record for each cached space, by its UUID. A NULL query means all ---- */

int TEBOFlashCacheConfigGet(const FLASHCACHE_QUERY *query, FLASHCACHE_CONFIG **list); /* their number */
int TEBOFlashCacheConfigSet(const FLASHCACHE_CONFIG *config);                         /* adds or replaces one */
int TEBOFlashCacheConfigDelete(const FLASHCACHE_QUERY *query);
void TEBOFlashCacheConfigFree(FLASHCACHE_CONFIG *list);
/* 1 with the first record of a list that matches, or 0. */
int TEBOFlashCacheConfSearch(const FLASHCACHE_QUERY *query, FLASHCACHE_CONFIG *list, FLASHCACHE_CONFIG **found,
                             int unused);

/* ---- Caches. The buffer gets the device of the cache ---- */

/* Makes an empty cache, of mode "back" or "around". SSDs that hold blocks of their own are refused. */
int TEBOFlashCacheCreate(const FLASHCACHE_CREATE_REQ *request, char *layerDevice, int size);
/* Goes on with a "back" cache as the SSDs have it. A volume may get its larger sectors, a LUN keeps those of the space. */
int TEBOFlashCacheLoad(const char *cacheDevice, const char *spaceDevice, char *layerDevice, int size);
int TEBOFlashCacheUnload(const char *layerDevice);
int TEBOFlashCacheDestroy(const char *cacheDevice); /* refused as long as the SSDs hold blocks of their own */

int TEBOFlashCacheStatGet(const FLASHCACHE_QUERY *query, FLASHCACHE_STAT **list); /* their number */
void TEBOFlashCacheStatFree(FLASHCACHE_STAT **list);

/* Fast remove, value 0: all blocks are written back now, so that the cache can go; refused while anything uses it. 1: it stays,
 * and takes new ones again. */
int TEBOFlashCacheDoSysctlSet(int setting, int value, const char *cacheDevice, const char *spaceDevice);

int TEBOFlashCacheCacheSizeGet(const FLASHCACHE_QUERY *query, uint64_t *bytes); /* of the running caches together */
/* How large a cache so much memory can serve. */
int TEBOFlashCacheCountByMemSize(uint64_t memory, uint64_t blockSize, int unused, uint64_t *bytes);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
