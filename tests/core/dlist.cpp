/*
 * Checks a list that copies what it is given and a record of error codes for the items of a batch.
 * The callbacks above the cases count releases, refuse one record and stop a walk, so the list's
 * use of them shows in plain numbers. The counter is read after the list is freed, because the
 * copies live until then.
 */
#include "tests/test.h"

namespace {
int released = 0;
void *Copy(const void *record) {
  // Null stands for a failed copy, which the append has to report as -1 without counting an
  // element.
  return strcmp(static_cast<const char *>(record), "bad") ? strdup(static_cast<const char *>(record)) : nullptr;
}
void Release(void *record) {
  released++;
  free(record);
}
int Gather(void *record, void *argument) {
  const auto text = static_cast<const char *>(record);
  static_cast<std::string *>(argument)->append(text);
  // The text is appended before the result is chosen, so c is still seen and d is not.
  return strcmp(text, "c") == 0 ? -5 : 1;
}
}  // namespace

TEST("a linked list owns copies and is walked in order up to the first failure") {
  PTLIBCDLIST list = TLIBCDListAlloc(Copy, Release);
  char record[] = "a";
  // One buffer changes between the appends, so a list that kept the pointer would hold the same
  // letter four times.
  for (; record[0] <= 'd'; record[0]++) EQUAL(TLIBCDListAppend(list, record), 0);
  EQUAL(TLIBCDListAppend(list, "bad"), -1);
  EQUAL(TLIBCDListCount(list), 4);
  std::string seen;
  EQUAL(TLIBCDListForEach(list, Gather, &seen), -5);
  EQUAL(seen, "abc");
  TLIBCDListFree(list);
  EQUAL(released, 4);
}

TEST("a batch succeeds when each item and its plug-ins do") {
  PTLIBCMRESULT result = TLIBCMResultInit(TLIBCMResultAlloc(), 2, kErrCommand);
  int *codes = TLIBCMResultCoreErrorsGet(result);
  EQUAL(codes[1], kErrCommand);
  EQUAL(TLIBCMResultSetCoreError(result, 0, 0), 0);
  EQUAL(TLIBCMResultCoreSuccess(result), 0);
  EQUAL(TLIBCMResultSetCoreError(result, 1, 0), 0);
  EQUAL(codes[1], 0);  // plug-ins keep the array
  EQUAL(TLIBCMResultCoreSuccess(result), 1);
  CHECK(TLIBCMResultSetCoreError(result, 2, 0) < 0);

  EQUAL(TLIBCMResultPluginSuccess(result), 1);
  TLIBCMResultSetPluginError(result);
  EQUAL(TLIBCMResultPluginSuccess(result), 0);

  // The result is not assigned, since a refused size gives null and the old record is still
  // needed.
  EQUAL(TLIBCMResultInit(result, -1, 0), nullptr);
  EQUAL(TLIBCMResultPluginSuccess(result), 0);  // the record stays as it was
  // With no items there is no place for kErrCommand, so the batch succeeds at once, and the
  // plug-in flag is set back.
  result = TLIBCMResultInit(result, 0, kErrCommand);
  CHECK(TLIBCMResultCoreErrorsGet(result) != nullptr);
  EQUAL(TLIBCMResultCoreSuccess(result), 1);
  EQUAL(TLIBCMResultPluginSuccess(result), 1);
  TLIBCMResultFree(result);
}
