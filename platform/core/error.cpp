#include "core_internal.h"

namespace {
struct {
  int code = 0;
  const char *file = "";
  int line = 0;
} record;
}  // namespace

void TLIBCErrSetEx(int code, const char *file, int line) { record = {code, code && file ? file : "", code ? line : 0}; }

int TLIBCErrGet() { return record.code; }
const char *TLIBCErrorGetFile() { return record.file; }
int TLIBCErrorGetLine() { return record.line; }
