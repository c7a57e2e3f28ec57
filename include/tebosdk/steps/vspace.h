/* Steps of the functions of tebosdk/vspace.h, for whoever must take one alone. */
#ifndef TEBOSDK_STEPS_VSPACE_H
#define TEBOSDK_STEPS_VSPACE_H

#include <tebosdk/vspace.h>

TEBO_API_BEGIN

/* An entry tells the layers of a space: names and devices, from "SPACE" over "FCACHE" to "REFERENCE". "UUID" is where it was
 * read. It is a hash of the caller's. */

/* ---- Entries ---- */

int LayerConfInit(const SPACE_INFO *space, PTLIBSZHASH *entry);                     /* of a space without layers */
int LayerConfEntryParse(const char *text, PTLIBSZHASH *entry, VSPACE_PAIR **pairs); /* either may be NULL */
void LayerConfFree(VSPACE_PAIR **pairs);
char *LayerConfEntryToStr(PTLIBSZHASH entry);                                     /* released with free() */
int TEBOVSpaceCommonInputGet(SPACE_INFO *space, char **uuid, PTLIBSZHASH *entry); /* either may be NULL */
void TEBOVSpaceCommonInputFree(char *uuid, PTLIBSZHASH entry);

/* ---- "/tmp/vspace_layer.status", a line for each space that has layers ---- */

int LayerConfLock(int mode, FILE **lock); /* 1 to read, 2 to write */
void LayerConfUnLock(FILE **lock);
FILE *LayerConfOpen(FILE **lock, const char *mode); /* locked, with the mode of fopen() */
int LayerConfClose(FILE *file, FILE **lock);
int LayerConfArchive(void); /* copies it to /etc/space */
int LayerConfGet(const char *file, const VSPACE_KEY *key, PTLIBSZHASH *entry,
                 VSPACE_PAIR **pairs);                 /* kErrKeyAbsent: absent */
int LayerConfSet(const char *uuid, PTLIBSZHASH entry); /* without layers the line goes */
int LayerConfDelete(const char *uuid, int archive);    /* NULL: all */
int LayerConfWrite(FILE *file, const char *key, PTLIBSZHASH entry);

/* ---- The table ---- */

const VSPACE_IMP *FindImp(int type); /* NULL: there is none */
const char *GetStrSpaceType(int type);
void *GetConfig(int type);
void *FindConfig(int type, VSPACE_SEARCH_CTX *context);
void FreeConfig(int type, void *configs);

/* ---- One layer over a device; the entry follows ---- */

int CreateLayer(int type, const char *device, SPACE_INFO *space, void *config, PTLIBSZHASH *entry, char *path,
                int size);
int LoadLayer(int type, SPACE_INFO *space, const char *device, void *config, PTLIBSZHASH *entry, char *path, int size);
int LoadOrCreateLayer(const VSPACE_IMP *layer, const char *device, SPACE_INFO *space, void *configs, PTLIBSZHASH *entry,
                      char *path, int size); /* -1 also when the layer isn't wanted; VSPACE_KEEP_OFF */
int UnLoadLayer(int type, const char *layer, SPACE_INFO *space, PTLIBSZHASH *entry, char *path, int size);
int UnLoadLayerByImp(const VSPACE_IMP *layer, const char *path, SPACE_INFO *space, PTLIBSZHASH entry);
int DeleteLayer(int type, const char *layer, SPACE_INFO *space, PTLIBSZHASH *entry, char *path, int size, int extra);

/* ---- The stack ---- */

int GetUnderDevPath(int type, PTLIBSZHASH entry, char *path, int size);
/* Unloads what is above a layer. The buffer gets the device below the layer (mode 1) or its own (mode 2). */
int UnloadTopLayer(const char *uuid, SPACE_INFO *space, int type, PTLIBSZHASH entry, int mode, char *path, int size);
int ReloadTopLayer(int type, const char *device, const char *uuid, SPACE_INFO *space, PTLIBSZHASH entry, char *path,
                   int size); /* the same layers again, over the device */
int DoUnloadLayerAll(SPACE_INFO *space, PTLIBSZHASH *entry, char *path, int size, int *mask);
int CanOnlineResizeAll(int mask); /* 1 or 0 */
int DoOnlineResizeAll(SPACE_INFO *space, int mask, PTLIBSZHASH entry, char *path, int size);
int DoChangeAll(SPACE_INFO *space, int what, const char *reference, const char *oldUuid, const char *newUuid);
/* Whether a layer belongs to a stage. Two flags that start at 0 live as long as the walk; it ends with 0 and stop. */
int IsMatchStage(int stage, int type, int stageType, int *started, int *stop);

int GetLayerTopPath(PTLIBSZHASH entry, char *path, int size); /* empty without layers */
int GetLayerPath(PTLIBSZHASH entry, int type, char *path, int size);
int FillVSpace(PTLIBSZHASH entry, SPACE_INFO *space);
int CommonOutput(const char *key, PTLIBSZHASH entry, SPACE_INFO *space, char *path, int size); /* saves the entry */

/* ---- Libraries that may be missing. The handle starts as NULL; with one the library's name isn't needed ---- */

void *MyDlOpen(void **handle, const char *library, const char *symbol); /* the symbol, or NULL */
void MyDlClose(void *handle);

TEBO_API_END
#endif
