#include "common/common.h"

#include "user/user_internal.h"

int TLIBUserNameIsValid(const char *name) {
  if (INVALID(!name)) return 0;
  const std::string_view text = name;
  if (text.empty() || strchr(" -.", text.front()) || text.back() == ' ') return 0;
  if (text.find("  ") != std::string_view::npos) return 0;  // which Samba takes for one: a denial would miss its user
  const auto allowed = [](char c) { return isalnum(static_cast<unsigned char>(c)) || c & 0x80 || strchr("_-. ", c); };
  return std::all_of(text.begin(), text.end(), allowed) && TLIBCUnicodeUTF8StrCountChar(name) <= 64;
}
