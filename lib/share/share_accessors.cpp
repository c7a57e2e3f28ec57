#include "common/common.h"

#include "share/share_internal.h"

namespace {

const char *Get(const TEBOSHARE *share, const char *TEBOSHARE::*text, Place caller = Here()) {
  if (share && share->*text) return share->*text;
  TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line);
  return nullptr;
}

int GetBit(const TEBOSHARE *share, uint32_t bit, int *value, Place caller = Here()) {
  if (!share || !value) return LogInvalid("!share || !value", caller.file, caller.line), -1;
  *value = (share->status & bit) != 0;
  return 0;
}

int SetBit(TEBOSHARE *share, uint32_t bit, int value, Place caller = Here()) {
  if (!share) return LogInvalid("!share", caller.file, caller.line), -1;
  share->status = value == 1 ? share->status | bit : share->status & ~bit;
  return 0;
}

}  // namespace

const char *TLIBShareNameGet(const TEBOSHARE *share) { return Get(share, &TEBOSHARE::szName); }
const char *TLIBSharePathGet(const TEBOSHARE *share) { return Get(share, &TEBOSHARE::szPath); }
const char *TLIBShareDescriptionGet(const TEBOSHARE *share) { return Get(share, &TEBOSHARE::szComment); }
int TLIBShareDescriptionSet(TEBOSHARE *share, const char *comment) {
  if (!share || !comment) return RECORD(kErrBadParameter);
  const int length = TLIBCUnicodeUTF8StrCountChar(comment);
  if (length < 0) return -1;
  if (length > 64) return RECORD(kErrCommentTooLong);
  share->szComment = comment;
  return 0;
}

int TLIBSharePrivListGet(const TEBOSHARE *share, const char **deny, const char **readWrite, const char **readOnly) {
  if (!share || !deny || !readWrite || !readOnly) return RECORD(kErrBadParameter);
  *deny = share->szDeny;
  *readWrite = share->szReadWrite;
  *readOnly = share->szReadOnly;
  return 0;
}
int TLIBSharePrivListSet(TEBOSHARE *share, const char *deny, const char *readWrite, const char *readOnly) {
  if (!share || !deny || !readWrite || !readOnly) return RECORD(kErrBadParameter);
  share->szDeny = deny;
  share->szReadWrite = readWrite;
  share->szReadOnly = readOnly;
  return 0;
}

int TLIBShareAdvancePrivGet(const TEBOSHARE *share, int *ftpLimits) {
  if (INVALID(!share || !ftpLimits)) return -1;
  *ftpLimits = share->ftpLimits;
  return 0;
}
int TLIBShareAdvancePrivSet(TEBOSHARE *share, int ftpLimits) {
  if (INVALID(!share || ftpLimits < 0 || ftpLimits > 7)) return -1;
  share->ftpLimits = ftpLimits;
  return 0;
}

int TLIBShareBrowseableGet(const TEBOSHARE *share, int *browseable) {
  if (INVALID(!share || !browseable)) return -1;
  *browseable = share->browseable != 0;
  return 0;
}
int TLIBShareBrowseableSet(TEBOSHARE *share, int browseable) {
  if (INVALID(!share)) return -1;
  share->browseable = browseable != 0;
  return 0;
}

int TLIBShareIsEncryptedGet(const TEBOSHARE *share, int *locked) {
  int encrypted = 0;
  if (GetBit(share, SHARE_ENCRYPTED, &encrypted) < 0 || GetBit(share, SHARE_LOCKED, locked) < 0) return -1;
  *locked = *locked && encrypted;
  return 0;
}
int TLIBShareIsEncryptedSet(TEBOSHARE *share, int locked) {
  if (INVALID(!share)) return -1;
  if (locked && !(share->status & SHARE_ENCRYPTED)) return RECORD(kErrNotEncrypted);
  return SetBit(share, SHARE_LOCKED, locked);
}

int TLIBShareIsReadOnlyGet(const TEBOSHARE *share, int *readOnly) { return GetBit(share, SHARE_READ_ONLY, readOnly); }
int TLIBShareIsReadOnlySet(TEBOSHARE *share, int readOnly) { return SetBit(share, SHARE_READ_ONLY, readOnly != 0); }

int TLIBShareIsEncryptionGet(const TEBOSHARE *share, int *encrypted) {
  return GetBit(share, SHARE_ENCRYPTED, encrypted);
}
int TLIBShareIsEncryptionSet(TEBOSHARE *share, int encrypted) { return SetBit(share, SHARE_ENCRYPTED, encrypted); }
int TLIBShareIsAutoDecryptGet(const TEBOSHARE *share, int *enabled) {
  return GetBit(share, SHARE_AUTO_DECRYPT, enabled);
}
int TLIBShareIsAutoDecryptSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_AUTO_DECRYPT, enabled); }
int TLIBShareIsForbiddenGet(const TEBOSHARE *share, int *forbidden) {
  return GetBit(share, SHARE_FORBIDDEN, forbidden);
}
int TLIBShareIsForbiddenSet(TEBOSHARE *share, int forbidden) { return SetBit(share, SHARE_FORBIDDEN, forbidden); }
int TLIBShareIndexStatusGet(const TEBOSHARE *share, int *enabled) { return GetBit(share, SHARE_MEDIA_INDEX, enabled); }
int TLIBShareIndexStatusSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_MEDIA_INDEX, enabled); }
int TLIBShareFileIndexStatusGet(const TEBOSHARE *share, int *enabled) {
  return GetBit(share, SHARE_FILE_INDEX, enabled);
}
int TLIBShareFileIndexStatusSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_FILE_INDEX, enabled); }
int TLIBShareACLStatusGet(const TEBOSHARE *share, int *enabled) { return GetBit(share, SHARE_ACL, enabled); }
int TLIBShareACLStatusSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_ACL, enabled); }
int TLIBShareRecycleStatusGet(const TEBOSHARE *share, int *enabled) {
  return GetBit(share, SHARE_RECYCLE_BIN, enabled);
}
int TLIBShareRecycleStatusSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_RECYCLE_BIN, enabled); }
int TLIBShareRecycleAdminOnlyStatusGet(const TEBOSHARE *share, int *enabled) {
  return GetBit(share, SHARE_RECYCLE_ADMIN_ONLY, enabled);
}
int TLIBShareRecycleAdminOnlyStatusSet(TEBOSHARE *share, int enabled) {
  return SetBit(share, SHARE_RECYCLE_ADMIN_ONLY, enabled);
}
int TLIBShareHideUnreadableGet(const TEBOSHARE *share, int *enabled) {
  return GetBit(share, SHARE_HIDE_UNREADABLE, enabled);
}
int TLIBShareHideUnreadableSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_HIDE_UNREADABLE, enabled); }
int TLIBShareIsWinShareGet(const TEBOSHARE *share, int *enabled) { return GetBit(share, SHARE_WINDOWS, enabled); }
int TLIBShareIsWinShareSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_WINDOWS, enabled); }
int TLIBShareIsSkipSmbPermGet(const TEBOSHARE *share, int *enabled) { return GetBit(share, SHARE_SKIP_LISTS, enabled); }
int TLIBShareIsSkipSmbPermSet(TEBOSHARE *share, int enabled) { return SetBit(share, SHARE_SKIP_LISTS, enabled); }
int TLIBShareSnapshotBrowsingStatusGet(const TEBOSHARE *share, int *enabled) {
  return GetBit(share, SHARE_SNAPSHOTS, enabled);
}
int TLIBShareSnapshotBrowsingStatusSet(TEBOSHARE *share, int enabled) {
  return SetBit(share, SHARE_SNAPSHOTS, enabled);
}
