/*
 * Cleans the comma-separated lists of users and groups that shares have, in which a group starts
 * with "@". Two functions drop repeated names or "nobody" without looking at accounts.
 * TLIBShareGetValidUGList goes further and keeps the entries that name an account, looked up in
 * the user and group databases, which it holds open for the whole list.
 */
#include "common/common.h"

#include <tebosdk/group.h>
#include <tebosdk/wins.h>

#include "common/accounts/account_list.h"
#include "common/samba/samba_names.h"
#include "share/share_internal.h"

namespace {

using AccountsToRead = LockedToRead<LOCK_USER | LOCK_GROUP, TEBOGroupDbOpen, TEBOGroupDbClose>;
using Users = Owned<USER_DB, TEBOUserDbClose>;

// kUnknown means that the lookup failed, which must not pass for an account that doesn't exist.
enum class Known { kYes, kNo, kUnknown };

// Whether an entry of a list names a user or group of this machine, whose stored name it becomes.
Known FindAccount(std::string &entry, const std::string &key, GROUP_DB *groups, USER_DB *users) {
  char name[493];
  const bool isGroup = key.starts_with('@');
  // The databases know groups without the "@": it is skipped for the lookup and put back before
  // the stored name.
  const int found = isGroup ? TEBOGroupDbCheckExist(groups, key.c_str() + 1, name, sizeof name)
                            : TEBOUserDbCheckExist(users, key.c_str(), name, sizeof name);
  if (found) return entry = std::string(isGroup ? "@" : "") + name, Known::kYes;
  return TLIBCErrGet() == (isGroup ? kErrNoSuchGroup : kErrNoSuchUser) ? Known::kNo : Known::kUnknown;
}

bool UsesDomain() {
  char domain[256];
  int joined = 0, winbind = 0;
  WINIQuery1(domain, sizeof domain, &joined, &winbind);
  return joined && winbind;
}

}  // namespace

// Blank entries are dropped: "a, ,b" gives "a" and "b". The results are views, so the list must
// outlive them.
std::vector<std::string_view> NamesIn(std::string_view list) {
  std::vector<std::string_view> names;
  for (const std::string_view each : Split(list, ","))
    if (const auto name = Trim(each); !name.empty()) names.push_back(name);
  return names;
}

// Works in place: "a,b,a" becomes "a,b", which can't outgrow the old text. Returns 1 even when
// nothing was repeated, 0 for an empty list.
int RemoveSameUsers(char *list) {
  if (!list) return FAIL(kErrBadParameter, "szUserList is NULL!!\n");
  if (!*list) return 0;
  StringHash seen;
  std::string kept;
  for (const std::string_view each : Split(list, ",")) {
    const std::string name(each);
    if (seen[name.c_str()]) continue;
    // The value is empty because only the key's presence is asked for.
    if (!seen.Set(name, "")) return RECORD(kErrNoMemory);
    kept.append(kept.empty() ? "" : ",").append(name);
  }
  CopyText(list, strlen(list) + 1, kept);
  return 1;
}

// The caller frees the result. Only the ends are looked at: "nobody,anna" gives "anna", while
// "anna,nobody,bob" and a lone "nobody" stay.
char *RemoveNobody(const char *list) {
  if (!list) return nullptr;
  std::string names = ListFromSamba(list);
  // Without this case the next step would leave one "nobody".
  if (names == "nobody,nobody") names.clear();
  if (names.starts_with("nobody,")) names.erase(0, strlen("nobody,"));
  if (names.ends_with(",nobody")) names.resize(names.size() - strlen(",nobody"));
  return strdup(names.c_str());
}

// The caller frees the result. It is empty when no entry is valid, and nullptr on failure.
char *TLIBShareGetValidUGList(const char *list) {
  if (INVALID(!list)) return nullptr;
  const std::string names = ListFromSamba(list);
  const bool usesDomain = UsesDomain();
  const AccountsToRead groups;
  if (!groups) return nullptr;
  const Users users(TEBOUserDbOpen());
  if (!users) return RECORD(kErrOpen);
  StringHash seen;
  std::string valid;
  for (const std::string_view each : NamesIn(names)) {
    std::string entry(each);
    if (strcasecmp(entry.c_str(), "nobody") == 0) continue;
    const auto key = ShareKey(entry.c_str());
    if (!key) return nullptr;
    // Compared by key, "Anna,anna" has one entry, the first.
    if (seen[key->c_str()]) continue;
    if (!seen.Set(*key, "")) return RECORD(kErrNoMemory);
    // A backslash marks an account of a domain. It isn't looked up, but kept whenever the machine
    // uses a domain.
    const bool isOfDomain = entry.find('\\') != std::string::npos;
    const Known known = !isOfDomain  ? FindAccount(entry, *key, groups.Get(), users.get())
                        : usesDomain ? Known::kYes
                                     : Known::kNo;
    // One failed lookup gives up the whole list: a shorter one would take rights from accounts
    // that do exist.
    if (known == Known::kUnknown) return nullptr;
    if (known == Known::kYes) valid.append(valid.empty() ? "" : ",").append(entry);
  }
  return strdup(valid.c_str());
}
