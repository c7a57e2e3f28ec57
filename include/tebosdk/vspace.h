/* Layers between a storage space and what lies on it: each is a device over the one below it, and the topmost is the one to
 * use. From the bottom up: an SSD cache, the device that a high-availability pair replicates, and the origin of snapshots.
 *
 * Functions return 0 or -1 unless told otherwise. A buffer gets the device to use now; where it may be NULL, that is said.
 * Callers hold the lock of the storage action (TEBOSpaceLock) around changes. */
#ifndef TEBOSDK_VSPACE_H
#define TEBOSDK_VSPACE_H

#include <stdio.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/space.h>

enum {
  VSPACE_FCACHE = 1, /* "FCACHE", the SSD cache */
  VSPACE_SNAPSHOT_ORG = 2,
  VSPACE_HA = 4,
  VSPACE_ALL = 7 /* a mask */
};

/* ======== The table of layers: what each can do ======== */

/* Results of the functions in the table, besides 0 and -1. */
enum {
  VSPACE_NOT_IMPLEMENTED = -99,
  /* Of load: the layer holds data that the device below it lacks, and can't give it. Nothing may use that device. */
  VSPACE_KEEP_OFF = -2
};

typedef struct VSPACE_LAYER_CTX {
  const char *device; /* the one below */
  SPACE_INFO *space;
  void *config; /* of the layer for this space, or NULL */
} VSPACE_LAYER_CTX;

typedef struct VSPACE_UNLOAD_CTX {
  const char *layer; /* its device */
  SPACE_INFO *space;
} VSPACE_UNLOAD_CTX;

typedef struct VSPACE_DELETE_CTX {
  const char *layer;
  SPACE_INFO *space;
  const char *device; /* the one below */
  int extra;          /* the caller's word to the layer */
} VSPACE_DELETE_CTX;

typedef struct VSPACE_NEED_CTX {
  int referenceType;
  void *config;
  int action; /* VSPACE_ACT_... */
  int force;  /* also without a configuration */
} VSPACE_NEED_CTX;

typedef struct VSPACE_SEARCH_CTX {
  SPACE_INFO *space;
  void *configs;
} VSPACE_SEARCH_CTX;

typedef struct VSPACE_RESIZE_CTX {
  SPACE_INFO *space;
  const char *device; /* the one below, which has grown */
} VSPACE_RESIZE_CTX;

enum { VSPACE_CHANGE_REF_PATH = 1, VSPACE_CHANGE_RAID_UUID = 2 };

typedef struct VSPACE_CHANGE_CTX {
  int what; /* VSPACE_CHANGE_... joined */
  SPACE_INFO *space;
  const char *oldUuid, *newUuid, *reference;
} VSPACE_CHANGE_CTX;

typedef struct VSPACE_CONFDEL_CTX {
  const char *uuid; /* of the space */
  int unused[2];
} VSPACE_CONFDEL_CTX;

typedef struct VSPACE_ALIVE_CTX {
  SPACE_INFO *space;
  const char *layer;
} VSPACE_ALIVE_CTX;

/* Each function may be missing. Negative is a failure; a device that is made goes into a buffer of 128 bytes. Where the
 * layer runs already, because a process was killed before it could report it, create and load give its device. */
typedef struct VSPACE_IMP {
  int type; /* 0 ends the table */
  const char *name;
  int (*create)(VSPACE_LAYER_CTX *context, char *layer);
  int (*remove)(VSPACE_DELETE_CTX *context);
  int (*load)(VSPACE_LAYER_CTX *context, char *layer);
  int (*unload)(VSPACE_UNLOAD_CTX *context);
  int (*change)(VSPACE_CHANGE_CTX *context);
  int (*onlineResize)(VSPACE_RESIZE_CTX *context);
  int (*isAlive)(VSPACE_ALIVE_CTX *context, int *alive);
  int (*init)(int event);
  int (*isNeeded)(VSPACE_NEED_CTX *context); /* 1 or 0 */
  int (*isSupported)(void);                  /* 1 or 0 */
  int (*configSearch)(VSPACE_SEARCH_CTX *context, void **config);
  void *(*configGet)(void); /* a list, or NULL */
  void (*configFree)(void *configs);
  int (*configCheck)(void); /* 1 or 0 */
  int (*configDelete)(VSPACE_CONFDEL_CTX *context);
} VSPACE_IMP;

/* ======== Requests ======== */

/* What is done with layers. */
enum {
  VSPACE_ACT_CREATE = 0,
  VSPACE_ACT_DELETE = 1,
  VSPACE_ACT_LOAD = 2,
  VSPACE_ACT_UNLOAD = 3,
  VSPACE_ACT_RELOAD = 4,
  VSPACE_ACT_CREATE_ALL = 5,
  VSPACE_ACT_LOAD_ALL = 7,
  VSPACE_ACT_LOAD_STAGE = 8,
  VSPACE_ACT_UNLOAD_STAGE = 9,
  VSPACE_ACT_RESIZE_ALL = 11,
  VSPACE_ACT_CHANGE_ALL = 12
};

/* Which layers are meant, in the order of the walk: up when they are loaded, down when they are unloaded. */
enum { VSPACE_STAGE_BEFORE = 1, VSPACE_STAGE_AFTER = 2, VSPACE_STAGE_AT = 3 };

typedef struct VSPACE_RESIZE_REQ {
  SPACE_INFO *space;
  SPACE_PROGRESS_CALLBACK progress; /* or NULL. Steps 8 and 10: the space is about to go off, 11 and 9: it is back */
} VSPACE_RESIZE_REQ;

typedef struct VSPACE_CHANGE_REQ {
  int what; /* VSPACE_CHANGE_... joined */
  SPACE_INFO *space;
  const char *reference, *raidUuid; /* the new ones */
  SPACE_PROGRESS_CALLBACK progress; /* not called */
} VSPACE_CHANGE_REQ;

/* An array of the layers' configurations, in the order of the table; type 0 ends it. */
typedef struct VSPACE_CONF {
  int type;
  void *configs;
} VSPACE_CONF;

enum { VSPACE_CHECK_BY_TYPE = 1, VSPACE_CHECK_BY_STAGE = 2 };

typedef struct VSPACE_CONF_CHECK_REQ {
  int mode;  /* VSPACE_CHECK_..., else all layers */
  int stage; /* VSPACE_STAGE_... */
  int type;  /* a mask, or the layer of the stage */
} VSPACE_CONF_CHECK_REQ;

/* Names a space; what is NULL is not asked. */
typedef struct VSPACE_KEY {
  const char *uuid, *path;
} VSPACE_KEY;
typedef struct VSPACE_PATH_KEY {
  const char *reference, *path;
} VSPACE_PATH_KEY;

/* A pair of an entry, in the order of its text. */
typedef struct VSPACE_PAIR {
  int type; /* of the layer that the name is of, or -1 */
  char *name, *value;
  struct VSPACE_PAIR *next;
} VSPACE_PAIR;

TEBO_API_BEGIN

extern const VSPACE_IMP gVSpaceImp[]; /* from the bottom up */

/* ======== All layers of a space ======== */

/* The buffers of this group may be NULL, but for those of the staged ones. While a snapshot or anything else lies beside the
 * layers, they can be neither deleted nor unloaded together. */
int TEBOVSpaceCreateAll(SPACE_INFO *space, char *path, int size); /* those that the model and the settings ask for */
int TEBOVSpaceDeleteAll(SPACE_INFO *space, char *path, int size); /* the buffer gets the path of the space */
/* The configurations, or NULL. What has died and isn't in use is loaded anew, or left out where nothing is lost with it. */
int TEBOVSpaceLoadAll(SPACE_INFO *space, VSPACE_CONF *configs, char *path, int size);
int TEBOVSpaceUnloadAll(SPACE_INFO *space, char *path, int size); /* as with DeleteAll */
int TEBOVSpaceLoadInStage(SPACE_INFO *space, int stage, int type, VSPACE_CONF *configs, char *path, int size);
int TEBOVSpaceUnLoadInStage(SPACE_INFO *space, int stage, int type, char *path, int size);
int TEBOVSpaceResizeAll(const VSPACE_RESIZE_REQ *request, char *path, int size); /* after the space has grown */
int TEBOVSpaceChangeAll(const VSPACE_CHANGE_REQ *request);                       /* the names of the space change */

/* ======== One layer of a space. Those above it are taken down for the time ======== */

/* These buffers may be NULL, too. Without a configuration the layer's own is looked up. */
int TEBOVSpaceCreate(SPACE_INFO *space, int type, void *config, char *path, int size);
int TEBOVSpaceDelete(SPACE_INFO *space, int type, char *path, int size, int extra);
int TEBOVSpaceLoad(SPACE_INFO *space, int type, void *config, char *path, int size);
int TEBOVSpaceUnload(SPACE_INFO *space, int type, char *path, int size);
int TEBOVSpaceReload(SPACE_INFO *space, int type, char *path, int size);

/* 1 when the action (VSPACE_ACT_...) may go on, 0 when not. The answer, unless NULL, tells whether there is something to do;
 * for VSPACE_ACT_RESIZE_ALL, whether the space must go off for it. */
int TEBOVSpaceCanDo(SPACE_INFO *space, int action, int type, int *answer);

int TEBOVSpaceInfoCheck(SPACE_INFO *space);                                /* fills topPath, originPath, status */
int TEBOVSpaceLayerNumGet(SPACE_INFO *space, int *mask);                   /* the layers that it has */
int TEBOVSpaceLayerSpacePathGet(const char *device, char *path, int size); /* the space below a layer's device */
int TEBOVSpaceLayerPathGet(int type, const VSPACE_PATH_KEY *key, char *path, int size); /* a layer's device */
int TEBOVSpacePathInfoGet(SPACE_INFO *space, int type, char *layer, int layerSize, char *below, int belowSize);
int TLIBVSpaceUnderDevPathGet(SPACE_INFO *space, int type, char *path, int size); /* the device below a layer */

int TEBOVSpaceConfEnum(VSPACE_CONF **configs);
int TEBOVSpaceConfFree(VSPACE_CONF *configs);
int TEBOVSpaceConfCheck(const VSPACE_CONF_CHECK_REQ *request);
int TEBOVSpaceTriggerEvent(int mask, int event); /* 1 or 2: the system starts */

/* ======== Origins of snapshots ======== */

/* A volume that is used through its origin, "/dev/mapper/vol1-origin", keeps the old content for its snapshots. */
int TEBOSnapOriginCreate(SPACE_INFO *space); /* the layer of one volume */
int TEBOSnapOriginRemove(SPACE_INFO *space);
int TEBOSnapOriginCreateAll(void); /* of all, from now on; 0 when at least one has it, or there is no volume */
int TEBOSnapOriginRemoveAll(void);
int TEBOSnapOriginCheck(SPACE_INFO *list); /* fills originPath by what runs */

char *TEBOSnapOriginMapDevPathGet(const char *reference); /* released with the next; NULL: it is no volume */
void TEBOSnapOriginMapDevPathPut(char *path);

/* The device alone, below the layer. */
int TEBOSnapOriginInit(void); /* removes what an earlier run of the system left, once; always 0 */
int TEBOSnapOriginCreateInternal(const char *device, const char *reference, char *path, int size);
int TEBOSnapOriginCreateForVSpace(SPACE_INFO *space, const char *device);
int TEBOSnapOriginRemoveInternal(const char *reference, const char *origin);
int TEBOSnapOriginRemoveForVSpace(SPACE_INFO *space);
int TEBOSnapOriginUpdateSizeForVSpace(SPACE_INFO *space, const char *device);
int TEBOSnapOriginUpdateSize(const void *unused, ...); /* -1 */

TEBO_API_END
#endif
