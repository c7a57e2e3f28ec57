/* The configurations of system services: what runs each, what it needs, and whether it is to run.
 *
 * A configuration has three layers, JSON objects in a file each: 0 what a package ships, 1 what users decided, 2 what holds
 * until the next start of the system. The keys of each replace those of the one before. */
#ifndef TEBOSDK_SERVICECFG_H
#define TEBOSDK_SERVICECFG_H

#include <tebocore.h>
#include <tebosdk/api.h>

/* Lists of names. */
enum {
  TLIB_SERVICECFG_VOLUME = 0x1,
  TLIB_SERVICECFG_SHARE = 0x2,
  TLIB_SERVICECFG_UPSTART = 0x4, /* the jobs that run it */
  TLIB_SERVICECFG_SYSV = 0x8,
  TLIB_SERVICECFG_REQUIRED_SERVICE = 0x10, /* run first */
  TLIB_SERVICECFG_CONFLICT_SERVICE = 0x20, /* may not run beside it */
  TLIB_SERVICECFG_FIREWALL_SECTION = 0x40,
  TLIB_SERVICECFG_CUSTOM = 0x80,          /* why it is paused */
  TLIB_SERVICECFG_REQUEST_SERVICE = 0x100 /* started before it, where they are started together */
};

/* Whether a service is to run. One that is paused starts again when the reasons for that are gone. */
enum { TLIB_SERVICE_RUNKEY_ENABLE = 1, TLIB_SERVICE_RUNKEY_DISABLE = 2, TLIB_SERVICE_RUNKEY_PAUSE = 3 };

/* One of these lists: its key, that of the object it lies in or NULL, and the layer that changes are written to. */
typedef struct TLIB_SERVICECFG_ROW {
  int bit;
  const char *key, *parent;
  int layer;
} TLIB_SERVICECFG_ROW;

struct json_object; /* of json-c */
struct printbuf;

TEBO_API_BEGIN

/* Unless a comment says otherwise a function returns 0 or -1. Those with a list add names to it. */

int TLIBServiceEnum(PTLIBSZLIST *services);
int TLIBServciecfgEnum(PTLIBSZLIST *paths); /* of the shipped files */

/* ---- Single values. 1 when there is one, 0 when not, -1 ---- */

int TLIBServicecfgStrGet(const char *service, const char *key, char *value, int size);
int TLIBServicecfgServiceNameGet(const char *service, char *name, int size); /* for the system log */
int TLIBServicecfgStatusHookGet(const char *service, char *path, int size);
int TLIBServicecfgActionHookGet(const char *service, int action, char *path, int size);
int TLIBServicecfgDisplayNameGet(const char *service, char *name,
                                 int size); /* 0, also with the service's own name; -1 */
int TLIBServicecfgStrSet(const char *service, const char *key, const char *value,
                         int layer); /* 0 or -1; NULL: it goes */

int TLIBServicecfgRunKeyGet(const char *service, int *runKey);
int TLIBServicecfgRunKeySet(const char *service, int runKey);

/* ---- Lists ---- */

int TLIBServicecfgInfoGet(const char *service, int category, PTLIBSZLIST *names);
/* An empty list of volumes, shares or jobs means none; another empty one that of the layer below. */
int TLIBServicecfgInfoSet(const char *service, int category, PTLIBSZLIST names);
int TLIBServicecfgInfoFind(const char *service, const char *name, int category); /* 1, 0 or -1 */
int ServiceIsContainPauseReason(const char *service);                            /* 1, 0 or -1 */
/* A list of the framework's own settings; section may be NULL. */
int TLIBServiceGlobalSettingGet(const char *key, const char *section, PTLIBSZLIST *values);

/* ---- Whole layers. Objects are the caller's ---- */

struct json_object *TLIBServicecfgRootObjGet(const char *service); /* all merged; NULL on failure */
struct json_object *TLIBServicecfgRootObjGetByType(const char *service, int layer);
int TLIBServicecfgRootObjSetByType(const char *service, struct json_object *object, int layer);
int ServiceGetConfigPathByType(int layer, const char *service, char *path, int size);
int ServiceDumpObjToPath(const char *path, struct json_object *object); /* as a whole; its folder is made */
void ServicecfgObjMerge(struct json_object *from, struct json_object *into);
int ServicecfgListGetFromJArray(struct json_object *object, const char *key,
                                PTLIBSZLIST *texts);                   /* their number or -1 */
const TLIB_SERVICECFG_ROW *ServicecfgInfoGet(void);                    /* all lists, up to a row of zeroes */
int TLIBServicecfgValidate(const char *path, struct printbuf *reason); /* the reason may be NULL */

TEBO_API_END
#endif
