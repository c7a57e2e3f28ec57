/* Plug-in events: other programs hook into the changes that this library makes.
 *
 * A plug-in of an event is an executable in the folder of the event's name below /usr/libexec or /usr/local/libexec.
 * For "--sdk-mod-ver" it prints the interface version it was made for, "1.0", within 10 seconds; it runs with "--pre"
 * before the change and with "--post" after it. Its environment holds PATH and the facts of the change, nothing else.
 *
 * A change opens a run, sets the facts, runs the pre stage, does its work, adds what came of it and runs the post
 * stage. But where noted, the functions leave the error record as it was, so that a plug-in never hides the change's
 * error. */
#ifndef TEBOSDK_PLUGIN_H
#define TEBOSDK_PLUGIN_H

#include <tebocore.h>
#include <tebosdk/api.h>

enum { SDK_PLUGIN_PRE = 4, SDK_PLUGIN_POST = 5 };

/* One run. */
typedef struct TLIBPLUGIN {
  int enabled;  /* 0: its stages run nothing */
  int blocking; /* the post stage, too, waits for its plug-ins */
  PTLIBSZLIST plugins;
  PTLIBSZHASH arguments;
} TLIBPLUGIN, *PTLIBPLUGIN;

/* The modules that raise events and the version of their interface. A plug-in fits when its major number is the same
 * and its minor number is not above. */
typedef struct TLIBPLUGINMODULE {
  const char *name; /* NULL in the last row */
  int major, minor;
} TLIBPLUGINMODULE;

TEBO_API_BEGIN

extern const TLIBPLUGINMODULE moduleMap[];

/* Opens a run of the plug-ins that fit the module. 0; -1 and a NULL run. */
int TLIBPluginSDKInit(const char *module, const char *event, PTLIBPLUGIN *run);
/* The same for any interface version, with the plug-ins below the given folders. */
int TLIBPluginInit(const char *event, PTLIBSZLIST folders, int major, int minor, PTLIBPLUGIN *run);
void TLIBPluginExit(PTLIBPLUGIN run); /* NULL is allowed */

/* Facts of the change. 0 or -1. A list NAME becomes NAME_NUM and NAME_1, NAME_2, ...; its NULL items are left out. */
int TLIBPluginSetArg(PTLIBPLUGIN run, const char *name, const char *value);
int TLIBPluginSetArgByInt(PTLIBPLUGIN run, const char *name, int value);
int TLIBPluginSetArgByArray(PTLIBPLUGIN run, const char *name, const char *const *values, int count);
int TLIBPluginSetArgByTeboErrArray(PTLIBPLUGIN run, const char *name, const int *codes, int count);

/* Starts all plug-ins. The pre stage, and each stage of a blocking run, waits until they have ended: -1 when one of
 * them could not be executed, was killed, ended with another exit status than 0 or hasn't ended after a minute, before an
 * unmount ten. */
int TLIBPluginAction(int stage, PTLIBPLUGIN run);

/* 0; -1 and kErrBadParameter for NULL. */
int TLIBPluginSetBlocking(PTLIBPLUGIN run, int blocking);
int TLIBPluginDisable(PTLIBPLUGIN run);

int TLIBPluginHasInit(PTLIBPLUGIN run); /* whether the run is enabled; 0 for NULL */

TEBO_API_END
#endif
