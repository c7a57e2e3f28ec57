// The lines "filter" and "map" of the client's configuration.
#include "common/common.h"

#include "base/change.h"
#include "common/fields.h"
#include "ldap/ldap_internal.h"

namespace {

// Cuts the first word off.
std::string_view NextWord(std::string_view &text) {
  const std::string_view word = text.substr(0, text.find_first_of(kBlanks));
  text = Trim(text.substr(word.size()));
  return word;
}

bool IsWord(std::string_view word, const char *wanted) {
  return word.size() == strlen(wanted) && strncasecmp(word.data(), wanted, word.size()) == 0;
}

enum class Parentheses { kNone, kAround, kUnmatched };
Parentheses FindParentheses(std::string_view filter) {
  int depth = 0;
  bool around = filter.starts_with('(');
  for (size_t i = 0; i < filter.size(); i++) {
    depth += filter[i] == '(' ? 1 : filter[i] == ')' ? -1 : 0;
    if (depth < 0) return Parentheses::kUnmatched;
    if (depth == 0 && i + 1 < filter.size()) around = false;
  }
  return depth != 0 ? Parentheses::kUnmatched : around ? Parentheses::kAround : Parentheses::kNone;
}

// A filter may have blanks, and so may an expression in a map: both are the rest of their line.
bool ReadProfile(std::string_view text, StringHash &filters, StringHash &maps) {
  bool stored = true;
  for (const std::string_view line : Split(text, "\n")) {
    std::string_view rest = Trim(line);
    const std::string_view type = NextWord(rest);
    std::string key(NextWord(rest));
    if (IsWord(type, "filter") && rest.size() > 2 && rest.starts_with('(') && rest.ends_with(')')) {
      stored &= filters.Set(key, std::string(rest.substr(1, rest.size() - 2)));
    } else if (IsWord(type, "map")) {
      key.append(" ").append(NextWord(rest));
      if (!rest.empty()) stored &= maps.Set(key, std::string(rest));
    }
  }
  return stored;
}

// One line for each key that has a value. What is no line fails.
bool LdapNslcdProfileAppend(std::string &text, PTLIBSZHASH values, const char *type, const StringHash &old) {
  StringList keys;
  if (!keys || TLIBCSzHashEnumKey(values, &keys.get) < 0) return RECORD(kErrNoMemory), false;
  for (const char *key : keys) {
    std::string value = TLIBCSzHashGetValue(values, key);
    const bool isFilter = strcmp(type, "filter") == 0;
    if (isFilter && FindParentheses(value) == Parentheses::kUnmatched) {
      LOG(LOG_ERR, "The parentheses of a filter for %s don't match", key);
      RECORD(kErrMalformed);
      value = old[key] ? old[key] : "";  // without any filter, closed accounts would get in
    }
    if (value.empty()) continue;
    if (isFilter && FindParentheses(value) == Parentheses::kNone) value.insert(0, "(") += ')';
    const std::string line = Format("%s %s %s", type, key, value.c_str());
    if (line.find_first_of("\r\n") != std::string::npos)
      return FAIL(kErrBadParameter, "Not a line of a profile: %s %s", type, key), false;
    text.append(line) += '\n';
  }
  return true;
}

}  // namespace

int TEBOLDAPNslcdProfileGet(const char *file, PTLIBSZHASH *filters, PTLIBSZHASH *maps) {
  if (INVALID(!file || !filters || !*filters || !maps || !*maps)) return -1;
  const AsRoot root;
  const auto text = ReadFile(file);
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", file);
  StringHash foundFilters, foundMaps;
  bool stored = ReadProfile(*text, foundFilters, foundMaps);
  const auto give = [&](const StringHash &found, std::initializer_list<const char *> presets, PTLIBSZHASH *into) {
    for (const char *key : presets) stored = stored && TLIBCSzHashSetValue(into, key, "") >= 0;
    StringList keys;
    stored = stored && TLIBCSzHashEnumKey(found.get, &keys.get) >= 0;
    for (const char *key : keys) stored = stored && TLIBCSzHashSetValue(into, key, found[key]) >= 0;
  };
  give(foundFilters, {"passwd", "shadow", "group"}, filters);
  give(foundMaps,
       {"passwd uid", "passwd uidNumber", "passwd gidNumber", "shadow uid", "shadow userPassword", "group cn",
        "group gidNumber", "group memberUid"},
       maps);
  return stored ? 0 : RECORD(kErrNoMemory);
}

int TEBOLDAPNslcdProfileSet(const char *file, PTLIBSZHASH filters, PTLIBSZHASH maps) {
  if (INVALID(!file || !filters || !maps)) return -1;
  const AsRoot root;
  FileChange change(file, {.create = true});
  if (!change) return FAIL(change.Code(), "Failed to change %s, errno=%m", file);
  const auto old = ReadConfOrTemplate(file, kClientTemplate);
  if (!old) return -1;
  StringHash oldFilters, oldMaps;
  if (!ReadProfile(*old, oldFilters, oldMaps)) return RECORD(kErrNoMemory);
  std::string text;
  for (const std::string_view line : Fields(*old, '\n')) {
    std::string_view rest = Trim(line);
    const std::string_view type = NextWord(rest);
    if (!IsWord(type, "filter") && !IsWord(type, "map")) text.append(line) += '\n';
  }
  if (!LdapNslcdProfileAppend(text, filters, "filter", oldFilters) ||
      !LdapNslcdProfileAppend(text, maps, "map", oldMaps))
    return -1;
  change.text = std::move(text);
  const int code = change.Save();
  return code ? FAIL(code, "Failed to replace %s, errno=%m", file) : 0;
}
