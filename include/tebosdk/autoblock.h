/* Addresses from which too many logins have failed are shut out for a while. */
#ifndef TEBOSDK_AUTOBLOCK_H
#define TEBOSDK_AUTOBLOCK_H

#include <stdint.h>
#include <tebosdk/api.h>

typedef struct TEBO_AUTOBLOCK_CONF {
  int32_t attempts, minutes; /* so many failures in so many minutes */
  int32_t days;              /* until an address may try again; 0: never */
  int32_t sizeNotified;      /* 1 once somebody was told that the list is long */
  int32_t sizeLimit;         /* of the list, in bytes */
} TEBO_AUTOBLOCK_CONF;

TEBO_API_BEGIN

/* 0 or -1 */
int TEBOAutoBlockConfGet(TEBO_AUTOBLOCK_CONF *conf);
int TEBOAutoBlockConfSet(const TEBO_AUTOBLOCK_CONF *conf);
int TEBOAutoBlockFailLoginSet(const char *address); /* a login from there has failed */
int TEBOAutoBlockResetByIP(const char *address);    /* its failures are forgotten */

/* 1 or 0 */
int TEBOAutoBlockIsDeniedIP(const char *address);
int TLIBAutoBlockInWhiteList(const char *address); /* it is never shut out */

TEBO_API_END
#endif
