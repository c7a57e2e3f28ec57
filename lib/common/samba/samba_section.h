// Sections of Samba's configuration, as Samba reads them: it takes names in any case and with any blanks, goes on in the next line
// behind a backslash, and of several values of a key the last one counts. Administrators write there, too: what a change isn't
// about stays as it is.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Whether Samba takes two keys, or two values that aren't paths or names of files, for one: testparm writes "security = ADS".
bool IsOneForSamba(std::string_view name, std::string_view other);
// Whether it takes a section of this name for the settings of all shares.
bool IsGlobalSection(std::string_view name);

// A line, with those in which it goes on, that sets a key. A comment's key begins with its mark.
struct SambaLine {
  size_t start, end;
  std::string key, value;
};

// Where a section's header begins and ends, and the section. Keys before the first one belong to "global".
struct SambaPlace {
  std::string name;
  size_t start, keys, end;
  bool Is(std::string_view section) const;
};
std::vector<SambaPlace> SambaPlaces(std::string_view text);

// Ends the line before a place in a text, also one that would go on there. The place behind it.
size_t EndSambaLine(std::string &text, size_t place);

class SambaSection {
 public:
  SambaSection(std::string file, std::string_view name) : text(std::move(file)), name_(name) {}

  std::vector<SambaLine> Lines() const;  // of each key the last one
  std::optional<std::string> operator[](std::string_view key) const;

  // One line takes the place of all that set the key. Behind an include, where Samba goes on in the section that the included
  // file ends in, it begins one of this name anew. False, recorded, without such a section, or when Samba would read something
  // else.
  bool Set(std::string_view key, std::string_view value, std::string_view equals = "=");
  void Remove(std::string_view key);

  std::string text;  // of the whole file

 private:
  std::vector<SambaLine> AllLines() const;
  bool IsBehindInclude(size_t place) const;
  template <class Match>
  std::optional<size_t> RemoveLines(Match matches);  // where the last one stood

  std::string_view name_;
};
