#include "common/common.h"

#include "user/user_internal.h"

namespace {

// "$6$salt$" and a hash of this length.
bool IsHash(std::string_view text, std::string_view method, size_t length) {
  const size_t end = text.find('$', method.size() + 1);  // a salt has a character at least
  return text.starts_with(method) && end != std::string_view::npos && text.size() - end - 1 == length;
}

}  // namespace

int TEBOUserIsPasswordMd5Encrypted(const char *password) {
  if (INVALID(!password)) return 0;
  return IsHash(password, "$1$", 22);
}

int TEBOUserIsPasswordSha512Encrypted(const char *password) {
  if (INVALID(!password)) return 0;
  return IsHash(password, "$6$", 86);
}

bool IsCryptHash(std::string_view text) {
  if (text.starts_with('!')) text.remove_prefix(1);
  const auto allowed = [](char c) { return isalnum(static_cast<unsigned char>(c)) || strchr("./$=,-_", c); };
  if (!std::all_of(text.begin(), text.end(), allowed)) return false;
  if (!text.starts_with('$')) return text.size() == 13 && text.find('$') == std::string_view::npos;
  return std::count(text.begin(), text.end(), '$') >= 3 && text.size() - text.rfind('$') > 22;
}

bool IsLockedHash(std::string_view text) { return text.starts_with('!') && IsCryptHash(text); }

bool IsMadeByCrypt(std::string_view text) {
  constexpr struct {
    std::string_view prefix;
    size_t length;  // of what stands behind the last "$"
  } kMethods[] = {{"$1$", 22}, {"$5$", 43},  {"$6$", 86},  {"$y$", 43},  {"$gy$", 43},
                  {"$7$", 43}, {"$2a$", 53}, {"$2b$", 53}, {"$2y$", 53}, {"$sha1$", 28}};
  if (text.starts_with('!')) text.remove_prefix(1);
  const std::string_view hash = text.substr(std::min(text.rfind('$'), text.size()));
  const bool isMethods = std::any_of(std::begin(kMethods), std::end(kMethods), [&](const auto &method) {
    return text.starts_with(method.prefix) && hash.size() == method.length + 1;
  });
  return isMethods && hash.find_first_of("=,-_") == std::string_view::npos && IsCryptHash(text);
}

bool KeepsPassword(const char *given, const char *stored) { return IsMadeByCrypt(given) || strcmp(given, stored) == 0; }
