#include "common/common.h"

#include "common/external_disks.h"
#include "common/tmp_files.h"
#include "usbcopy/usbcopy_internal.h"

namespace {

constexpr char kPublic[] = "public";

const CopyKeys *KeysOf(int kind, Place caller = Here()) {
  if (kind >= COPY_FROM_USB && kind <= COPY_FROM_CARD) return &kCopies[kind - 1];
  return FAIL_AT(caller, kErrBadParameter, "Bad parameter");
}

// A share's name as it is stored. 1; 0 when there is none; -1.
int StoredName(const char *name, std::string *stored) {
  const KeepRecord keep;
  Owned<TEBOSHARE, TEBOShareFree> share;
  if (TEBOShareGet(name, Out(share)) < 0) return TLIBCErrGet() == kErrNoSuchShare ? 0 : -1;
  *stored = share->szName;
  return 1;
}

// A source that is there can be copied to its new destination.
void WakeCopy(const CopyKeys &copy, const TEBOSHARE &share) {
  if (!OwnKeyValue(kApplying, copy.device)) {
    // It may be a camera, which is no disk; the hardware daemon has no light for one.
    Run({"/usr/tebo/bin/tebousbcam", "--detect"});
    return;
  }
  const std::string source = OwnKeyValue(kApplying, copy.path).value_or("");
  const auto sizes = source.empty() ? std::nullopt : CompareForCopy(source.c_str(), share.szPath);
  if (sizes && sizes->data < sizes->room) USBCOPYChangeHwevdLight(kCopyReady);
}

}  // namespace

int USBCopyCheckDefFolderExist(int kind, char *share, int size) {
  if (!KeysOf(kind)) return -1;
  if (!share || size < 1) return FAIL(kErrBadParameter, "Bad parameter");
  std::string name;
  const int exists = StoredName(kPublic, &name);
  if (exists > 0 && !CopyText(share, static_cast<size_t>(size), name)) return FAIL(kErrTooSmall, "Bad parameter");
  return exists;
}

int SetUSBCopyFolderToDefault(int kind) {
  char name[492];
  const int exists = USBCopyCheckDefFolderExist(kind, name, sizeof name);
  if (exists < 0) return FAILED("Failed to CheckUsbDefaultFolderExist");
  Owned<TEBOSHARE, TEBOShareFree> share;
  if (exists && TEBOShareGet(name, Out(share)) < 0) return FAILED("Failed to get share naming: %s", name);
  if (USBCopySetDestFolder(kind, share.get()) == 0) return 0;
  return FAILED("USBCopySetDestFolder(%s) fail", exists ? "SZK_USBCOPY_FOLDER_DEFAULT" : "SZK_EMPTY_FOLDER_DEFAULT");
}

int USBCopyGetDestFolder(int kind, char *share, int size) {
  const AsRoot root;
  const CopyKeys *copy = KeysOf(kind);
  if (!copy || INVALID(!share || size < 1)) return -1;
  char name[PATH_MAX];  // a cut one would be that of no share
  for (bool isSet = false;; isSet = true) {
    TLIBCErrSetEx(0, "", 0);
    const int length = TLIBCFileGetKeyValue(kSettings, copy->folder, name, sizeof name, 0);
    if (length < 0) return FAILED("Failed to get destination folder of USB device copy");
    const bool isNowhere = length == 0 && TLIBCErrGet() != kErrKeyAbsent;  // it was chosen so
    std::string stored;
    if (isNowhere || (length > 0 && StoredName(name, &stored) != 0))
      return CopyText(share, static_cast<size_t>(size), name) ? 0 : RECORD(kErrTooSmall);
    // Never chosen, or the share is gone.
    if (isSet || SetUSBCopyFolderToDefault(kind) < 0)
      return FAILED("Failed to set destination folder of USB device copy");
  }
}

int USBCopySetDestFolder(int kind, const TEBOSHARE *share) {
  const AsRoot root;
  const CopyKeys *copy = KeysOf(kind);
  if (!copy) return -1;
  {
    const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return FAIL(kErrLock, "Failed to lock teboinfo");
    if (SetSetting(copy->folder, share ? share->szName : "") < 0) return -1;
  }
  if (share)
    WakeCopy(*copy, *share);
  else if (!IsAnyCopyReady())
    USBCOPYChangeHwevdLight(kCopyNotReady);
  return 0;
}

int USBCopyResetShareFolder(int kind, const char *share, const char *destination) {
  if (!KeysOf(kind)) return -1;
  if (!share || !destination) return FAIL(kErrBadParameter, "Bad parameter");
  if (strcasecmp(share, destination) != 0) return 0;
  if (strcasecmp(share, kPublic) != 0) return SetUSBCopyFolderToDefault(kind) < 0 ? -1 : 1;
  return USBCopySetDestFolder(kind, nullptr) < 0 ? FAILED("USBCopySetDestFolder(SZK_EMPTY_FOLDER_DEFAULT) fail") : 1;
}
