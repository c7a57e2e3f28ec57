/*
 * Reads and resets the progress that is kept for a device as a text like "120/400". Both numbers
 * must be understood before either result is written, so a failure leaves the caller's values
 * alone.
 */
#include "common/common.h"

#include "fs/fs_internal.h"

int FSMkfsStatusGet(const char *device, uint64_t *done, uint64_t *total) {
  const AsRoot root;
  if (!device || !done || !total) return RECORD(kErrBadParameter);
  const std::string path = ProgressPath("mkfs", device);
  const auto text = ReadProgress(path);
  if (!text) return -1;
  const size_t slash = text->find('/');
  const auto first = ParseNumber<uint64_t>(std::string_view(*text).substr(0, slash));
  const auto second = slash == std::string::npos ? std::nullopt : ParseNumber<uint64_t>(text->c_str() + slash + 1);
  if (!first || !second) return FAIL(kErrQuery, "Failed to sscanf '%s' from file: %s", text->c_str(), path.c_str());
  *done = *first;
  *total = *second;
  return 0;
}

int FSMkfsStatusClear(const char *device) {
  const AsRoot root;
  if (!device) return RECORD(kErrBadParameter);
  const std::string path = ProgressPath("mkfs", device);
  // Nothing is made where no file exists. The total is 1 so that a reader may divide by it.
  return access(path.c_str(), F_OK) == 0 ? WriteProgress(path, "0/1") : 0;
}
