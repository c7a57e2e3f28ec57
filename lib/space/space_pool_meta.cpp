// The store that a pool keeps in a logical volume of its own: a header, then slots of a key and a value. A slot that was
// never written ends them, also where the header counts more: so no kill hides a record or makes one up.
#include "common/common.h"

#include <sys/file.h>

#include "base/forks.h"
#include "space/space_internal.h"

namespace {

constexpr char kStoreMagic[] = "TEBOMARK_POOL_META_SUPER_BLOCK", kDeleted[] = "@deleted";
constexpr uint32_t kVersion = 1;
constexpr size_t kMagicSize = sizeof(SPACE_POOL_META_HEADER::magic), kHeaderSize = kMagicSize + 8;
constexpr size_t kFieldSize = 1024, kSlotSize = 2 * kFieldSize;
constexpr uint32_t kMebibytes = 12, kMostSlots = ((kMebibytes << 20) - kHeaderSize) / kSlotSize;

struct Slot {
  std::string key, value;
  bool IsLive() const { return key != kDeleted; }
};
using Slots = std::vector<Slot>;  // up to the last live one

bool IsField(const char *text) { return strlen(text) < kFieldSize; }
bool IsKey(const char *key) { return *key && strcmp(key, kDeleted) != 0 && IsField(key); }

off_t PlaceOf(size_t slot) { return static_cast<off_t>(kHeaderSize + slot * kSlotSize); }

std::string FormatHeader(const SPACE_POOL_META_HEADER &header) {
  std::string bytes(header.magic, strnlen(header.magic, kMagicSize));
  bytes.resize(kMagicSize);
  for (const uint32_t number : {header.version, header.count})
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

uint32_t BigEndian(const char *bytes) {
  uint32_t number = 0;
  for (int i = 0; i < 4; i++) number = number << 8 | static_cast<uint8_t>(bytes[i]);
  return number;
}

// One process at a time changes a store; it is held only while an operation runs.
class StoreLock {
 public:
  StoreLock(const SPACE_POOL_META &store, int how) : fd_(store.fd) {
    constexpr int kTries = 1000;
    for (int i = 0; i < kTries && !taken_; i++, Pause(taken_ ? 0 : 10'000)) taken_ = flock(fd_, how | LOCK_NB) == 0;
    if (!taken_) FAIL(kErrTimeout, "Failed to lock %s, errno=%m", store.path);
  }
  ~StoreLock() {
    if (taken_) flock(fd_, LOCK_UN);
  }
  StoreLock(const StoreLock &) = delete;
  StoreLock &operator=(const StoreLock &) = delete;
  explicit operator bool() const { return taken_; }

 private:
  int fd_;
  bool taken_ = false;
};

std::optional<Slots> ReadSlots(SPACE_POOL_META &store) {
  char header[kHeaderSize], bytes[kSlotSize];
  if (pread(store.fd, header, sizeof header, 0) != sizeof header)
    return FAIL(kErrRead, "failed to read meta from %s ", store.path);
  store.header.count = BigEndian(header + kMagicSize + 4);
  Slots slots;
  for (uint32_t live = 0; live < store.header.count && slots.size() < kMostSlots;) {
    if (pread(store.fd, bytes, sizeof bytes, PlaceOf(slots.size())) != sizeof bytes)
      return FAIL(kErrRead, "failed to read meta from %s ", store.path);
    if (!*bytes) break;
    const Slot &slot = slots.emplace_back(
        Slot{{bytes, strnlen(bytes, kFieldSize)}, {bytes + kFieldSize, strnlen(bytes + kFieldSize, kFieldSize)}});
    live += slot.IsLive();
  }
  return slots;
}

bool WriteBytes(const SPACE_POOL_META &store, off_t place, const std::string &bytes) {
  return pwrite(store.fd, bytes.data(), bytes.size(), place) == static_cast<ssize_t>(bytes.size()) &&
         fsync(store.fd) == 0;
}

bool WriteField(const SPACE_POOL_META &store, off_t place, std::string text) {
  text.resize(kFieldSize);
  return WriteBytes(store, place, text);
}

bool WriteCount(SPACE_POOL_META &store, const Slots &slots, int change) {
  const auto live = std::count_if(slots.begin(), slots.end(), [](const Slot &slot) { return slot.IsLive(); });
  store.header.count = static_cast<uint32_t>(live + change);
  return WriteBytes(store, 0, FormatHeader(store.header));
}

// Before the header may count more records than there are.
bool EndSlots(const SPACE_POOL_META &store, const Slots &slots) {
  return slots.size() >= kMostSlots || WriteBytes(store, PlaceOf(slots.size()), std::string(kSlotSize, '\0'));
}

template <class Condition>
size_t FindSlot(const Slots &slots, Condition isWanted) {
  return static_cast<size_t>(std::find_if(slots.begin(), slots.end(), isWanted) - slots.begin());
}
auto HasKey(const char *key) {
  return [key](const Slot &slot) { return slot.key == key; };
}

int AddRecord(SPACE_POOL_META *store, const char *key, const char *value) {
  if (!IsKey(key) || !IsField(value)) return FAIL(kErrBadParameter, "Bad parameters");
  const StoreLock lock(*store, LOCK_EX);
  const auto slots = lock ? ReadSlots(*store) : std::nullopt;
  if (!slots) return -1;
  if (FindSlot(*slots, HasKey(key)) < slots->size()) return RECORD(kErrKeyExists);
  const size_t slot = FindSlot(*slots, HasKey(kDeleted));
  if (slot >= kMostSlots) return FAIL(kErrListFull, "failed to write meta (%s,%s)", key, value);
  // The key comes last: it makes the record.
  const bool isWritten = EndSlots(*store, *slots) && WriteCount(*store, *slots, 1) &&
                         WriteField(*store, PlaceOf(slot) + kFieldSize, value) &&
                         WriteField(*store, PlaceOf(slot), key);
  return isWritten ? 0 : FAIL(kErrWrite, "failed to write meta (%s,%s)", key, value);
}

int CopyFound(const std::string &text, char *buffer, size_t size) {
  return CopyText(buffer, size, text) ? 1 : RECORD(kErrBufferTooSmall);
}

int GetValue(SPACE_POOL_META *store, const char *key, char *value, size_t size) {
  const StoreLock lock(*store, LOCK_SH);
  const auto slots = lock ? ReadSlots(*store) : std::nullopt;
  if (!slots) return -1;
  const size_t slot = IsKey(key) ? FindSlot(*slots, HasKey(key)) : slots->size();
  return slot < slots->size() ? CopyFound((*slots)[slot].value, value, size) : 0;
}

int GetKey(SPACE_POOL_META *store, const char *value, char *key, size_t size) {
  const StoreLock lock(*store, LOCK_SH);
  const auto slots = lock ? ReadSlots(*store) : std::nullopt;
  if (!slots) return -1;
  const size_t slot = FindSlot(*slots, [value](const Slot &each) { return each.IsLive() && each.value == value; });
  return slot < slots->size() ? CopyFound((*slots)[slot].key, key, size) : 0;
}

int SetValue(SPACE_POOL_META *store, const char *key, const char *value) {
  if (!IsKey(key) || !IsField(value)) return FAIL(kErrBadParameter, "Bad parameters");
  const StoreLock lock(*store, LOCK_EX);
  const auto slots = lock ? ReadSlots(*store) : std::nullopt;
  if (!slots) return -1;
  const size_t slot = FindSlot(*slots, HasKey(key));
  if (slot == slots->size()) return 0;
  return WriteField(*store, PlaceOf(slot) + kFieldSize, value)
             ? 1
             : FAIL(kErrWrite, "failed to write meta (%s,%s)", key, value);
}

int DeleteRecord(SPACE_POOL_META *store, const char *key) {
  if (!IsKey(key)) return FAIL(kErrBadParameter, "Bad parameters");
  const StoreLock lock(*store, LOCK_EX);
  const auto slots = lock ? ReadSlots(*store) : std::nullopt;
  if (!slots) return -1;
  const size_t slot = FindSlot(*slots, HasKey(key));
  if (slot == slots->size()) return 0;
  const bool isDeleted =
      EndSlots(*store, *slots) && WriteField(*store, PlaceOf(slot), kDeleted) && WriteCount(*store, *slots, -1);
  return isDeleted ? 1 : FAIL(kErrWrite, "failed to delete meta (%s)", key);
}

int EnumRecords(SPACE_POOL_META *store, PTLIBSZHASH *records) {
  const StoreLock lock(*store, LOCK_SH);
  const auto slots = lock ? ReadSlots(*store) : std::nullopt;
  if (!slots) return -1;
  for (const Slot &slot : *slots)
    if (slot.IsLive() && TLIBCSzHashSetValue(records, slot.key.c_str(), slot.value.c_str()) < 0) return -1;
  return 0;
}

constexpr SPACE_POOL_META_OPERATIONS kOperations = {AddRecord, GetValue, GetKey, SetValue, DeleteRecord, EnumRecords};

int OpenStore(const char *vgPath, int flags, SPACE_POOL_META *store) {
  store->fd = -1;
  if (!CopyText(store->path, sizeof store->path, Format("%s/%s", vgPath, kStoreVolume))) return RECORD(kErrNameTooLong);
  store->fd = KeptFromForks::Opened([=] { return Open(store->path, flags); }).Release();
  return store->fd >= 0 ? 0 : FAIL(kErrOpen, "Failed to open path: %s, errno=%m", store->path);
}

// A store that is open for one operation.
struct Store : SPACE_POOL_META {
  Store(const char *vgPath, int flags) : SPACE_POOL_META{} {
    isOpen = TEBOSpacePoolMetaOpen(vgPath, flags, this, &operations) == 0;
    if (!isOpen) FAILED("Failed to read meta operator: %s, errno=%m", vgPath);
  }
  ~Store() { TEBOSpacePoolMetaClose(this); }
  Store(const Store &) = delete;
  Store &operator=(const Store &) = delete;
  explicit operator bool() const { return isOpen; }

  SPACE_POOL_META_OPERATIONS operations;
  bool isOpen;
};

bool WriteEmptyStore(const SPACE_POOL_META &store) {
  const std::string zeros(1 << 20, '\0');
  for (uint32_t i = 0; i < kMebibytes; i++)
    if (pwrite(store.fd, zeros.data(), zeros.size(), off_t{i} << 20) != static_cast<ssize_t>(zeros.size()))
      return false;
  return fsync(store.fd) == 0 && TEBOSpacePoolMetaHeaderSet(&store) == 0 && fsync(store.fd) == 0;
}

}  // namespace

int TEBOSpacePoolMetaHeaderRead(int fd, SPACE_POOL_META_HEADER *header) {
  if (INVALID(fd < 0 || !header)) return -1;
  char bytes[kHeaderSize];
  if (read(fd, bytes, sizeof bytes) != sizeof bytes) return FAIL(kErrRead, "failed to read magic");
  CopyText(header->magic, sizeof header->magic, {bytes, strnlen(bytes, kMagicSize)});
  header->version = BigEndian(bytes + kMagicSize);
  header->count = BigEndian(bytes + kMagicSize + 4);
  return 0;
}

int TEBOSpacePoolMetaHeaderSet(const SPACE_POOL_META *store) {
  if (INVALID(!store || store->fd < 0)) return -1;
  return WriteAll(store->fd, FormatHeader(store->header)) ? 0 : FAIL(kErrWrite, "failed to set meta header");
}

int TEBOSpacePoolMetaInit(const char *vgPath, int flags, SPACE_POOL_META *store) {
  const AsRoot root;
  if (!vgPath || !store) return FAIL(kErrBadParameter, "Bad parameters");
  store->header = {"", kVersion, 0};
  CopyText(store->header.magic, kMagicSize, kStoreMagic);
  return OpenStore(vgPath, flags, store);
}

int TEBOSpacePoolMetaOpen(const char *vgPath, int flags, SPACE_POOL_META *store,
                          SPACE_POOL_META_OPERATIONS *operations) {
  const AsRoot root;
  if (!vgPath || !store || !operations) return FAIL(kErrBadParameter, "Bad parameters");
  if (OpenStore(vgPath, flags, store) < 0) return -1;
  Fd fd(std::exchange(store->fd, -1));
  if (TEBOSpacePoolMetaHeaderRead(fd.Get(), &store->header) < 0)
    return FAILED("failed to ReadHeader of pool meta operators");
  if (strcmp(store->header.magic, kStoreMagic) != 0)
    return FAIL(kErrMalformed, "bad magic number: %s", store->header.magic);
  if (store->header.version != kVersion)
    return FAIL(kErrMalformed, "failed to init pool meta operators, version: %u", store->header.version);
  *operations = kOperations;
  store->fd = fd.Release();
  return 0;
}

void TEBOSpacePoolMetaClose(SPACE_POOL_META *store) {
  if (store && store->fd >= 0) close(std::exchange(store->fd, -1));
}

int TEBOSpacePoolMetaCreate(const char *vgPath) {
  if (!vgPath) return FAIL(kErrBadParameter, "Bad parameters");
  if (LVMLvCreate(vgPath, kStoreVolume, kMebibytes) < 0) return FAILED("failed to create LVM: %s", vgPath);
  SPACE_POOL_META store = {};
  const bool isOpen = TEBOSpacePoolMetaInit(vgPath, O_RDWR, &store) == 0;
  const bool isWritten = isOpen && WriteEmptyStore(store);
  if (isOpen) TEBOSpacePoolMetaClose(&store);
  if (isWritten) return 0;
  FAIL(kErrWrite, "Failed to read meta operator: %s, errno=%m", vgPath);
  const KeepRecord keep;
  LVMLvRemove(vgPath, kStoreVolume);
  return -1;
}

int TEBOSpacePoolMetaAdd(const char *vgPath, const char *key, const char *value) {
  if (!vgPath || !key || !value) return FAIL(kErrBadParameter, "Bad parameters");
  Store store(vgPath, O_RDWR);
  if (!store) return -1;
  return store.operations.add(&store, key, value) == 0
             ? 0
             : FAILED("Failed to add meta body: %s (%s/%s), errno=%m", vgPath, key, value);
}

int TEBOSpacePoolMetaGet(const char *vgPath, const SPACE_POOL_META_QUERY *query, char *buffer, size_t size) {
  if (!vgPath || !query || !buffer || size == 0) return FAIL(kErrBadParameter, "Bad parameters");
  *buffer = '\0';
  Store store(vgPath, O_RDONLY);
  if (!store) return -1;
  if (query->key) {
    if (store.operations.getValue(&store, query->key, buffer, size) < 0)
      return FAILED("Failed to get meta: %s (key: %s)", vgPath, query->key);
  } else if (query->value && store.operations.getKey(&store, query->value, buffer, size) < 0) {
    return FAILED("Failed to get meta: %s (value: %s)", vgPath, query->value);
  }
  return 0;
}

int TEBOSpacePoolMetaSet(const char *vgPath, const char *key, const char *value) {
  if (!vgPath || !key || !value) return FAIL(kErrBadParameter, "Bad parameters");
  Store store(vgPath, O_RDWR);
  if (!store) return -1;
  return store.operations.setValue(&store, key, value) >= 0
             ? 0
             : FAILED("Failed to get meta: %s (%s/%s), errno=%m", vgPath, key, value);
}

int StorePoolMeta(const char *vgPath, const char *key, const char *value) {
  Store store(vgPath, O_RDWR);
  if (!store) return -1;
  const int isSet = store.operations.setValue(&store, key, value);
  return isSet == 0 ? store.operations.add(&store, key, value) : std::min(isSet, 0);
}

int TEBOSpacePoolMetaDelete(const char *vgPath, const char *key) {
  if (!vgPath || !key) return FAIL(kErrBadParameter, "Bad parameters");
  Store store(vgPath, O_RDWR);
  return store && store.operations.remove(&store, key) >= 0 ? 0 : -1;
}

int ForgetVolumeKeys(const char *vgPath, const std::string &volume) {
  for (const char *kind : kVolumeKeys)
    if (TEBOSpacePoolMetaDelete(vgPath, (volume + kind).c_str()) < 0)
      return FAILED_BY("failed to delete meta of lv '%s' of space: %s", volume.c_str(), vgPath);
  return 0;
}

int TEBOSpacePoolMetaEnum(const char *vgPath, PTLIBSZHASH *records) {
  if (!vgPath || !records || !*records) return FAIL(kErrBadParameter, "Bad parameters");
  Store store(vgPath, O_RDONLY);
  if (!store) return -1;
  return store.operations.enumerate(&store, records) == 0 ? 0 : FAILED("Failed to enum meta from %s", vgPath);
}
