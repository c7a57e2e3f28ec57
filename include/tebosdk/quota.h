/* Quotas: how much a user may write on an internal volume.
 *
 * A device is that of a mounted ext volume. Every call answers 0, or -1 with the reason in the error record: kErrQuotaOff when
 * quotas are off there. */
#ifndef TEBOSDK_QUOTA_H
#define TEBOSDK_QUOTA_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* Filled with zeros before a call. */
typedef struct TEBO_QUOTA {
  float quota;   /* the limit in MiB; 0 none */
  uint64_t used; /* in bytes */
} TEBO_QUOTA;

TEBO_API_BEGIN

int TEBOQuotaGet(const char *user, const char *device, TEBO_QUOTA *quota);
int TEBOQuotaGetByUID(uint32_t uid, const char *device, TEBO_QUOTA *quota);

/* Sets the limit in MiB, 0 for none, below 4 TiB. With sync it is on the disk when the call returns. */
int TEBOQuotaSet(const char *user, const char *device, const float *quota, int sync);
int TEBOQuotaSetByUID(uint32_t uid, const char *device, const float *quota, int sync);
int TEBOQuotaSync(int group, const char *device); /* 0 the users' limits, 1 the groups' */
int TEBOQuotaFmtGet(const char *device);          /* the kernel's number of the format */

/* Takes the limits of users off, on one volume or on all internal ones. A user who can't be cleared doesn't keep the
 * others from it, but from the result 0. */
int TEBOQuotaClean(PTLIBSZLIST users, const char *device);
int TEBOQuotaCleanAllVols(PTLIBSZLIST users);

/* Quotas of a mounted volume: counting what everybody uses, switching them on, both, and off. The last also ends the
 * processes that use the volume, unless something else, such as a LUN, keeps it mounted. */
int QuotaCheck(const char *volumePath);
int QuotaOn(const char *volumePath);
int TEBOQuotaInit(const char *volumePath);
int TEBOQuotaOff(const char *volumePath);

int TEBOSupportQUOTA(void); /* 1 when the model has quotas, else 0 */

/* Multiplies: codes 0 and 7 by 2^20, 3 and 4 by 2^10, 2 and 5 by 2^-10, 1 and 6 by 2^-20. 0 for any other. */
float TEBOUnitTrans(unsigned int code, float value);

TEBO_API_END
#endif
