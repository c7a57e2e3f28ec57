#include "common/common.h"

#include "wins/wins_internal.h"

int TEBOWorkgroupGet(char *workgroup, int size) {
  const AsRoot root;
  if (INVALID(!workgroup || size <= 0)) return -1;
  *workgroup = '\0';
  const auto global = ReadSambaGlobal();
  if (!global) return FAILED("Failed to get workgroup information.");
  return CopyText(workgroup, static_cast<size_t>(size), (*global)["workgroup"].value_or("")) ? 0 : RECORD(kErrNoSpace);
}
