// What the lists of a domain's accounts share.
#pragma once

#include <tebosdk/domainlist.h>

#include "common/common.h"
#include "common/samba/samba_global.h"

inline constexpr char kPrivateFolder[] = "/usr/tebo/etc/private/";
inline constexpr char kTrustInfo[] =
    "/usr/tebo/etc/private/trust_domain_info";  // from one name of a domain to the other
inline constexpr const char *kTypeNames[] = {"user", "group"};

// The file of a domain's users or groups: lines of a name, a tab and a distinguished name, which may be empty.
std::optional<std::string> DomainListPath(int type, const std::string &domain);
// The SQLite file that the names are looked up in, with a table for each domain.
inline std::string DomainDatabasePath(int type) { return Format("%s.db.domain_%s", kPrivateFolder, kTypeNames[type]); }

// The version of a database whose accounts are numbered from 1 on in the order of their names.
inline constexpr int kNumberedByName = 1;

// A name in upper case, as domains are stored and compared. Nothing, recorded, for what can't be one.
std::optional<std::string> DomainKey(const std::string &name, Place caller = Here());

// Whether the administrator has an Active Directory asked like an older domain.
bool IsOlderWaySet();

// The names, or tables of names, that "net ads search" gives: calls entry(values) for each, with those of the attributes in
// turn. Entries without all of them, and values that can't stand in a list, are left out.
template <size_t count, class Entry>
void EachEntry(std::string_view output, const std::string_view (&attributes)[count], const Entry &entry) {
  std::string_view values[count];
  while (!output.empty()) {
    const std::string_view line = output.substr(0, output.find('\n'));
    output.remove_prefix(std::min(line.size() + 1, output.size()));
    for (size_t i = 0; i < count; i++)
      if (line.starts_with(attributes[i]) && line.substr(attributes[i].size()).starts_with(": "))
        values[i] = line.substr(attributes[i].size() + 2);
    if (!line.empty()) continue;
    if (std::none_of(std::begin(values), std::end(values), [](std::string_view value) { return value.empty(); }))
      entry(values);
    std::fill(std::begin(values), std::end(values), std::string_view());
  }
}
