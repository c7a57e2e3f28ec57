// Lists of a directory's accounts: how old they may be, and who hears of new ones.
#pragma once

#include "common/plugin_event.h"

// What is from the future is not fresh.
inline bool IsFresh(time_t made) {
  constexpr time_t kFreshSeconds = 300;
  const time_t now = time(nullptr);
  return made <= now && now - made <= kFreshSeconds;
}

inline bool IsListOld(const char *list) {
  struct stat status;
  const AsRoot root;
  return !list || stat(list, &status) != 0 || !IsFresh(status.st_mtime);
}

// The age of the older one of two lists, noted in the cache that was built from them.
struct ListAge {
  std::string_view key;
  const char *const (&lists)[2];

  int Set(PTLIBCBDB db) const {
    int32_t oldest = INT32_MAX;
    const AsRoot root;
    for (const char *list : lists) {
      struct stat status;
      oldest = std::min(oldest, stat(list, &status) == 0 ? static_cast<int32_t>(status.st_mtime) : 0);
    }
    return TLIBCBdbSet(db, key.data(), static_cast<int>(key.size()), &oldest, sizeof oldest);
  }
  int Get(PTLIBCBDB db, void **value) const {
    int length;
    return TLIBCBdbGet(db, key.data(), static_cast<int>(key.size()), value, &length);
  }
  int Delete(PTLIBCBDB db) const {
    const int result = TLIBCBdbDelete(db, key.data(), static_cast<int>(key.size()));
    return result < 0 && TLIBCErrGet() != kErrKeyAbsent ? -1 : 0;
  }
  int IsOld(PTLIBCBDB db) const {
    void *value = nullptr;
    if (Get(db, &value) < 0) return TLIBCErrGet() == kErrKeyAbsent;
    int32_t made;
    memcpy(&made, value, sizeof made);
    TLIBCBdbFree(value);
    return !IsFresh(made);
  }
};

// Replaces the list of users (type 0) or groups (type 1) of a server, "domain" or "ldap", as ChangeWithPlugins does.
template <class Refresh>
int RefreshWithPlugins(const char *server, int type, const Refresh &refresh, Place caller = Here()) {
  const auto facts = [&](PTLIBPLUGIN run, int result) {
    const bool told = TLIBPluginSetArg(run, "SERVER_TYPE", server) == 0 &&
                      TLIBPluginSetArg(run, "DB_TYPE", type == 0 ? "user" : "group") == 0 &&
                      TLIBPluginSetArgByInt(run, "RESULT", result) == 0;
    return told ? 0 : -1;
  };
  return ChangeWithPlugins("dirsvs", "dirsvs_db_refresh", facts, refresh, caller);
}
