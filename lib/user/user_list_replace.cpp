#include "user/user_internal.h"

std::optional<std::string> ReplaceAccounts(std::string_view list, PTLIBSZHASH replacements, int *replaced,
                                           Place caller) {
  std::string changed;
  for (const std::string_view each : Split(list, ",")) {
    const std::string entry(each);
    const auto key = AccountKey(entry, caller);
    if (!key) return std::nullopt;
    const char *now = TLIBCSzHashGetValue(replacements, key->c_str());
    *replaced += now != nullptr;
    if (!now) now = entry.c_str();
    if (*now) changed.append(changed.empty() ? "" : ",").append(now);
  }
  return changed;
}

int TLIBUGListReplace(const char *list, PTLIBSZHASH replacements, char **text, int *size) {
  if (INVALID(!list || !replacements || !text || !size || (*text && *size < 0))) return -1;
  int replaced = 0;
  const auto changed = ReplaceAccounts(list, replacements, &replaced);
  if (!changed) return -1;
  void *block = *text;
  if (!block) *size = 0;
  if (TLIBCCheckAndRealloc(&block, size, std::max(1024, static_cast<int>(changed->size()) + 1)) < 0) return -1;
  *text = static_cast<char *>(block);
  CopyText(*text, static_cast<size_t>(*size), *changed);
  return replaced;
}
