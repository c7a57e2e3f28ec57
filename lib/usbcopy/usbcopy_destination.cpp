#include "common/common.h"

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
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

// The share that copies go to, "" for none; nothing while nobody has chosen.
using Choice = std::optional<std::string>;

bool IsSame(const Choice &one, const Choice &other) {
  return one && other ? strcasecmp(one->c_str(), other->c_str()) == 0 : one.has_value() == other.has_value();
}

std::optional<Choice> ReadChoice(const CopyKeys &copy) {
  char name[PATH_MAX];  // a cut one would be that of no share
  TLIBCErrSetEx(0, "", 0);
  if (TLIBCFileGetKeyValue(kSettings, copy.folder, name, sizeof name, 0) < 0) return std::nullopt;
  return TLIBCErrGet() == kErrKeyAbsent ? Choice() : Choice(name);
}

// 1; 0 when somebody has chosen another one since `seen` was read, which stays then; -1.
int Choose(const CopyKeys &copy, const TEBOSHARE *share, const Choice *seen) {
  const AsRoot root;
  {
    const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return FAIL(kErrLock, "Failed to lock teboinfo");
    const auto now = seen ? ReadChoice(copy) : std::nullopt;
    if (seen && !now) return FAILED("Failed to get destination folder of USB device copy");
    if (seen && !IsSame(*now, *seen)) return 0;
    if (SetSetting(copy.folder, share ? share->szName : "") < 0) return -1;
  }
  if (share)
    WakeCopy(copy, *share);
  else if (!IsAnyCopyReady())
    USBCOPYChangeHwevdLight(kCopyNotReady);
  return 1;
}

int ChooseDefault(int kind, const Choice *seen) {
  char name[492];
  const int exists = USBCopyCheckDefFolderExist(kind, name, sizeof name);
  if (exists < 0) return FAILED("Failed to CheckUsbDefaultFolderExist");
  Owned<TEBOSHARE, TEBOShareFree> share;
  if (exists && TEBOShareGet(name, Out(share)) < 0) return FAILED("Failed to get share naming: %s", name);
  const int result = Choose(*KeysOf(kind), share.get(), seen);
  if (result >= 0) return result;
  return FAILED("USBCopySetDestFolder(%s) fail", exists ? "SZK_USBCOPY_FOLDER_DEFAULT" : "SZK_EMPTY_FOLDER_DEFAULT");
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

int SetUSBCopyFolderToDefault(int kind) { return ChooseDefault(kind, nullptr) < 0 ? -1 : 0; }

int USBCopyGetDestFolder(int kind, char *share, int size) {
  const AsRoot root;
  const CopyKeys *copy = KeysOf(kind);
  if (!copy || INVALID(!share || size < 1)) return -1;
  for (bool isSet = false;; isSet = true) {
    const auto choice = ReadChoice(*copy);
    if (!choice) return FAILED("Failed to get destination folder of USB device copy");
    std::string stored;
    if (*choice && ((*choice)->empty() || StoredName((*choice)->c_str(), &stored) != 0))
      return CopyText(share, static_cast<size_t>(size), **choice) ? 0 : RECORD(kErrTooSmall);
    // Never chosen, or the share is gone.
    if (isSet || ChooseDefault(kind, &*choice) < 0)
      return FAILED("Failed to set destination folder of USB device copy");
  }
}

int USBCopySetDestFolder(int kind, const TEBOSHARE *share) {
  const CopyKeys *copy = KeysOf(kind);
  return copy && Choose(*copy, share, nullptr) >= 0 ? 0 : -1;
}

int USBCopyResetShareFolder(int kind, const char *share, const char *destination) {
  if (!KeysOf(kind)) return -1;
  if (!share || !destination) return FAIL(kErrBadParameter, "Bad parameter");
  if (strcasecmp(share, destination) != 0) return 0;
  const Choice seen(destination);
  if (strcasecmp(share, kPublic) != 0) return ChooseDefault(kind, &seen);
  const int result = Choose(*KeysOf(kind), nullptr, &seen);
  return result < 0 ? FAILED("USBCopySetDestFolder(SZK_EMPTY_FOLDER_DEFAULT) fail") : result;
}
