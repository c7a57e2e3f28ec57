#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/space.h>
#include <tebosdk/system.h>

#include "common/tmp_files.h"

static bool IsBuilding() {
  constexpr int kHarmlessTask = 4;
  SPACE_BUILD_FILE_OBJ *tasks = nullptr;
  TEBOSpaceBuildFileGet(&tasks);
  bool isBuilding = false;
  for (const auto *task = tasks; task; task = task->next) isBuilding = isBuilding || task->task != kHarmlessTask;
  TEBOSpaceBuildFileObjFree(tasks);
  return isBuilding;
}

int TLIBSysCheckSpaceBusy() {
  const AsRoot root;
  if (IsBuilding()) return RECORD(kErrSpaceBuilding), 1;
  if (IsOwnFile("/tmp/enc.share.lock")) return RECORD(kErrEncryptedShare), 1;
  if (TLIBDiskSecureEraseNumGet() >= 1) return RECORD(kErrSecureErase), 1;
  return 0;
}
