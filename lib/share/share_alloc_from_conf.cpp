#include "common/common.h"

#include "share/share_internal.h"

namespace {

constexpr struct {
  const char *key;
  uint32_t bit;
} kFlags[] = {{"fileindex", SHARE_FILE_INDEX},
              {"mediaindex", SHARE_MEDIA_INDEX},
              {"edit teboacl", SHARE_ACL},
              {"win share", SHARE_WINDOWS},
              {"skip smb perm", SHARE_SKIP_LISTS},
              {"enable recycle bin", SHARE_RECYCLE_BIN},
              {"recycle bin admin only", SHARE_RECYCLE_ADMIN_ONLY},
              {"hide unreadable", SHARE_HIDE_UNREADABLE}},
  kLimits[] = {{"ftp disable list", 1}, {"ftp disable modify", 2}, {"ftp disable download", 4}};

constexpr struct {
  std::string_view value;
  uint32_t status;
  int browseable;
} kEncryptions[] = {{"yes", SHARE_ENCRYPTED, 1},
                    {"hide", SHARE_ENCRYPTED, 0},
                    {"show", SHARE_ENCRYPTED | SHARE_LOCKED, 1},
                    {"no", SHARE_ENCRYPTED | SHARE_LOCKED, 0}};

Heap<char> CleanList(const char *list, bool check) {
  Heap<char> clean(check && list ? TLIBShareGetValidUGList(list) : nullptr);
  if (check && list && !clean) LOG(LOG_ERR, "TLIBShareGetValidUGList error. sz=[%s]", list);
  if (!clean) clean.reset(RemoveNobody(list));
  return clean;
}

}  // namespace

TEBOSHARE *TLIBShareAllocFromConf(const char *name, PTLIBSZHASH section, int check) {
  if (!name || !section || TLIBCSzHashPairNum(section) < 1) return RECORD(kErrBadParameter);
  const auto get = [&](const char *key) { return TLIBCSzHashGetValue(section, key); };
  const auto is = [&](const char *key, std::string_view value) {
    const char *found = get(key);
    return found && value == found;
  };
  const bool isReadOnly = get(kReadWriteList);
  const char *denied = get("forbidden") ? "forbidden" : get(kDenyList) ? kDenyList : "invalid users";
  const Heap<char> deny = CleanList(get(denied), check),
                   readWrite = CleanList(get(isReadOnly ? kReadWriteList : "write list"), check),
                   readOnly = CleanList(get(isReadOnly ? kReadOnlyList : "read list"), check);
  TEBOSHARE share = {.szName = name,
                     .szComment = get("comment"),
                     .szPath = get("path"),
                     .szDeny = deny.get(),
                     .szReadWrite = readWrite.get(),
                     .szReadOnly = readOnly.get(),
                     .browseable = !is("browseable", "no"),
                     .status = ShareDefaultStatusGet(name),
                     .keyLength = 32};
  if (get("encryption") && !TLIBShareIsServiceShareName(name)) {
    for (const auto &[value, status, browseable] : kEncryptions) {
      if (!is("encryption", value)) continue;
      share.status |= status;
      share.browseable = browseable;
    }
    if (is("autodecrypt", "yes")) share.status |= SHARE_AUTO_DECRYPT;
    if (is("lenEncKey", "16")) share.keyLength = 16;
  }
  if (get("forbidden")) share.status |= SHARE_FORBIDDEN;
  if (isReadOnly) share.status |= SHARE_READ_ONLY;
  for (const auto &[key, bit] : kFlags) share.status |= is(key, "yes") ? bit : 0;
  for (const auto &[key, bit] : kLimits) share.ftpLimits |= is(key, "yes") ? static_cast<int>(bit) : 0;
  return TEBOShareAlloc(&share);
}
