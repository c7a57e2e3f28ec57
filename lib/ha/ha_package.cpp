// The way to the high-availability package. Where it isn't installed, the answers are those of a machine that stands alone.
#include "common/common.h"

#include <dlfcn.h>
#include <tebosdk/ha.h>

namespace {

void *package;
int users;  // an entry may call the library, which looks for the next one

// The package's entries for these bear other names than ours: one that it lacks would be found in this library.
int Answer(const char *entry) {
  void (*function)() = nullptr;
  if (TEBOHADlGetFP(entry, &function) < 0) return 0;
  const int answer = reinterpret_cast<int (*)()>(function)();
  TEBOHADlClose();
  return answer > 0;
}

}  // namespace

int TEBOHADlInit() {
  if (users == 0) package = dlopen("/usr/tebo/teboha/lib/libteboha.so", RTLD_NOW);
  if (!package) return -1;
  users++;
  return 0;
}

int TEBOHADlGetFP(const char *entry, void (**function)()) {
  if (TEBOHADlInit() < 0) return -1;
  *function = reinterpret_cast<void (*)()>(dlsym(package, entry));
  if (*function) return 0;
  TEBOHADlClose();
  return -1;
}

void TEBOHADlClose() {
  if (users == 0 || --users > 0) return;
  dlclose(std::exchange(package, nullptr));
}

void *TEBOHADlKeepHandle(void *handle) { return handle; }
void TEBOHADlKeepHandleRelease(void *) {}

int TEBOHAIsRunning() { return Answer("HAIsRunning"); }
int TEBOHAIsActive() { return Answer("HAIsActive"); }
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
