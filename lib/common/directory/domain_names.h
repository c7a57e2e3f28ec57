// Names of domain accounts as the lists of the domain spell them.
#pragma once

#include "common/common.h"

// The order of the lists: without regard to the case of ASCII letters, as SQLite's NOCASE has it.
inline int CompareNames(std::string_view a, std::string_view b) {
  const int order = strncasecmp(a.data(), b.data(), std::min(a.size(), b.size()));
  return order != 0 ? order : (a.size() > b.size()) - (a.size() < b.size());
}

// Looks DOMAIN\name up in the list of users or of groups. 0; or -1 and the buffer is empty.
int StoredDomainName(const char *kind, const char *name, char *realName, size_t size, Place caller = Here());
