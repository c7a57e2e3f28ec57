#include "common/common.h"

#include "common/accounts/account_chores.h"
#include "group/group_internal.h"

ssize_t TEBOGroupDescGet(const char *name, char **description, size_t *size) {
  if (INVALID(!name || !description || !size || (!*description && *size > 0))) return -1;
  const auto key = AccountKey(name);
  if (!key) return -1;
  const GroupsToRead groups;
  if (!groups) return -1;
  const auto line = CacheGet(groups->description, *key);
  if (!line && TLIBCErrGet() != kErrKeyAbsent)
    return FAILED("TLIBCBdbGet pGRPDesc failed. teboerr=0x%04X", TLIBCErrGet());
  const size_t colon = line ? line->find(':') : std::string::npos;
  const std::string text = colon == std::string::npos ? "" : line->substr(colon + 1);
  if (text.size() >= *size) {
    char *grown = static_cast<char *>(realloc(*description, text.size() + 1));
    if (!grown) return RECORD(kErrNoMemory);
    *description = grown;
    *size = text.size() + 1;
  }
  CopyText(*description, *size, text);
  return static_cast<ssize_t>(text.size());
}

int TEBOGroupDescSet(const char *name, const char *description) {
  const AsRoot root;
  if (INVALID(!name || (description && !IsFieldText(description, "")))) return -1;
  const auto key = AccountKey(name);
  const AccountsLock lock;
  if (!key || !lock) return -1;
  const Owned<GROUP_DB, TEBOGroupDbClose> db(TEBOGroupDbOpen());
  if (!db) return RECORD(kErrOpen);
  Group group;
  if (TEBOGroupDbGet(db.get(), key->c_str(), Out(group)) < 0) return -1;
  const auto old = CacheGet(db->description, *key);
  if (!old && TLIBCErrGet() != kErrKeyAbsent) return -1;
  const bool none = !description || !*description;
  if (none && !old) return 0;
  const auto line = none ? std::nullopt : std::optional(Format("%s:%s", group->szName, description));
  if (kGroupCaches.MarkChanged(db.get()) < 0 || ChangeCaches({{db->description, *key, line}}) < 0) return -1;
  db->changes->lines[kGroupDescLines].Set(old ? AccountName(*old) : "", line);
  if (TEBOGroupDbDump(db.get()) < 0) return FAILED("TEBOGroupDbDump failed. teboerr=0x%04X", TLIBCErrGet());
  return 0;
}
