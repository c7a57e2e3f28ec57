// The LUNs that are configured.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct IscsiLun {
  int number;
  std::string name, place;  // on a volume as "/volume1", or on a space
};

// Nothing, recorded, when nobody can tell.
std::optional<std::vector<IscsiLun>> ReadLuns();

// A LUN's space bears its name. While it is renamed, the space may have the next name already: the settings tell of it
// first, as another LUN's space may come to the same device. 0 or -1. It means nothing once another LUN has the name.
int AnnounceIscsiLunName(int lid, const char *name);
bool IsIscsiLunNextName(int lid, std::string_view name);
void ForgetIscsiLunNextName(int lid);  // when the renaming has ended

// A LUN in files may have some under each of its names, on any volume, once a process was killed that renamed or moved it. They
// are kept in the same place until a change has ended: 0 or -1.
int NoteIscsiLunNames(int lid, std::vector<std::string> names);
std::vector<std::string> NotedIscsiLunNames(int lid);

// Whether any lies there.
std::optional<bool> HasLuns(std::string_view place);
