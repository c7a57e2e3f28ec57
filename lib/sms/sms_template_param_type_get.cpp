#include "common/common.h"

#include "sms/sms_internal.h"

int TEBOSmsTemplateParamTypeGet(const char *token) {
  if (!token) return FAIL(kErrBadParameter, "Bad parameter!!"), 0;
  constexpr std::string_view kTokens[] = {"@@USER@@", "@@PASS@@", "@@PHONE@@", "@@TEXT@@", "@@FROM@@", "@@ID@@"};
  const auto *found = std::find(std::begin(kTokens), std::end(kTokens), token);
  return found == std::end(kTokens) ? 0 : static_cast<int>(found - kTokens) + 1;
}
