#include "common/common.h"

#include <limits.h>
#include <tebosdk/ha.h>

namespace {

// The other machine waits for a hook, so that a storage web program must not be held up or killed in one.
class RaisedPriority {
 public:
  RaisedPriority()
      : raised_(TEBOHAChkIfChangePriority() == 1 && TEBOHAGetPriority(&nice_, &io_, &oomScore_, &oom_) == 1) {
    Set(-15, 8192, -900, -13);
  }
  ~RaisedPriority() { Set(nice_, io_, oomScore_, oom_); }
  RaisedPriority(const RaisedPriority &) = delete;
  RaisedPriority &operator=(const RaisedPriority &) = delete;

 private:
  void Set(int nice, int io, int oomScore, int oom) const {
    const KeepRecord keep;  // a refusal is no failure of the hook
    if (raised_) TEBOHASetPriority(nice, io, oomScore, oom);
  }

  int nice_ = 0, io_ = 0, oomScore_ = INT_MIN, oom_ = INT_MIN;
  bool raised_;
};

// Calls an entry of the package; its type follows from the result for an absent one and from the arguments.
template <class Result, class... Arguments>
Result Call(const char *entry, Result absent, Arguments... arguments) {
  const RaisedPriority raised;
  void (*function)() = nullptr;
  if (TEBOHADlGetFP(entry, &function) < 0 || !function) return absent;
  const Result result = reinterpret_cast<Result (*)(Arguments...)>(function)(arguments...);
  TEBOHADlClose();
  return result;
}

constexpr uint64_t kNoSize = 0;

}  // namespace

int TEBOHASpaceCreateDL(const void *space, const char *device) { return Call("TEBOHASpaceCreate", -1, space, device); }
int TEBOHASpaceDeleteDL(const void *space) { return Call("TEBOHASpaceDelete", -1, space); }
int TEBOHASpaceExpandAdddiskDL(const void *request) { return Call("TEBOHASpaceExpandAdddisk", -1, request); }
int TEBOHASpaceExpandResizeDL(const void *space, const char *device) {
  return Call("TEBOHASpaceExpandResize", -1, space, device);
}
int TEBOHASpaceExpandUnallocDL(const void *request) { return Call("TEBOHASpaceExpandUnalloc", -1, request); }
int TEBOHASpaceMetaSetDL(intptr_t space) { return Call("TEBOHASpaceMetaSet", -1, space); }
int TEBOHASpaceRepairDL(const void *space) { return Call("TEBOHASpaceRepair", -1, space); }
int TEBOHASpaceRepairResDL(int result) { return Call("TEBOHASpaceRepairRes", -1, result); }
int TEBOHASpaceUnusedUndeployDL(const void *unused) { return Call("TEBOHASpaceUnusedUndeploy", -1, unused); }
int TEBOHADataScrubbingReqDL(intptr_t space, const char *text, int flag) {
  if (INVALID(!text || flag < 0 || flag > 1)) return -1;
  return Call("HADataScrubbingReq", -1, space, text, flag);
}

int TEBODrbdNameGetDL(const void *space, char *name, size_t size) {
  return Call("TEBODrbdNameGet", -1, space, name, size);
}
int TEBOHADrbdLoadDL(const void *space, const char *device, char *name, size_t size) {
  return Call("TEBOHADrbdLoad", -1, space, device, name, size);
}
int TEBOHADrbdUnloadDL(const void *space) { return Call("TEBOHADrbdUnload", -1, space); }

int TEBOHADumpDiskConfExDL(const void *space, const void *disks) {
  return Call("TEBOHADumpDiskConf", -1, space, disks);
}
int TEBOHADumpDiskConfDL(const void *space) { return TEBOHADumpDiskConfExDL(space, nullptr); }
uint64_t TEBOHAGetPartitionSizeDL(const char *disk, int partition) {
  return Call("TEBOHAGetPartitionSize", kNoSize, disk, partition);
}
uint64_t TEBOHAGetRemoteSSDCachePartOffsetDL(const char *disk) {
  return Call("TEBOHAGetRemoteSSDCachePartOffset", kNoSize, disk);
}

int TEBOHAFlashcacheCreateDL(intptr_t a, intptr_t b) { return Call("TEBOHAFlashcacheCreate", -1, a, b); }
int TEBOHAFlashcacheRemoveDL(intptr_t a) { return Call("TEBOHAFlashcacheRemove", -1, a, intptr_t{0}); }
int TEBOHAFlashcacheRepairDL(intptr_t a) { return Call("TEBOHAFlashcacheRepair", -1, a); }
int TEBOHAFlashcacheDoSysctlSetDL(intptr_t a, intptr_t b, intptr_t c, intptr_t d) {
  return Call("TEBOHAFlashcacheDoSysctlSet", -1, a, b, c, d);
}
int TEBOHAChkPassiveSSDCacheDL(intptr_t a, intptr_t b, intptr_t c) {
  return Call("TEBOHAChkPassiveSSDCache", -1, a, b, c);
}

int TEBOHACheckRemoteHddDL(intptr_t a, intptr_t b, intptr_t c) { return Call("HACheckRemoteHdd", -1, a, b, c); }
int TEBOHACheckRemoteMemorySizeDL(intptr_t a) { return Call("HACheckRemoteMemorySize", -1, a); }
int TEBOHACheckRemoteSpaceDL(intptr_t a, intptr_t b) { return Call("HACheckRemoteSpace", -1, a, b); }
int TEBOHAIsHybridDL(intptr_t a, intptr_t b) { return Call("TEBOHAIsHybrid", -1, a, b); }
void TEBOHAGetOverviewStatusDL(intptr_t a, intptr_t b) { Call("HAGetOverviewStatus", 0, a, b); }
int TEBOHAUpgradeHandleDL(intptr_t a) { return Call("TEBOHAUpgradeHandle", -1, a); }
