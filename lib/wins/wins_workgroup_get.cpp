#include "common/common.h"

#include "wins/wins_internal.h"

int TEBOWorkgroupGet(char *workgroup, int size) {
  const AsRoot root;
  if (INVALID(!workgroup || size <= 0)) return -1;
  *workgroup = '\0';
  StringHash global;
  if (!global) return RECORD(kErrNoMemory);
  if (TLIBCFileGetSection(kSambaConf, "global", &global.get) < 0) return FAILED("Failed to get workgroup information.");
  const char *name = global["workgroup"];
  return !name || CopyText(workgroup, static_cast<size_t>(size), name) ? 0 : RECORD(kErrNoSpace);
}
