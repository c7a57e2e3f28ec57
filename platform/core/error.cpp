#include "core_internal.h"

namespace {
// The file's name is a copy: its owner may be unloaded before somebody asks.
struct {
  int code = 0, line = 0;
  char file[64] = "";
} record;
}  // namespace

void TLIBCErrSetEx(int code, const char *file, int line) {
  record.code = code;
  record.line = code ? line : 0;
  const std::string_view name = code && file ? file : "";
  const size_t length = std::min(name.size(), sizeof record.file - 1);
  memmove(record.file, name.data(), length);  // callers put back what the record held
  record.file[length] = '\0';
}

int TLIBCErrGet() { return record.code; }
const char *TLIBCErrorGetFile() { return record.file; }
int TLIBCErrorGetLine() { return record.line; }
