#include "common/common.h"

#include <endian.h>

#include "base/deadline.h"
#include "base/lock_file.h"
#include "ea/ea_internal.h"

namespace {

constexpr uint32_t kAttributeMagic = 0x41545452;  // "ATTR"
constexpr size_t kRecordSize = 11;                // of an attribute, without its name
constexpr int kMostParts = 13;

int Lock(int fd, int type) {
  struct flock whole = {};
  whole.l_type = static_cast<short>(type == EAS_LOCK_READ ? F_RDLCK : type == EAS_LOCK_WRITE ? F_WRLCK : F_UNLCK);
  return fcntl(fd, F_SETLK, &whole) == 0 ? 0 : RECORD(kErrLock);
}

// The records come from files that any client can write: nothing there may point out of the file.
int ReadEntries(TEBOEAS *stream, uint64_t size) {
  if (TEBOEASAllocEntry(stream, stream->header.count) < 0) return -1;
  uint64_t at = sizeof(TEBOEAS_HEADER), values = 0;
  for (int i = 0; i < stream->header.count; i++) {
    struct {
      uint32_t offset, length;
      uint16_t flags;
      uint8_t nameLength;
      char name[256];
    } __attribute__((packed)) record = {};
    if (!ReadAt(stream->fd, &record, kRecordSize, at) ||
        !ReadAt(stream->fd, record.name, record.nameLength, at + kRecordSize))
      return RECORD(kErrRead);
    TEBOEAS_ENTRY &entry = stream->entries[i];
    entry = {be32toh(record.offset), be32toh(record.length), be16toh(record.flags), 0, strdup(record.name)};
    if (!entry.name) return RECORD(kErrNoMemory);
    entry.nameLength = static_cast<uint8_t>(strlen(entry.name) + 1);
    values += entry.length;
    if (record.nameLength == 0 || uint64_t{entry.offset} + entry.length > size || values > size)
      return RECORD(kErrRead);
    at += (kRecordSize + record.nameLength + 3) & ~size_t{3};
  }
  return 0;
}

int ReadHeader(TEBOEAS *stream, uint64_t size) {
  const auto parts = ReadAppleDoubleParts(stream->fd);
  if (!parts) return -1;
  TEBOEAS_HEADER &header = stream->header;
  const TEBOEAS_PART finder = parts->Find(kFinderPart), fork = parts->Find(kForkPart);
  if (finder.offset == 0 || uint64_t{fork.offset} + fork.length > size) return RECORD(kErrRead);
  if (!ReadAt(stream->fd, header.finderInfo, sizeof header.finderInfo, finder.offset)) return RECORD(kErrRead);
  if (finder.length > sizeof header.finderInfo) {
    TEBOEAS_HEADER read;
    if (!ReadAt(stream->fd, &read, sizeof read, 0)) return RECORD(kErrRead);
    SwapAppleDouble(&read);
    if (read.attributeMagic == kAttributeMagic) {
      memcpy(read.finderInfo, header.finderInfo, sizeof header.finderInfo);
      header = read;
    }
  }
  header.finder = finder;
  header.fork = fork;
  return ReadEntries(stream, size);
}

void Clear(TEBOEAS *stream) {
  for (int i = 0; i < stream->slots; i++) free(stream->entries[i].name);
  free(std::exchange(stream->entries, nullptr));
  stream->slots = 0;
  stream->header = NewAppleDouble();
}

}  // namespace

TEBOEAS_PART AppleDoubleParts::Find(uint32_t id) const {
  for (const TEBOEAS_PART &part : list)
    if (part.id == id) return part;
  return {};
}

std::optional<AppleDoubleParts> ReadAppleDoubleParts(int fd, Place caller) {
  struct {
    uint32_t magic, version;
    char filler[16];
    uint16_t count;
    TEBOEAS_PART parts[kMostParts];
  } __attribute__((packed)) head;
  const auto failed = [&](int code) { return TLIBCErrSetEx(code, caller.file, caller.line), std::nullopt; };
  if (!ReadAt(fd, &head, offsetof(TEBOEAS_HEADER, finder), 0)) return failed(kErrRead);
  const int count = be16toh(head.count);
  if (count > kMostParts) return failed(kErrBadParameter);
  if (!ReadAt(fd, head.parts, static_cast<size_t>(count) * sizeof(TEBOEAS_PART), offsetof(TEBOEAS_HEADER, finder)))
    return failed(kErrRead);
  AppleDoubleParts parts = {be32toh(head.magic), be32toh(head.version), {}};
  for (int i = 0; i < count; i++)
    parts.list.push_back({be32toh(head.parts[i].id), be32toh(head.parts[i].offset), be32toh(head.parts[i].length)});
  return parts;
}

bool ReadAt(int fd, void *buffer, size_t size, uint64_t offset) {
  for (size_t done = 0; done < size;) {
    const ssize_t count = pread(fd, static_cast<char *>(buffer) + done, size - done, static_cast<off_t>(offset + done));
    if (count == 0 || (count < 0 && errno != EINTR)) return false;
    if (count > 0) done += static_cast<size_t>(count);
  }
  return true;
}

bool WriteAt(int fd, const void *data, size_t size, uint64_t offset) {
  for (size_t done = 0; done < size;) {
    const auto *rest = static_cast<const char *>(data) + done;
    const ssize_t count = pwrite(fd, rest, size - done, static_cast<off_t>(offset + done));
    if (count < 0 && errno != EINTR) return false;
    if (count > 0) done += static_cast<size_t>(count);
  }
  return true;
}

TEBOEAS_HEADER NewAppleDouble() {
  TEBOEAS_HEADER header = {};
  header.magic = kAppleDoubleMagic;
  header.version = kAppleDoubleVersion;
  memcpy(header.filler, "Mac OS X        ", sizeof header.filler);
  header.parts = 2;
  header.finder = {kFinderPart, kFinderInfoAt, sizeof header.finderInfo};
  header.fork = {kForkPart, kForkAt, 0};
  header.attributeMagic = kAttributeMagic;
  header.totalSize = header.dataStart = sizeof header;
  return header;
}

void SwapAppleDouble(TEBOEAS_HEADER *header) {
  header->magic = htobe32(header->magic);
  header->version = htobe32(header->version);
  header->parts = htobe16(header->parts);
  for (TEBOEAS_PART *part : {&header->finder, &header->fork})
    *part = {htobe32(part->id), htobe32(part->offset), htobe32(part->length)};
  header->attributeMagic = htobe32(header->attributeMagic);
  header->debugTag = htobe32(header->debugTag);
  header->totalSize = htobe32(header->totalSize);
  header->dataStart = htobe32(header->dataStart);
  header->dataLength = htobe32(header->dataLength);
  header->flags = htobe16(header->flags);
  header->count = htobe16(header->count);
}

TEBOEAS *TEBOEASOpen(int fd, int lock) {
  if (INVALID(fd < 0)) return nullptr;
  AttributeStream stream(static_cast<TEBOEAS *>(calloc(1, sizeof(TEBOEAS))));
  if (!stream) return RECORD(kErrNoMemory);
  stream->fd = fd;
  stream->lock = EAS_LOCK_NONE;
  return TEBOEASLockSet(stream.get(), lock) < 0 || EASLoad(stream.get()) < 0 ? nullptr : stream.release();
}

bool EAKeepStill(const Fd &stream) {
  for (Deadline end(2); !SetLock(stream, F_RDLCK);) {
    if (errno != EAGAIN && errno != EACCES) return true;  // some file systems have no locks
    if (!end.Sleep()) return false;
  }
  return true;
}

bool EAIsEmpty(int fd) {
  char head[offsetof(TEBOEAS_HEADER, finder)];
  struct stat status;
  return (fstat(fd, &status) == 0 && status.st_size == 0) ||
         (ReadAt(fd, head, sizeof head, 0) && std::all_of(head, std::end(head), [](char each) { return each == 0; }));
}

int EASLoad(TEBOEAS *stream) {
  Clear(stream);
  const bool isNew = EAIsEmpty(stream->fd) && (stream->lock != EAS_LOCK_WRITE || ftruncate(stream->fd, 0) == 0);
  struct stat status;
  int result = fstat(stream->fd, &status) == 0 ? 0 : RECORD(kErrRead);
  if (result == 0) result = isNew ? TEBOEASAllocEntry(stream, 0) : ReadHeader(stream, uint64_t(status.st_size));
  if (result < 0) Clear(stream);
  return result;
}

int TEBOEASClose(TEBOEAS *stream) {
  if (INVALID(!stream)) return -1;
  Clear(stream);
  const int result = stream->lock == EAS_LOCK_NONE ? 0 : Lock(stream->fd, EAS_LOCK_NONE);
  free(stream);
  return result;
}

int TEBOEASLockSet(TEBOEAS *stream, int lock) {
  if (INVALID(!stream || stream->fd < 0 || lock < EAS_LOCK_READ || lock > EAS_LOCK_NONE)) return -1;
  if (Lock(stream->fd, lock) < 0) return -1;
  stream->lock = lock;
  return 0;
}

int TEBOEASLockGet(TEBOEAS *stream, struct flock *lock) {
  if (INVALID(!stream || !lock)) return -1;
  return fcntl(stream->fd, F_GETLK, lock) == 0 ? 0 : RECORD(kErrCommand);
}

int TEBOEASEntryNumGet(int fd) {
  const AttributeStream stream(TEBOEASOpen(fd, EAS_LOCK_READ));
  return stream ? stream->header.count : -1;
}
