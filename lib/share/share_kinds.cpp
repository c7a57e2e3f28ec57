/*
 * Sorts shares by the volume that their folder is on and by their status bits. The tests that take
 * a name go through TestShare, which loads the share and hands its path to a test.
 * TEBOShareDBEnumTypeMatched joins place and encryption into one set of bits, by which listings
 * choose their shares.
 */
#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/usb.h>
#include <tebosdk/volume.h>

#include "common/kernel/mounts.h"
#include "share/share_internal.h"

namespace {

// The kind of a path's volume, a VOLUME_ constant; 0 for none.
int VolumeKind(const char *path) {
  VOLUME_PATH_INFO volume;
  return VolumePathParseEx(path, &volume) == 0 ? volume.type : 0;
}

// The path must be the volume's root itself: a share of a folder further down doesn't count.
bool IsWholeUsbVolume(const char *path) {
  VOLUME_PATH_INFO volume;
  return VolumePathParseEx(path, &volume) == 0 && volume.type == VOLUME_USB && strcmp(path, volume.root) == 0;
}
// Goes by the spelling of the path alone, without asking for the volume.
bool IsOnSataDisk(const char *path) { return std::string_view(path).starts_with("/volumeSATA"); }

// A share that can't be read gives 0, the same as one that fails the test.
template <class Test>
int TestShare(const char *name, const Test &test) {
  Share share;
  return TEBOShareGet(name, Out(share)) == 0 && test(share->szPath);
}

}  // namespace

int BlShareIIsUsbSection(const char *name) { return TestShare(name, IsWholeUsbVolume); }
int BlShareIIsSATASection(const char *name) { return TestShare(name, IsOnSataDisk); }
int TLIBIsGlusterShare(const TEBOSHARE *share) {
  return share && share->szPath && VolumeKind(share->szPath) == VOLUME_GLUSTER;
}

int TEBOShareIsInSharebin(const char *name) {
  return TestShare(name, [](const char *path) { return VolumeKind(path) == VOLUME_USB && strstr(path, kShareBin); });
}
int BlTLIBIsShareImageFs(const char *name) {
  return TestShare(name, [](const char *path) { return TEBOFSIsImageFS(TEBOGetFSType(path, 0)) == 1; });
}
int BlTLIBIsShareRemoteFs(const char *name) {
  return TestShare(name, [](const char *path) { return TEBOFSIsRemoteFS(TEBOGetFSType(path, 0)) == 1; });
}

int BlShareIsSDSection(const char *name) {
  const AsRoot root;
  return TestShare(name, [](const char *path) {
    // The mounts are read just for whole USB volumes; for others, and when reading fails, the
    // answer is no.
    const auto mounts = IsWholeUsbVolume(path) ? ReadMounts() : std::nullopt;
    if (!mounts) return false;
    // Searched from the end, because a later mount on the same path hides the earlier ones.
    const auto mount =
        std::find_if(mounts->rbegin(), mounts->rend(), [&](const Mount &each) { return each.path == path; });
    if (mount == mounts->rend()) return false;
    const std::string device = BaseName(mount->source);
    // The card reader is known by its disk, not the partition: "sdq1" is cut at the first digit to
    // "sdq". A name without digits stays whole.
    return TEBOUsbIsCardreader(device.substr(0, device.find_first_of("0123456789")).c_str()) > 0;
  });
}

// Returns 0 for a match and -1 for none, so callers must compare and not take it for a truth
// value. `types` is a set of bits from 1 to 0x30F.
int TEBOShareDBEnumTypeMatched(const TEBOSHARE *share, int types) {
  constexpr int kAllTypes = 0x30F;
  if (!share || !share->szPath || types < 1 || types > kAllTypes) return RECORD(kErrBadParameter);
  const uint32_t lock = share->status & (SHARE_ENCRYPTED | SHARE_LOCKED);
  // The lock bit without the encryption bit gives no type here.
  int type = lock == SHARE_ENCRYPTED                    ? SHARE_TYPE_UNLOCKED
             : lock == (SHARE_ENCRYPTED | SHARE_LOCKED) ? SHARE_TYPE_LOCKED
                                                        : 0;
  // The place is added to the type from encryption: an unlocked encrypted share on a whole USB
  // volume is found under both. An encrypted one on an internal volume has the encryption type
  // alone, and isn't found by asking for SHARE_TYPE_INTERNAL.
  if (IsWholeUsbVolume(share->szPath))
    type |= SHARE_TYPE_USB;
  else if (TLIBIsGlusterShare(share))
    type |= SHARE_TYPE_GLUSTER;
  else if (IsOnSataDisk(share->szPath))
    type |= SHARE_TYPE_SATA;
  else if (!type)
    type = SHARE_TYPE_INTERNAL;
  return type & types ? 0 : -1;
}

int TEBOShareIsNormalStatus(uint32_t status) {
  return !(status & (SHARE_LOCKED | SHARE_ENCRYPTED | SHARE_AUTO_DECRYPT | SHARE_FORBIDDEN));
}

int ShareStatusGet(uint32_t status, char *text, size_t size) {
  // The order matters: "normal" goes first, then what isn't encrypted. A share that is merely
  // forbidden is thus "other", and only encrypted ones get to the question of the lock.
  const char *name = TEBOShareIsNormalStatus(status) ? "normal"
                     : !(status & SHARE_ENCRYPTED)   ? "other"
                     : status & SHARE_LOCKED         ? "encrypt"
                                                     : "decrypt";
  CopyText(text, size, name);
  return 0;
}

uint32_t ShareDefaultStatusGet(const char *) { return 0; }

// 0 stands for a path on no known kind of volume, and for a null path, which is recorded as an
// error too.
int TLIBShareLocTypeGet(const char *path) {
  if (!path) return RECORD(kErrBadParameter), 0;
  switch (VolumeKind(path)) {
    case VOLUME_USB:
    case VOLUME_SATA:
      return strstr(path, kShareBin) ? SHARE_LOC_SHAREBIN : SHARE_LOC_EXTERNAL;
    case VOLUME_INTERNAL:
    case VOLUME_X:
      return SHARE_LOC_INTERNAL;
    case VOLUME_GLUSTER:
      return SHARE_LOC_GLUSTER;
    default:
      return 0;
  }
}
