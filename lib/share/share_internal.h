#pragma once

#include "common/common.h"

#include <tebosdk/share.h>

#include "common/folders.h"
#include "common/samba/samba_global.h"
#include "common/samba/sections.h"
#include "common/samba/shares_to_read.h"
#include "common/volumes/mapped_share.h"

inline constexpr char kShareBin[] = "@sharebin";

// A share's name as the database's keys spell it; nothing, recorded, when it can't be a key.
std::optional<std::string> ShareKey(const char *name, Place caller = Here());

// The names in a share's list.
std::vector<std::string_view> NamesIn(std::string_view list);

// Whether a list names a local user, or a group of his.
enum class Listed { kNo, kYes, kUnknown };
Listed IsUserInList(const char *user, const char *list);

// ---- The shares in Samba's configuration ----

// The name of a section that is not a share's; nullptr for others.
const char *ReservedSection(const char *name);
// Whether Samba finds the same folder at a path: it replaces "%U" and the like, takes several blanks for one, drops a quote at
// the end, and goes on in the next line behind a backslash.
inline bool IsPathForSamba(std::string_view path) {
  return path.find('%') == std::string_view::npos && path.find("  ") == std::string_view::npos &&
         path.find_last_of(" \\\"") != path.size() - 1 && path.find_first_of("\r\n") == std::string_view::npos;
}
// A share's lists where Samba's say something else: those of a read-only share, and of the denied that it knows by number.
inline constexpr char kReadOnlyList[] = "tebo:read list", kReadWriteList[] = "tebo:write list",
                      kDenyList[] = "tebo:invalid users";

// What the database holds for a share; nothing, recorded, when a share can't be like that.
std::optional<std::string> PackShare(const TEBOSHARE &share, Place caller = Here());
int UnpackShare(std::string_view packed, TEBOSHARE **share, Place caller = Here());

// Before the first change of the database: whoever is killed before it has told Samba leaves the mark (see FinishLeftShares).
int MarkSharesChanged(Place caller = Here());  // 0, or -1 recorded
void UnmarkSharesChanged();                    // Samba's configuration is written
