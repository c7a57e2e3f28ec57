/*
 * Makes, fills and frees the table of functions by which a caller replaces single steps of a copy.
 * calloc leaves every step null, and the folder copy does a step itself where CopyFile or
 * GetDirSize is null, so a caller sets just those it wants to change.
 */
#include "common/common.h"

#include <tebosdk/copy.h>

TEBOCopyArgsEx *TEBOCopyArgsExAlloc() {
  auto *steps = static_cast<TEBOCopyArgsEx *>(calloc(1, sizeof(TEBOCopyArgsEx)));
  if (!steps) FAIL(kErrNoMemory, "Failed to alloc node name, errno=%m");
  return steps;
}

void TEBOCopyArgsExFree(TEBOCopyArgsEx *steps) { free(steps); }

// The pointer to member chooses the field and ties the function's type to it. A null function is
// refused, so a step that is set can be replaced here but not cleared.
template <class Function>
static int Set(TEBOCopyArgsEx *steps, Function TEBOCopyArgsEx::*step, Function function) {
  if (!steps || !function) return RECORD(kErrBadParameter);
  steps->*step = function;
  return 0;
}

int TEBOCopyArgsExSetGetReadSize(TEBOCopyArgsEx *steps, TEBO_COPY_READ_SIZE function) {
  return Set(steps, &TEBOCopyArgsEx::GetReadSize, function);
}
int TEBOCopyArgsExSetReadWriteData(TEBOCopyArgsEx *steps, TEBO_COPY_DATA function) {
  return Set(steps, &TEBOCopyArgsEx::ReadWriteData, function);
}
int TEBOCopyArgsExSetCopyFile(TEBOCopyArgsEx *steps, TEBO_COPY_FILE function) {
  return Set(steps, &TEBOCopyArgsEx::CopyFile, function);
}
int TEBOCopyArgsExSetCopyEA(TEBOCopyArgsEx *steps, TEBO_COPY_EA function) {
  return Set(steps, &TEBOCopyArgsEx::CopyEA, function);
}
int TEBOCopyArgsExSetGetDirSize(TEBOCopyArgsEx *steps, TEBO_COPY_DIR_SIZE function) {
  return Set(steps, &TEBOCopyArgsEx::GetDirSize, function);
}
