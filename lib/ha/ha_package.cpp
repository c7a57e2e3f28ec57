// The way to the high-availability package and its answers: here, that there is none.
#include "common/common.h"

#include <tebosdk/ha.h>

int TEBOHADlInit() { return -1; }
int TEBOHADlGetFP(const char *, void (**)()) { return -1; }
void TEBOHADlClose() {}
void *TEBOHADlKeepHandle(void *handle) { return handle; }
void TEBOHADlKeepHandleRelease(void *) {}

int TEBOHAIsRunning() { return 0; }
int TEBOHAIsActive() { return 0; }
int TEBOHAIsUpgradingDL() { return 0; }
int TEBOHANodeRoleGetDL(const void *, ...) { return 0; }

int TEBOHAGetHAHostnameDL(const void *, ...) { return -1; }
int TEBOHAGetHANetinfoDL(const void *, ...) { return -1; }
int TEBOHAGetHeartbeatIFDL(const void *, ...) { return -1; }
int TEBOHAGetMacDL(const void *, ...) { return -1; }
int TEBOHAGetOriginalHostnameDL(const void *, ...) { return -1; }
int TEBOHAGetRelatedIFInfoDL(const void *, ...) { return -1; }
int TEBOHAGetRelatedIPDL(const void *, ...) { return -1; }
int TEBOHAGetRelatedNetmaskDL(const void *, ...) { return -1; }
int TEBOHAGetSNDL(const void *, ...) { return -1; }
int TEBOHALogMessageSendDL(const void *, ...) { return -1; }
int TEBOHALogMessageWriteDL(const void *, ...) { return -1; }
