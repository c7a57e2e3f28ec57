// How the running operation on the domain goes. Its first error stays.
#include "common/common.h"

#include "common/directory/domain_tools.h"
#include "wins/wins_internal.h"

namespace {

constexpr char kFunction[] = "winstate_func", kError[] = "winstate_error";

bool SetState(const char *key, const char *value) {
  return TLIBCFileSetKeyValue(kOperationState, key, value, nullptr) >= 0;
}

}  // namespace

int ErrWINIState1Set(const char *function, const char *message) {
  if (INVALID(!function || !message)) return -1;
  const AsRoot root;
  if (!SetState(function, message)) return -1;
  const std::string now = KeyValue(kOperationState, kError).value_or("");
  if (!std::string_view("start").starts_with(now) && !std::string_view("success").starts_with(now)) return 0;
  return SetState(kFunction, function) && SetState(kError, message) ? 0 : -1;
}

int ErrWINIState1Get(char *function, int functionSize, char *message, int messageSize) {
  const AsRoot root;
  if (INVALID(!function || functionSize <= 0 || !message || messageSize <= 0)) return -1;
  const auto name = KeyValue(kOperationState, kFunction), error = KeyValue(kOperationState, kError);
  if (!name || !error) return RECORD(kErrKeyAbsent);
  CopyText(function, static_cast<size_t>(functionSize), *name);
  CopyText(message, static_cast<size_t>(messageSize), *error);
  return 0;
}
