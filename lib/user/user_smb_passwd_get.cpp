#include "common/common.h"

#include "user/user_internal.h"

int TLIBUserSmbPasswdGet(const char *name, char *lm, size_t lmSize, char *nt, size_t ntSize) {
  if (INVALID(!name || TEBOGetAuthType(name) != AUTH_LOCAL || !lm || lmSize < MAX_SMBPASSWD_LEN || !nt ||
              ntSize < MAX_SMBPASSWD_LEN))
    return -1;
  const auto key = AccountKey(name);
  if (!key) return -1;
  const SecretsToRead secrets;
  if (!secrets) return -1;
  const auto line = CacheGet(secrets->smb, *key);
  if (!line) return TLIBCErrGet() == kErrKeyAbsent ? RECORD(kErrNoSuchUser) : FAILED_BY("TLIBCBdbGet failed");
  const Heap<SMBPASSWD_ENTRY> entry(TEBOUserUnpackSmbPasswd(line->c_str()));
  if (!entry) return -1;
  CopyText(lm, lmSize, entry->lm);
  CopyText(nt, ntSize, entry->nt);
  return 0;
}
