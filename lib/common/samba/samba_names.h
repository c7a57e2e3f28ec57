// Lists of accounts in Samba's configuration. Samba splits them at blanks, too, so that such names stand in quotes.
#pragma once

#include <strings.h>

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

// A user, or "@" and a group, as an entry of a list. The name holds no quote, comma or line break. That of a directory's
// account, ann@corp.test, begins with a backslash: without one Samba looks for ann in a domain corp.test. And "None" alone
// is a group of Samba's own, which everybody is in.
inline constexpr std::string_view kUnixUser = "Unix User\\", kUnixGroup = "Unix Group\\";
inline std::string SambaName(std::string_view account) {
  const size_t start = account.starts_with('@');
  std::string name(account.substr(start));
  if (strcasecmp(name.c_str(), "none") == 0) name.insert(0, start ? kUnixGroup : kUnixUser);
  if (name.find('@') != std::string::npos && name.find('\\') == std::string::npos) name.insert(0, 1, '\\');
  if (name.find_first_of(" \t;") != std::string::npos) name = '"' + name + '"';
  return name.insert(0, account.substr(0, start));
}
// A list as everybody else writes it: without what Samba needs before a name, and without quotes.
inline std::string ListFromSamba(std::string_view list) {
  std::string names;
  for (const char letter : list) {
    if (letter == '"') continue;
    names += letter;
    if (letter != '\\') continue;
    const size_t start = names.find_last_of(",@") + 1;
    const std::string_view domain = std::string_view(names).substr(start);
    if (domain == "\\" || domain == kUnixUser || domain == kUnixGroup) names.resize(start);
  }
  return names;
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
