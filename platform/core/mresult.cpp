#include "core_internal.h"

struct TLIBCMRESULT {
  int count = 0;
  std::unique_ptr<int[]> codes{new int[0]};  // an array even for no items
  bool pluginFailed = false;
};

PTLIBCMRESULT TLIBCMResultAlloc() {
  auto *result = new (std::nothrow) TLIBCMRESULT;
  if (!result) RECORD(TLIBC_ERR_NO_MEMORY);
  return result;
}

void TLIBCMResultFree(PTLIBCMRESULT result) { delete result; }

PTLIBCMRESULT TLIBCMResultInit(PTLIBCMRESULT result, int count, int code) {
  if (!result || count < 0) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  auto *codes = new (std::nothrow) int[static_cast<size_t>(count)];
  if (!codes) return RECORD(TLIBC_ERR_NO_MEMORY);
  std::fill_n(codes, count, code);
  result->codes.reset(codes);
  result->count = count;
  result->pluginFailed = false;
  return result;
}

int TLIBCMResultSetCoreError(PTLIBCMRESULT result, int index, int code) {
  if (!result || index < 0 || index >= result->count) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  result->codes[static_cast<size_t>(index)] = code;
  return 0;
}

int *TLIBCMResultCoreErrorsGet(PTLIBCMRESULT result) {
  return result ? result->codes.get() : RECORD(TLIBC_ERR_BAD_PARAMETER);
}

int TLIBCMResultSetPluginError(PTLIBCMRESULT result) {
  if (!result) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  result->pluginFailed = true;
  return 0;
}

int TLIBCMResultCoreSuccess(PTLIBCMRESULT result) {
  if (!result) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  const int *codes = result->codes.get();
  return std::count(codes, codes + result->count, 0) == result->count;
}

int TLIBCMResultPluginSuccess(PTLIBCMRESULT result) {
  return result ? !result->pluginFailed : (RECORD(TLIBC_ERR_BAD_PARAMETER), 0);
}
