/*
 * Tells where each file system keeps metadata, and carries a file's lock from one such home to
 * another. TEBOEACopyLock() finds both homes, reads the lock with IsLocked() and writes it with
 * SetLocked(). On AppleDouble and kItself homes the lock is the lack of write bits; on streams and
 * ext4 it is a kernel attribute and a bit in the Apple file server's image.
 */
#include "common/common.h"

#include <sys/syscall.h>
#include <tebosdk/fs.h>

#include "common/kernel/appliance_kernel.h"
#include "ea/ea_internal.h"

namespace {

constexpr mode_t kWriteBits = 0222;
// Any of the three bits counts as locked when read, but SetLocked() changes only kLock.
constexpr unsigned kLockBits = 0x0020 | 0x0080 | 0x0100, kLock = 0x0100, kLockedAttribute = 0x20;
constexpr int kSetLocked = 0x20A, kClearLocked = 0x209, kSetArchive = 0x202;

// The attribute word that the Apple file server keeps; none when the image has none.
uint8_t *AttributeWord(TEBOEA_ADOUBLE *adouble) {
  // The word is the third and fourth byte of its part: with offset 100 it is at 102 and 103, and
  // the image must have 104 bytes. A cleared structure has offset 0, so no word.
  const uint64_t offset = adouble->parts[kFileInfoPart].offset;
  return offset == 0 || offset + 4 > sizeof adouble->image ? nullptr : adouble->image + offset + 2;
}

int ReadImage(const char *path, EAHome home, TEBOEA_ADOUBLE *adouble) {
  return home == EAHome::kExt4 ? TEBOEAFileEAAdoubleRead(path, adouble) : TEBOEAEADirAdoubleRead(path, adouble);
}

// 1, 0, or -1 when it can't be told.
int IsLocked(const char *path, EAHome home) {
  TLIBCSTAT status = {};
  if (TLIBCFileStat(path, 3, &status) != 0) return -1;
  // Locked means that nobody may write: 0444 is, 0644 isn't.
  if (home == EAHome::kAppleDouble || home == EAHome::kItself) return !(status.mode & kWriteBits);
  if (status.attributes & kLockedAttribute) return 1;
  TEBOEA_ADOUBLE adouble = {};
  if (ReadImage(path, home, &adouble) < 0) return -1;
  const uint8_t *word = AttributeWord(&adouble);
  // The high byte comes first: 0x01 and 0x00 make 0x0100, which is locked. Without a word it
  // isn't.
  return word && (word[0] * 256U + word[1]) & kLockBits;
}

int SetLocked(const char *path, EAHome home, bool locked) {
  if (home == EAHome::kAppleDouble || home == EAHome::kItself) return EASetLocked(path, locked);
  EASetAttribute(path, locked ? kSetLocked : kClearLocked);
  TEBOEA_ADOUBLE adouble = {};
  const int result = ReadImage(path, home, &adouble);
  uint8_t *word = AttributeWord(&adouble);
  // No image, or none with the word, is no failure: there is nothing to change.
  if (result != 0 || !word) return result < 0 ? -1 : 0;
  // kLock >> 8 is 1, so locking makes 0x20 into 0x21, and unlocking the reverse. The other bits
  // stay.
  word[0] = static_cast<uint8_t>((word[0] & ~(kLock >> 8)) | (locked ? kLock >> 8 : 0));
  return home == EAHome::kExt4 ? TEBOEAFileEAAdoubleFlush(adouble.image, kAppleMetadataSize, path)
                               : TEBOEAEADirAdoubleFlush(adouble.image, kResourceHeadSize, path);
}

}  // namespace

EAHome EAHomeOf(int fileSystemType) {
  switch (fileSystemType) {
    case FS_VFAT:
    case FS_NTFS:
      return EAHome::kAppleDouble;
    case FS_HFSPLUS:
      return EAHome::kItself;
    case FS_EXT3:
    case FS_BTRFS:
    case FS_CIFS:
    case FS_GLUSTERFS:
      return EAHome::kStreams;
    case FS_EXT4:
      return EAHome::kExt4;
    default:
      // FS_GVFS ends here too; callers make it kStreams when the source has stream files.
      return EAHome::kNowhere;
  }
}

int EATypeOf(const char *path, bool ofFolder, Place caller) {
  const std::string folder = EAFilePath(path).folder;
  if (ofFolder && folder.empty())
    return FAIL_AT(caller, kErrBadParameter, "Failed to strrchr '/' of %s, reason=%m.", path);
  const int type = TEBOGetFSType(ofFolder ? folder.c_str() : path, 1);
  if (type < 0 && errno == 0) return FS_OTHER;  // such as exFAT
  return type < 0 ? FAIL_AT(caller, kErrCommand, "Failed to get fs type of %s.", path) : type;
}

int EASetSmbArchive(const char *path) {
  // O_NONBLOCK keeps a FIFO without a writer from blocking the open.
  const Fd file(path ? open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC) : -1);
  if (!file) return -1;
  return IsApplianceKernel() ? fcntl(file.Get(), kSetArchive) : 0;
}

void EASetAttribute(const char *path, int command) {
  constexpr long kFileAttribute = 443;  // today another call has this number
  if (IsApplianceKernel()) syscall(kFileAttribute, path, command);
}

int EASetLocked(const char *path, bool locked) {
  // O_PATH needs no right to read the file. fchmod() refuses such a descriptor, so chmod() goes
  // through /proc, to the very file that was examined.
  const Fd file = Open(path, O_PATH | O_NOFOLLOW);
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0) return RECORD(kErrStat);
  const mode_t mode = status.st_mode & 07777;
  // Links, and files already as wanted, are left alone. Locking turns 0664 into 0444; unlocking
  // that gives 0644, as only the owner's bit returns.
  if (S_ISLNK(status.st_mode) || !(mode & kWriteBits) == locked) return 0;
  const std::string self = Format("/proc/self/fd/%d", file.Get());
  return chmod(self.c_str(), locked ? mode & ~kWriteBits : mode | S_IWUSR) == 0 ? 0 : RECORD(kErrCommand);
}

int TEBOEACopyLock(const char *source, const char *destination, int sourceType, int destinationType) {
  if (INVALID(!source || !*source || !destination || !*destination)) return -1;
  if (!TLIBCFileExist(source)) return 0;
  const int fromType = sourceType < 0 ? EATypeOf(source, false) : sourceType;
  // After a failure with the source the destination isn't looked up.
  const int toType = fromType < 0 || destinationType >= 0 ? destinationType : EATypeOf(destination, true);
  if (fromType < 0 || toType < 0) return -1;
  const EAHome from = EAHomeOf(fromType);
  EAHome to = EAHomeOf(toType);
  if (from == EAHome::kNowhere) return -2;
  if (toType == FS_GVFS && (from == EAHome::kStreams || from == EAHome::kExt4)) to = EAHome::kStreams;
  if (to == EAHome::kNowhere) return 0;
  const int locked = IsLocked(source, from);
  // An unlocked source also unlocks the destination.
  if (locked >= 0 && SetLocked(destination, to, locked == 1) >= 0) return 0;
  return FAILED_BY("EACopy lock fail: from [%s] to [%s] %m", source, destination);
}
