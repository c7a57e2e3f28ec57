#pragma once

#include "common/common.h"

#include <tebosdk/share.h>

inline constexpr char kShareDb[] = "/usr/tebo/etc/teboshare.db";
inline constexpr char kShareBin[] = "@sharebin";

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using ShareDb = Owned<TEBOSHARE_DB, TEBOShareDBClose>;

// A share's name as the database's keys spell it; nothing, recorded, when it can't be a key.
std::optional<std::string> ShareKey(const char *name, Place caller = Here());

// Whether Samba takes a section of this name, in any case and with any blanks, for the settings of all shares.
bool IsGlobalSection(std::string name);

// What the database holds for a share; nothing, recorded, when a share can't be like that.
std::optional<std::string> PackShare(const TEBOSHARE &share, Place caller = Here());
int UnpackShare(std::string_view packed, TEBOSHARE **share, Place caller = Here());

// The share database, open to be read and locked as long.
class SharesToRead {
 public:
  explicit SharesToRead(Place caller = Here());
  explicit operator bool() const { return static_cast<bool>(db_); }  // false: recorded
  TEBOSHARE_DB *Get() const { return db_.get(); }

 private:
  FileLock lock_;
  ShareDb db_;
};

// Whether a path is a folder or lies below it.
inline bool IsAtOrBelow(std::string_view path, std::string_view folder) {
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}
