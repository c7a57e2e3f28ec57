/* iSCSI LUNs: what storage operations must know of them. */
#ifndef TEBOSDK_ISCSI_H
#define TEBOSDK_ISCSI_H

#include <stdint.h>
#include <tebosdk/api.h>
#include <tebosdk/space.h>

/* A running operation on a LUN. */
typedef struct ISCSI_PROGRESS {
  int32_t lid;
  int32_t pid;
  int32_t step;
  uint64_t done, total; /* in bytes */
  char org_path[128];   /* where the LUN is */
  char new_path[128];   /* where it will be */
  char name[256];
  int32_t unused;
} ISCSI_PROGRESS;

TEBO_API_BEGIN

/* The operation on a LUN; on any one for -1. 1 with the record, 0 when none runs, -1. */
int TEBOiSCSIProgressRead(int lid, ISCSI_PROGRESS *progress);

/* Takes the LUNs of a crashed space off the network. They stay configured, without a target. 0; -1 when one of them stays. */
int TEBOiSCSICrashHandler(SPACE_INFO *space);

TEBO_API_END
#endif
