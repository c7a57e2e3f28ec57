// Names of domain accounts as the lists of the domain spell them.
#pragma once

#include <tebosdk/domainlist.h>

#include "common/common.h"
#include "common/sqlite.h"

// The order of the lists: without regard to the case of ASCII letters, as SQLite's NOCASE has it.
inline int CompareNames(std::string_view a, std::string_view b) {
  const int order = strncasecmp(a.data(), b.data(), std::min(a.size(), b.size()));
  return order != 0 ? order : (a.size() > b.size()) - (a.size() < b.size());
}

// Looks DOMAIN\name up in the list of users or of groups. 0; or -1 and the buffer is empty.
inline int StoredDomainName(const char *kind, const char *name, char *realName, size_t size, Place caller = Here()) {
  *realName = '\0';
  const std::string path = Format("/usr/tebo/etc/private/.db.domain_%s", kind);
  const AsRoot root;
  if (access(path.c_str(), F_OK) != 0) return FAIL_AT(caller, kErrNotFound, "domain %s db is not exist", kind);
  int result;
  const Sqlite database = OpenUnchanging(path, &result);
  if (result != SQLITE_OK)
    return FAIL_AT(caller, kErrOpen, "Failed to open %s (%s)", path.c_str(), sqlite3_errmsg(database.get()));
  if (WinsDBCheckDomainUserExist(database.get(), name, realName, static_cast<int>(size)) == 1) return 0;
  *realName = '\0';
  return -1;
}
