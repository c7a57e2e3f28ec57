// Changes to single lines of the account files, which other programs write, too: every other byte stays.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

class LineChanges {
 public:
  // What the line of an account becomes, or that it goes. The name is the one it has by now, "" for a new account.
  void Set(std::string_view name, std::optional<std::string> line);
  // The changed line of an account; nullptr when it has none.
  const std::string *Find(std::string_view name) const;
  std::string Apply(std::string_view text) const;
  bool IsEmpty() const { return changes_.empty(); }

  struct Change {
    std::string name;  // as the file spells it, "" when it has no such line
    std::optional<std::string> line;
  };
  const std::vector<Change> &All() const { return changes_; }

 private:
  std::vector<Change> changes_;
  std::unordered_map<std::string, size_t> byName_;  // where the changed lines are, by the names that they have now
};

// What stands before the first colon.
inline std::string_view AccountName(std::string_view line) { return line.substr(0, line.find(':')); }

// The fields between the colons, the empty ones too.
std::vector<std::string_view> ColonFields(std::string_view line);

// Whether a text can stand in a field: no control characters, and none of the separators.
bool IsFieldText(std::string_view text, std::string_view separators = ":");

// The number in a file's index line, such as "#$_@UID__INDEX@_$1026$"; and the text with another one in its first line.
std::optional<unsigned> IndexIn(std::string_view text, std::string_view tag);
std::string WithIndex(std::string_view text, std::string_view tag, unsigned index);
