/* The settings of the file service for Macs: its networks, its zone, the share for their backups, and its announcement. */
#ifndef TEBOSDK_AFPUTIL_H
#define TEBOSDK_AFPUTIL_H

#include <stdint.h>
#include <tebosdk/api.h>

enum { APPLE_NETWORK_TCP = 1, APPLE_NETWORK_DDP = 2 };

/* A zone of AppleTalk. */
typedef struct TEBO_APPLE_ZONE {
  uint32_t flags; /* APPLE_ZONE_ bits */
  char name[36];
  struct TEBO_APPLE_ZONE *next;
} TEBO_APPLE_ZONE;
enum { APPLE_ZONE_USED = 1, APPLE_ZONE_DEFAULT = 4 };

TEBO_API_BEGIN

/* Unless a comment says otherwise a function returns 0 or -1. */

int TEBOAppleQueryNetwork(void);             /* APPLE_NETWORK_ bits, or -1 */
int TEBOAppleNetwork(unsigned int networks); /* those that are to be served */
int ErrTEBOAppleISetProtocol(unsigned int values, unsigned int mask, int apply);
int TEBOAppleTestAppleRunning(void); /* whether AppleTalk runs: 1 or 0 */

/* The zone that the server is in, or an empty text. */
int TEBOAppleGetZoneValue(char *zone, unsigned int size);
int TEBOAppleSetZoneValue(const char *zone);
int TEBOAppleClearZoneValue(void);
/* The zones that are configured for an interface, or for all when it is NULL. */
int TEBOAppleZoneGet(const char *interface, TEBO_APPLE_ZONE **zones);
void TEBOAppleZoneFree(TEBO_APPLE_ZONE *zones);
/* Compares them with those that the network has: 1 when they are alike, 0 after AppleTalk was set up anew, -1. */
int TLIBAppleICheck(void);
int TLIBAppleSetZone(const char *appletalk, const char *zone);

/* The share that Macs are offered for their backups. */
int TEBOAFPTimeMachineGet(char *share, int size); /* 1, 0 when there is none, or -1 */
int TEBOAFPTimeMachineSet(const char *oldShare,
                          const char *newShare); /* nothing where another than the old one is set */
int TEBOAFPTimeMachineDel(const char *share);
int TEBOUISetAFP(int enable, const char *share);

int TEBOUISetBonjourSupport(int enable, int *changed); /* *changed, unless it is NULL, becomes 1 after a change */

TEBO_API_END
#endif
