#include "common/common.h"

#include <endian.h>
#include <sys/xattr.h>
#include <tebosdk/fs.h>

#include "ea/ea_internal.h"

namespace {

constexpr char kFlushTime[] = "user.tebo.filea.flushtime";
constexpr uint32_t kPrivateParts[] = {0x80444556, 0x80494E4F, 0x8053594E, 0x8053567E};
constexpr int kPrivateSlot = 16;

constexpr TEBOEAS_PART kMetadataParts[] = {{4, 154, 0},
                                           {8, 354, 16},
                                           {kFinderPart, 122, 32},
                                           {kFileInfoPart, 370, 4},
                                           {kPrivateParts[0], 374, 0},
                                           {kPrivateParts[1], 382, 0},
                                           {kPrivateParts[2], 390, 0},
                                           {kPrivateParts[3], 398, 0}};

int SlotOf(uint32_t id) {
  for (int i = 0; i < 4; i++)
    if (id == kPrivateParts[i]) return kPrivateSlot + i;
  return id < kPrivateSlot ? static_cast<int>(id) : 0;
}

uint32_t Number(const uint8_t *at) {
  uint32_t number;
  memcpy(&number, at, sizeof number);
  return be32toh(number);
}

bool IsSkipped(const char *path, int check) { return check == 1 && TEBOGetFSType(path, 1) != FS_EXT4; }

// 32 zero bytes when there is no resource file.
int ReadFinderInfo(const char *path, uint8_t *finderInfo) {
  memset(finderInfo, 0, sizeof(TEBOEAS_HEADER::finderInfo));
  const Fd file(TEBOEAOpen(EA_LAYOUT_FILE, path, EA_RESOURCE, O_RDONLY, 0));
  if (!file) return errno == ENOENT ? 0 : RECORD(kErrOpen);
  const AttributeStream stream(TEBOEASOpen(file.Get(), EAS_LOCK_READ));
  if (!stream) return -1;
  memcpy(finderInfo, stream->header.finderInfo, sizeof stream->header.finderInfo);
  return 0;
}

}  // namespace

int TEBOEAAdoubleRead(const void *image, int length, TEBOEA_ADOUBLE *adouble) {
  if (INVALID(!image || !adouble || length < 0 || length > static_cast<int>(sizeof adouble->image))) return -1;
  memcpy(adouble->image, image, static_cast<size_t>(length));
  const uint8_t *at = adouble->image;
  adouble->magic = Number(at);
  adouble->version = Number(at + 4);
  memcpy(adouble->filler, at + 8, sizeof adouble->filler);
  if (adouble->magic != kAppleDoubleMagic || adouble->version != kAppleDoubleVersion)
    return FAIL(kErrRead, "ad magic[%i] and ad version[%i] error", adouble->magic, adouble->version);
  const unsigned count = at[24] * 256U + at[25];
  if (26 + count * 12 > sizeof adouble->image) return RECORD(kErrBadParameter);
  for (at += 26; at < adouble->image + 26 + count * 12; at += 12) {
    const uint32_t id = Number(at), offset = Number(at + 4), size = Number(at + 8);
    const int slot = SlotOf(id);
    // A resource fork lies behind what the image shows.
    if (slot == 0 || offset >= sizeof adouble->image || (slot != kForkPart && size > sizeof adouble->image - offset))
      return FAIL(kErrBadParameter, "AdoubleEntriesParse: wrong eid: %u, off: %u, len: %u", id, offset, size);
    adouble->parts[slot].offset = offset;
    adouble->parts[slot].length = size;
  }
  return 0;
}

int TEBOEAFileEAAdoubleRead(const char *path, TEBOEA_ADOUBLE *adouble) {
  if (INVALID(!path || !adouble)) return -1;
  char image[kAppleMetadataSize];
  const ssize_t size = lgetxattr(path, kAppleMetadata, image, sizeof image);
  if (size < 0 && (errno == ENOENT || errno == ENODATA)) return 1;
  if (size < 0) return FAIL(kErrRead, "Error: getxattr path [%s] %s", path, strerror(errno));
  if (size != kAppleMetadataSize)
    return FAIL(kErrRead, "Read size(%zi) != AD_DATASZZ_EA(%i)", size, kAppleMetadataSize);
  if (TEBOEAAdoubleRead(image, kAppleMetadataSize, adouble) < 0) return FAILED("TEBOEAAdoubleRead failed");
  const unsigned count = adouble->image[24] * 256U + adouble->image[25];
  const bool complete = std::all_of(std::begin(kMetadataParts), std::end(kMetadataParts),
                                    [&](const auto &part) { return adouble->parts[SlotOf(part.id)].offset != 0; });
  if (count != std::size(kMetadataParts) || !complete)
    return FAIL(kErrRead, "Entry size[%u] != ADEID_NUM_EA[%zu] or ad_entry error", count, std::size(kMetadataParts));
  return 0;
}

int TEBOEAEADirAdoubleRead(const char *path, TEBOEA_ADOUBLE *adouble) {
  if (INVALID(!path || !adouble)) return -1;
  const EAPlace place = EAPlace::Stream(path, EA_RESOURCE);
  const Fd file = place.Open(O_RDONLY);
  if (!file && errno == ENOENT) return 1;
  if (!file) return FAIL(kErrOpen, "Error: open path [%s] %s", place.path.c_str(), strerror(errno));
  char image[kResourceHeadSize];
  errno = 0;
  if (!ReadAt(file.Get(), image, sizeof image, 0))
    return errno == 0 ? 1 : FAIL(kErrRead, "Error: read path [%s] %s", place.path.c_str(), strerror(errno));
  return TEBOEAAdoubleRead(image, sizeof image, adouble) < 0 ? FAILED("EAAdoubleRead failed") : 0;
}

int TEBOEAFileEAAdoubleFlush(const void *image, int length, const char *path) {
  if (INVALID(!image || !path || length < 0 || length > 1024)) return -1;
  if (lsetxattr(path, kAppleMetadata, image, static_cast<size_t>(length), 0) == 0) return 0;
  return RECORD(errno == EPERM ? kErrPermission : kErrWrite);
}

int TEBOEAEADirAdoubleFlush(const void *image, int length, const char *path) {
  if (INVALID(!image || !path || length < 0 || length > 1024)) return -1;
  const EAPlace place = EAPlace::Stream(path, EA_RESOURCE, true);
  const bool isNew = !place.Is(S_IFREG);
  const Fd file = place.Open(O_RDWR | O_CREAT);
  if (!file) return FAIL(kErrOpen, "Error open path [%s] %s", place.path.c_str(), strerror(errno));
  if (WriteAt(file.Get(), image, static_cast<size_t>(length), 0)) return 0;
  FAIL(kErrWrite, "Error: write path [%s] %s", place.path.c_str(), strerror(errno));
  if (isNew) place.Unlink();
  return -1;
}

int TEBOEAEADirFSFInfoWrite(const char *path, const void *finderInfo) {
  if (INVALID(!path || !finderInfo)) return -1;
  const Fd file(TEBOEAOpen(EA_LAYOUT_FILE, path, EA_RESOURCE, O_RDWR | O_CREAT, 0));
  if (!file) return RECORD(kErrOpen);
  const AttributeStream stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
  if (!stream) return -1;
  struct stat status;  // now that nobody else writes
  if (fstat(file.Get(), &status) != 0) return RECORD(kErrStat);
  memcpy(stream->header.finderInfo, finderInfo, sizeof stream->header.finderInfo);
  if (status.st_size > 0) return EASWriteFinderInfo(stream.get());
  TEBOEAS_HEADER head = stream->header;
  SwapAppleDouble(&head);
  if (WriteAt(file.Get(), &head, kForkAt, 0)) return 0;
  const int saved = errno;
  if (ftruncate(file.Get(), 0) == 0) EAPlace::Stream(path, EA_RESOURCE).Unlink();
  return errno = saved, RECORD(kErrWrite);
}

int TEBOEAFileEAFSFinfoEASync(const char *path, int check) {
  if (INVALID(!path)) return -1;
  if (IsSkipped(path, check)) return 0;
  uint8_t image[kAppleMetadataSize] = {};
  const uint32_t head[] = {htobe32(kAppleDoubleMagic), htobe32(kAppleDoubleVersion)};
  memcpy(image, head, sizeof head);
  image[25] = std::size(kMetadataParts);
  uint8_t *at = image + 26, *finderInfo = nullptr;
  for (const TEBOEAS_PART &part : kMetadataParts) {
    const uint32_t numbers[] = {htobe32(part.id), htobe32(part.offset), htobe32(part.length)};
    memcpy(at, numbers, sizeof numbers);
    at += sizeof numbers;
    if (part.id == kFinderPart) finderInfo = image + part.offset;
  }
  if (ReadFinderInfo(path, finderInfo) < 0 || TEBOEAFileEAAdoubleFlush(image, sizeof image, path) < 0) return -1;
  return TEBOEAFileEAWriteFlushTime(path, 0);
}

int TEBOEAFileEAWriteFlushTime(const char *path, int check) {
  if (INVALID(!path)) return -1;
  if (IsSkipped(path, check)) return 0;
  const auto now = static_cast<uint32_t>(time(nullptr));
  return lsetxattr(path, kFlushTime, &now, sizeof now, 0) == 0 ? 0 : RECORD(kErrCommand);
}

bool EAServersFinderInfo(const char *path, FinderInfo *info) {
  TEBOEA_ADOUBLE adouble = {};
  const auto &part = adouble.parts[kFinderPart];
  // Users can write it: one that is none, or is too short, has no Finder info.
  if (TEBOEAFileEAAdoubleRead(path, &adouble) != 0 || part.length < info->size()) return false;
  memcpy(info->data(), adouble.image + part.offset, info->size());
  return true;
}

int EAFinderInfoToEADir(const char *path, const char *target) {
  FinderInfo info;
  return EAServersFinderInfo(path, &info) ? TEBOEAEADirFSFInfoWrite(target, info.data()) : 0;
}
