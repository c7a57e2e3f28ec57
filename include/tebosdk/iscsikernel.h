/* The kernel's iSCSI target: how targets and LUNs get there, who is connected, and the name server that knows of them. */
#ifndef TEBOSDK_ISCSIKERNEL_H
#define TEBOSDK_ISCSIKERNEL_H

#include <tebosdk/iscsi.h>

enum { ISCSI_NONE = 0, ISCSI_IET = 1, ISCSI_LIO = 2 }; /* which target the kernel has */

/* An initiator's session. */
typedef struct ISCSI_SESSION {
  int32_t state; /* 1 */
  char ip[46];
  char sid[128];
  char initiator[256];
  int32_t cid;
  ISCSI_LINK link;
} ISCSI_SESSION;

typedef struct ISCSI_SESSION_LIST {
  int32_t count;
  ISCSI_LINK sessions;
} ISCSI_SESSION_LIST;

/* The iSNS server that learns of the targets. */
typedef struct ISCSI_ISNS_CONF {
  int32_t enabled;
  char address[512];
} ISCSI_ISNS_CONF;

typedef struct ISCSI_UUID { /* numbers as the machine has them */
  uint32_t time_low;
  uint16_t time_mid, time_hi_and_version;
  uint8_t clock_seq_hi_and_reserved, clock_seq_low;
  uint8_t node[6];
} ISCSI_UUID;

typedef struct ISCSI_MD5_CTX {
  uint32_t state[4];
  uint32_t count[2]; /* of bytes, the low word first */
  uint8_t buffer[64];
} ISCSI_MD5_CTX;

TEBO_API_BEGIN

int TEBOiSCSIIETLIOSupport(void); /* which target this model has */

TEBO_API_END
#endif
