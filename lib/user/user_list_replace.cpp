#include "common/common.h"

#include "user/user_internal.h"

std::string ReplaceAccounts(std::string_view list, PTLIBSZHASH replacements, int *replaced) {
  std::string changed;
  for (const std::string_view each : Split(list, ",")) {
    const std::string entry(each);
    const auto key = AccountKey(std::string(Trim(each)));  // without one it is no account
    const char *now = key ? TLIBCSzHashGetValue(replacements, key->c_str()) : nullptr;
    *replaced += now != nullptr;
    if (!now) now = entry.c_str();
    if (*now) changed.append(changed.empty() ? "" : ",").append(now);
  }
  return changed;
}

int TLIBUGListReplace(const char *list, PTLIBSZHASH replacements, char **text, int *size) {
  if (INVALID(!list || !replacements || !text || !size || (*text && *size < 0))) return -1;
  int replaced = 0;
  const std::string changed = ReplaceAccounts(list, replacements, &replaced);
  void *block = *text;
  if (!block) *size = 0;
  if (TLIBCCheckAndRealloc(&block, size, std::max(1024, static_cast<int>(changed.size()) + 1)) < 0) return -1;
  *text = static_cast<char *>(block);
  CopyText(*text, static_cast<size_t>(*size), changed);
  return replaced;
}
