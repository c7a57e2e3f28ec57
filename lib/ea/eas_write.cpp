#include "common/common.h"

#include <endian.h>

#include <set>

#include "ea/ea_internal.h"

namespace {

constexpr size_t kLongestName = 255;  // with its end
constexpr int kSlotsAtOnce = 5;
constexpr uint64_t kPage = 4096;

size_t RecordSize(const TEBOEAS_ENTRY &entry) { return (entry.nameLength + size_t{14}) & ~size_t{3}; }

uint64_t SizeOfValues(const TEBOEAS &stream) {
  uint64_t size = 0;
  for (int i = 0; i < stream.header.count; i++) size += stream.entries[i].length;
  return size;
}

void PlaceValues(TEBOEAS *stream, uint64_t at) {
  stream->header.dataStart = static_cast<uint32_t>(at);
  for (int i = 0; i < stream->header.count; i++) {
    stream->entries[i].offset = static_cast<uint32_t>(at);
    at += stream->entries[i].length;
  }
}

// Gives each value its place: behind the table, in its order.
int Arrange(TEBOEAS *stream) {
  uint64_t start = sizeof(TEBOEAS_HEADER);
  for (int i = 0; i < stream->header.count; i++) start += RecordSize(stream->entries[i]);
  const uint64_t size = SizeOfValues(*stream);
  if (start + size + stream->header.fork.length > INT32_MAX) return errno = EFBIG, RECORD(kErrWrite);
  stream->header.dataLength = static_cast<uint32_t>(size);
  PlaceValues(stream, start);
  return 0;
}

// The head and the table as they stand in the file; the fork follows the values, or lies at another place for a while.
std::string MakeHead(TEBOEAS *stream, uint64_t forkAt = 0) {
  TEBOEAS_HEADER &header = stream->header;
  header.parts = 2;
  header.totalSize = header.dataStart + header.dataLength;
  header.finder = {kFinderPart, kFinderInfoAt, header.totalSize - kFinderInfoAt};
  header.fork = {kForkPart, header.totalSize, header.fork.length};
  TEBOEAS_HEADER head = header;
  if (forkAt) head.fork.offset = static_cast<uint32_t>(forkAt);
  SwapAppleDouble(&head);
  std::string text(reinterpret_cast<const char *>(&head), sizeof head);
  for (int i = 0; i < header.count; i++) {
    const TEBOEAS_ENTRY &entry = stream->entries[i];
    const struct {
      uint32_t offset, length;
      uint16_t flags;
      uint8_t nameLength;
    } __attribute__((packed))
    record = {htobe32(entry.offset), htobe32(entry.length), htobe16(entry.flags), entry.nameLength};
    const size_t end = text.size() + RecordSize(entry);
    text.append(reinterpret_cast<const char *>(&record), sizeof record).append(entry.name, entry.nameLength);
    text.resize(end);
  }
  return text;
}

bool WriteHead(TEBOEAS *stream, uint64_t forkAt) {
  const std::string head = MakeHead(stream, forkAt);
  return WriteAt(stream->fd, head.data(), head.size(), 0);
}

// A stream of one block, which the disk gets as a whole. The file's size gets there by itself: it grows before that, and shrinks
// after it.
int StoreBlock(TEBOEAS *stream, const char *values, uint64_t old) {
  const int fd = stream->fd;
  const TEBOEAS_PART fork = stream->header.fork;
  std::string block = MakeHead(stream).append(values, stream->header.dataLength);
  const size_t end = block.size();
  block.resize(end + fork.length);
  const bool grows = old > 0 && block.size() > old;
  if (!ReadAt(fd, &block[end], fork.length, fork.offset) ||
      (grows && (ftruncate(fd, static_cast<off_t>(block.size())) != 0 || fdatasync(fd) != 0)) ||
      !WriteAt(fd, block.data(), block.size(), 0) || fdatasync(fd) != 0)
    return RECORD(EAWriteError());
  if (block.size() < old && ftruncate(fd, static_cast<off_t>(block.size())) != 0)
    LOG(LOG_WARNING, "A stream stays larger than it need be. %m");
  return 0;
}

// Puts a changed stream into its file. Whoever is killed, loses the power, or has no room left, leaves the old attributes or the
// new ones: these are first written behind all that is there, with the fork if that has to move, and then to their place. The
// head always tells where all of it is whole, and each step is on the disk before the next one relies on it.
int Store(TEBOEAS *stream, const char *values) {
  const int fd = stream->fd;
  const uint64_t start = stream->header.dataStart, size = stream->header.dataLength, end = start + size;
  const uint64_t length = stream->header.fork.length;
  uint64_t fork = stream->header.fork.offset;
  const bool moves = length > 0 && fork != end;
  struct stat status;
  if (fstat(fd, &status) != 0) return RECORD(kErrStat);
  const auto old = static_cast<uint64_t>(status.st_size), behind = std::max(old, end + length);
  if (end + length <= std::min(kPage, static_cast<uint64_t>(status.st_blksize))) return StoreBlock(stream, values, old);
  if (behind + size + length > UINT32_MAX) return errno = EFBIG, RECORD(kErrWrite);
  const std::string room(behind - old, '\0');  // no hole: what goes there must find its place
  bool written = WriteAt(fd, room.data(), room.size(), old) && WriteAt(fd, values, size, behind);
  if (written && moves && fork < end + length) {
    written = EACopyPart(fd, fork, length, fd, behind + size) == 0;
    fork = behind + size;
  }
  // Where each change takes new room, as on btrfs, a head of several pages may be written in part: there must be enough to take
  // that back.
  std::string head(std::min(start, old), '\0');
  const std::string spare(start > kPage ? start + kPage : 0, '\0');
  const uint64_t all = fork == behind + size ? fork + length : behind + size;
  written = written && fdatasync(fd) == 0 && ReadAt(fd, head.data(), head.size(), 0) &&
            WriteAt(fd, spare.data(), spare.size(), all);
  PlaceValues(stream, behind);
  if (!written || !WriteHead(stream, moves ? fork : end)) {
    const int error = errno;
    if (ftruncate(fd, status.st_size) != 0 || (written && !WriteAt(fd, head.data(), head.size(), 0)))
      LOG(LOG_ERR, "Failed to take back the change of a stream. %m");
    return errno = error, RECORD(EAWriteError());
  }
  PlaceValues(stream, start);
  if (!spare.empty() && ftruncate(fd, static_cast<off_t>(all)) != 0) LOG(LOG_ERR, "Failed to give room back. %m");
  if (TEBOEASFlush(stream) < 0) return -1;
  if (!WriteAt(fd, values, size, start) || (moves && EACopyPart(fd, fork, length, fd, end) < 0) || fdatasync(fd) != 0 ||
      !WriteHead(stream, end) || fdatasync(fd) != 0 || ftruncate(fd, static_cast<off_t>(end + length)) != 0) {
    LOG(LOG_WARNING, "A stream stays larger than it need be. %m");  // all is in it
    return EASLoad(stream);
  }
  return 0;
}

// Gives a value another length and, from `offset` on, new content. It becomes the last one.
int Change(TEBOEAS *stream, int index, uint64_t length, const void *data, size_t size, size_t offset) {
  const uint64_t others = SizeOfValues(*stream) - stream->entries[index].length;
  const uint64_t room = others + std::max<uint64_t>(length, stream->entries[index].length);
  const Heap<char> values = EARoomFor(room);
  if (!values) return -1;
  if (TEBOEASUpdateEntry(stream, index, values.get(), static_cast<size_t>(room), 0) < 0) return -1;
  stream->entries[stream->header.count - 1].length = static_cast<uint32_t>(length);
  if (size > 0) memcpy(values.get() + others + offset, data, size);
  return Arrange(stream) < 0 ? -1 : Store(stream, values.get());
}

int AddEntry(TEBOEAS *stream, const char *name) {
  const int index = stream->header.count;
  if (index == UINT16_MAX) return errno = EFBIG, RECORD(kErrWrite);
  if (index == stream->slots && TEBOEASAllocEntry(stream, kSlotsAtOnce) < 0) return -1;
  char *own = strdup(name);
  if (!own) return RECORD(kErrNoMemory);
  stream->entries[index] = {0, 0, 0, static_cast<uint8_t>(strlen(name) + 1), own};
  stream->header.count++;
  return index;
}

// The result of a change: after a failed one the handle tells again what is in the file, or changes nothing any more.
int Changed(TEBOEAS *stream, int result) {
  if (result >= 0) return result;
  const int error = errno;
  const KeepRecord record;
  if (EASLoad(stream) < 0) TEBOEASLockSet(stream, EAS_LOCK_NONE);
  return errno = error, result;
}

bool MayChange(const TEBOEAS *stream) { return stream->lock == EAS_LOCK_WRITE; }

}  // namespace

Heap<char> EARoomFor(uint64_t size) {
  // A file without contents can tell of gigabytes: the system would end the caller.
  constexpr uint64_t kMost = 256 << 20;
  Heap<char> room(size > kMost ? nullptr : static_cast<char *>(calloc(static_cast<size_t>(size) + 1, 1)));
  if (!room) RECORD(kErrNoMemory);
  return room;
}

int TEBOEASAllocEntry(TEBOEAS *stream, int slots) {
  if (INVALID(!stream || slots < 0)) return -1;
  const int more = slots == 0 ? kSlotsAtOnce : slots;
  auto *entries = static_cast<TEBOEAS_ENTRY *>(reallocarray(
      stream->entries, static_cast<size_t>(stream->slots) + static_cast<size_t>(more), sizeof(TEBOEAS_ENTRY)));
  if (!entries) return RECORD(kErrNoMemory);
  std::fill_n(entries + stream->slots, more, TEBOEAS_ENTRY{});
  stream->entries = entries;
  stream->slots += more;
  return 0;
}

int TEBOEASWriteHeader(TEBOEAS *stream) {
  if (INVALID(!stream)) return -1;
  const std::string head = MakeHead(stream);
  if (!WriteAt(stream->fd, head.data(), head.size(), 0)) return RECORD(kErrWrite);
  return lseek(stream->fd, stream->header.dataStart, SEEK_SET) < 0 ? RECORD(kErrRead) : 0;
}

int TEBOEASUpdateEntry(TEBOEAS *stream, int index, void *buffer, size_t size, int drop) {
  if (INVALID(!stream || !buffer || index < 0 || index >= stream->header.count)) return -1;
  TEBOEAS_ENTRY *entries = stream->entries, *last = entries + stream->header.count - 1;
  if (size < SizeOfValues(*stream) - (drop ? entries[index].length : 0)) return RECORD(kErrFailure);
  std::rotate(entries + index, entries + index + 1, last + 1);
  char *value = static_cast<char *>(buffer);
  for (TEBOEAS_ENTRY *entry = entries; entry <= last; entry++) {
    if (drop && entry == last) break;
    if (!ReadAt(stream->fd, value, entry->length, entry->offset)) return RECORD(kErrRead);
    value += entry->length;
  }
  if (drop) {
    free(last->name);
    *last = {};
    stream->header.count--;
  }
  return Arrange(stream);
}

int TEBOEASWrite(TEBOEAS *stream, const char *name, const void *data, size_t size, size_t offset, int flags) {
  if (INVALID(!stream || !name || strlen(name) >= kLongestName || (!data && size > 0))) return -1;
  if (!MayChange(stream)) return RECORD(kErrPermission);
  if (size > INT32_MAX || offset > INT32_MAX) return errno = EFBIG, RECORD(kErrWrite);
  int index = TEBOEASSearch(stream, name);
  if (index < 0 && flags & EAS_ONLY_EXISTING) return errno = ENOENT, -1;
  if (index >= 0 && !(flags & EAS_REPLACE)) return errno = EEXIST, size == 0 ? 0 : -1;
  if (index < 0) index = AddEntry(stream, name);
  if (index < 0) return -1;
  const uint64_t length = std::max<uint64_t>(stream->entries[index].length, uint64_t{offset} + size);
  return Changed(stream, Change(stream, index, length, data, size, offset) < 0 ? -1 : static_cast<int>(size));
}

int TEBOEASRemove(TEBOEAS *stream, const char *name) {
  if (INVALID(!stream || !name)) return -1;
  if (!MayChange(stream)) return RECORD(kErrPermission);
  const int index = TEBOEASSearch(stream, name);
  if (index < 0) return 0;
  const uint64_t size = SizeOfValues(*stream);
  const Heap<char> values = EARoomFor(size);
  if (!values) return -1;
  const int result = TEBOEASUpdateEntry(stream, index, values.get(), static_cast<size_t>(size), 1);
  return Changed(stream, result < 0 ? -1 : Store(stream, values.get()));
}

int TEBOEASTruncate(TEBOEAS *stream, const char *name, size_t length) {
  if (INVALID(!stream || !name)) return -1;
  if (!MayChange(stream)) return RECORD(kErrPermission);
  const int index = TEBOEASSearch(stream, name);
  return index < 0 ? -1 : Changed(stream, Change(stream, index, length, nullptr, 0, 0));
}

int TEBOEASWriteToFd(int source, int target) {
  if (INVALID(source < 0 || target < 0)) return -1;
  const AttributeStream from(TEBOEASOpen(source, EAS_LOCK_READ));
  const AttributeStream to(from ? TEBOEASOpen(target, EAS_LOCK_WRITE) : nullptr);
  if (!to) return -1;
  const int count = from->header.count;
  if (count == 0) return 0;
  // All at once: one after the other would write the whole file for each.
  const Heap<char> values = EARoomFor(SizeOfValues(*from) + SizeOfValues(*to));
  if (!values || TEBOEASAllocEntry(to.get(), count) < 0) return -1 - count;
  std::set<std::string_view> names;
  for (int i = 0; i < count; i++) names.insert(from->entries[i].name);
  TEBOEAS_ENTRY *entries = to->entries, *end = entries + to->header.count;
  TEBOEAS_ENTRY *own =
      std::stable_partition(entries, end, [&](const TEBOEAS_ENTRY &each) { return !names.count(each.name); });
  for (TEBOEAS_ENTRY *each = own; each < end; each++) free(std::exchange(*each, {}).name);
  char *value = values.get();
  const auto append = [&](int file, const TEBOEAS_ENTRY &entry) {
    if (!ReadAt(file, value, entry.length, entry.offset)) return false;
    value += entry.length;
    return true;
  };
  const auto all = static_cast<int>(own - entries) + count;
  bool read = all <= UINT16_MAX;
  for (int i = 0; read && i < all; i++) {
    const bool isNew = i >= all - count;
    if (isNew) std::swap(entries[i], from->entries[i - (all - count)]);
    read = append(isNew ? source : target, entries[i]);
  }
  if (!read) return RECORD(kErrRead), -1 - count;
  to->header.count = static_cast<uint16_t>(all);
  return Arrange(to.get()) < 0 || Store(to.get(), values.get()) < 0 ? -1 - count : 0;
}

int TEBOEASFlush(TEBOEAS *stream) {
  if (INVALID(!stream || stream->fd < 0)) return -1;
  return fsync(stream->fd) == 0 ? 0 : RECORD(kErrCommand);
}

int EASWriteFinderInfo(const TEBOEAS *stream) {
  if (INVALID(!stream)) return -1;
  if (!MayChange(stream)) return RECORD(kErrPermission);
  const TEBOEAS_HEADER &header = stream->header;
  return WriteAt(stream->fd, header.finderInfo, sizeof header.finderInfo, header.finder.offset) ? 0 : RECORD(kErrWrite);
}
