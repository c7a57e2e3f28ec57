// Lists of accounts in Samba's configuration. Samba splits them at blanks, too, so that such names stand in quotes.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Whether Samba takes the name of a user or group for what it is. It replaces "%U" and the like, takes several blanks for
// one, and knows groups and Windows' identifiers by how they begin.
inline bool IsNameForSamba(std::string_view name) {
  return name.find('%') == std::string_view::npos && name.find("  ") == std::string_view::npos &&
         name.find_first_of("@+&") != 0 && !name.starts_with("S-") && !name.starts_with("s-");
}

// A user, or "@" and a group, as an entry of a list. The name holds no quote, comma or line break.
inline std::string SambaName(std::string_view account) {
  if (account.find_first_of(" \t;") == std::string_view::npos) return std::string(account);
  const size_t name = account.starts_with('@');
  return std::string(account.substr(0, name)) + '"' + std::string(account.substr(name)) + '"';
}

// The entries between the commas, without their quotes.
inline std::vector<std::string> SambaNames(std::string_view list) {
  std::vector<std::string> names;
  std::string name;
  bool quoted = false;
  for (const char letter : std::string(list) + ',') {
    if (letter == '"')
      quoted = !quoted;
    else if (letter != ',' || quoted)
      name += letter;
    else if (!name.empty())
      names.push_back(std::exchange(name, {}));
  }
  return names;
}
