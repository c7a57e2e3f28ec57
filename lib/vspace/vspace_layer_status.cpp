/*
 * Keeps the status file that records which layers stand on which space, and a copy of it under
 * /etc/space. Readers take a shared lock and get parsed copies of the lines; writers go through
 * ChangeStatus, which reads, changes and replaces the file under one exclusive lock. LayerConfOpen
 * and LayerConfClose instead give a caller the open file and hold that lock in between. The lock
 * can't be taken twice: a second attempt while the same process holds it exclusively waits until
 * the deadline and fails.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include <sys/file.h>

#include "base/deadline.h"
#include "base/forks.h"
#include "base/lock_file.h"
#include "common/lines.h"
#include "common/spaces/identity.h"
#include "common/tmp_files.h"
#include "vspace/vspace_internal.h"

// A line for each space: its UUID, then SPACE:/dev/md2,FCACHE:/dev/mapper/cachedev_0,REFERENCE:/volume1 in quotes.

namespace {

constexpr char kLock[] = "/tmp/vspace_layer.lock";
constexpr char kCopyFolder[] = "/etc/space", kCopy[] = "/etc/space/vspace_layer.conf";

enum LockMode { kShared = LOCK_SH, kExclusive = LOCK_EX };

// Holds the lock for a scope. The constructor can't report a failure, so users test the object
// before they touch the file.
class StatusLock {
 public:
  explicit StatusLock(LockMode mode) { LayerConfLock(mode, &lock_); }
  ~StatusLock() { LayerConfUnLock(&lock_); }
  StatusLock(const StatusLock &) = delete;
  StatusLock &operator=(const StatusLock &) = delete;
  explicit operator bool() const { return lock_; }

 private:
  FILE *lock_ = nullptr;
};

// Without an equals sign the whole line is the key, as find gives npos.
std::string_view KeyOf(std::string_view line) { return Trim(line.substr(0, line.find('='))); }

// The text of a line's entry, which may stand in quotes; nothing when the line was cut off.
std::optional<std::string_view> EntryOf(std::string_view line) {
  const size_t equals = line.find('=');
  if (equals == std::string_view::npos) return std::nullopt;
  const std::string_view text = Trim(line.substr(equals + 1));
  if (!text.starts_with('"')) return text;
  // A single quote both starts and ends with one, so without the size check a line cut off there
  // would pass as an empty entry.
  if (text.size() < 2 || !text.ends_with('"')) return std::nullopt;
  return text.substr(1, text.size() - 2);
}

// The live file's text, empty when there is none; nothing when it can't be read.
std::optional<std::string> ReadStatus(const char *file) {
  if (!IsOwnFile(file)) return "";  // in /tmp anybody may have put something there
  auto text = ReadFile(file);
  // A file that vanished after the check counts as empty. errno must still be that of ReadFile
  // here.
  return text || errno != ENOENT ? text : "";
}

// Writes a line in the place of those of a UUID and of a space's path, or takes them out.
int ChangeStatus(const char *uuid, const char *path, const char *line, bool archive, Place caller) {
  // Held from the reading to the replacing, or a change by another process in between would be
  // lost.
  const StatusLock lock(kExclusive);
  if (!lock) return -1;
  const AsRoot root;
  const auto old = ReadStatus(kLayerStatus);
  if (!old) return FAIL_AT(caller, kErrRead, "failed to read %s, errno=%m", kLayerStatus);
  // The comma ends the path, so /dev/md2 doesn't match the line of /dev/md20. This works because
  // LayerConfEntryToStr puts the space first.
  const std::string start = path ? Format("%s:%s,", kSpace, path) : "";
  const auto isOld = [&](std::string_view text) {
    // A line that was cut off has no entry and can be matched only by its key.
    return KeyOf(text) == uuid || (path && EntryOf(text).value_or("").starts_with(start));
  };
  const std::string changed = WithLine(*old, isOld, line);
  if (changed != *old)
    if (const int code = ReplaceFile(kLayerStatus, changed, 0644, Links::kReplace))
      return FAIL_AT(caller, code, "failed to write %s, errno=%m", kLayerStatus);
  // Done even if nothing changed, so that a copy that lags behind catches up.
  return archive ? LayerConfArchive() : 0;
}

}  // namespace

// The pointer leads into this line and is valid only as long as its pairs are.
const std::string *LayerLine::operator[](std::string_view name) const {
  for (const auto &[known, value] : pairs)
    if (known == name) return &value;
  return nullptr;
}

// Lines that were cut off are skipped, not reported. An absent file gives an empty list, which
// callers must tell from a failure.
std::optional<std::vector<LayerLine>> ReadLayerLines(const char *file, Place caller) {
  const AsRoot root;
  const StatusLock lock(kShared);
  if (!lock) return RECORD(kErrLock);
  const auto text = ReadStatus(file);
  if (!text) return FAIL_AT(caller, kErrQuery, "failed to fopen [%s], errno=%m", file);
  std::vector<LayerLine> lines;
  for (const std::string_view line : Split(*text, "\n"))
    if (const auto entry = EntryOf(line))
      lines.push_back({std::string(KeyOf(line)), std::string(*entry), SplitEntry(*entry, caller)});
  return lines;
}

// A running volume in a pool is found by its UUID alone, without falling back to its path; other
// spaces are found by path. The result points into lines, which must outlive it.
const LayerLine *LineOf(const std::vector<LayerLine> &lines, const SPACE_INFO &space) {
  const auto running = IsInPool(space) ? RunningVolume(space.path) : std::nullopt;
  const auto found = std::find_if(lines.begin(), lines.end(), [&](const LayerLine &line) {
    const std::string *path = line[kSpace];
    return running ? line.uuid == running->volume : path && *path == space.path;
  });
  return found == lines.end() ? nullptr : &*found;
}

// The uuid must not be null. The old lines of the UUID and of the path are replaced together, so a
// space whose UUID changed doesn't keep two lines.
int StoreEntry(const char *uuid, PTLIBSZHASH entry, bool archive, Place caller) {
  const Heap<char> text(LayerConfEntryToStr(entry));
  // A line break would split the line in two, and an equals sign in the UUID would end the key too
  // early.
  if (!text || !*uuid || strpbrk(text.get(), "\r\n") || strpbrk(uuid, "=\r\n"))
    return FAIL_AT(caller, kErrBadParameter, "the layers of space %s can't be written into %s", uuid, kLayerStatus);
  const char *path = Value(entry, kSpace);
  // SPACE and REFERENCE alone mean that no layer is left, so the line is taken out. With FCACHE
  // there are three pairs and the line is written.
  const bool isBare = TLIBCSzHashPairNum(entry) == 2 && path && Value(entry, kReference);
  const std::string line = Format("%s=\"%s\"", uuid, text.get());
  return ChangeStatus(uuid, path, isBare ? nullptr : line.c_str(), archive, caller);
}

// Tries until the deadline, opening the file anew each time. On success the caller owns *lock and
// gives it back through LayerConfUnLock.
int LayerConfLock(int mode, FILE **lock) {
  if ((mode != kShared && mode != kExclusive) || !lock) return RECORD(kErrBadParameter);
  const AsRoot root;
  for (Deadline end(10);;) {
    if (!IsOwnFile(kLock)) unlink(kLock);  // another user who put it there could block all processes
    Fd file = KeptFromForks::Opened([] { return OpenLockFile(kLock); });
    // EEXIST is tried again, since the next round can unlink what stands in the way.
    if (!file && errno != EEXIST) return FAIL(kErrOpen, "failed to fopen %s, errno=%m", kLock);
    // The file may have been unlinked between opening and locking; a lock on a file that is no
    // longer at the path would keep nobody out.
    if (file && flock(file.Get(), mode | LOCK_NB) == 0 && IsStillAt(file, kLock)) {
      *lock = fdopen(file.Get(), "r+");
      // The stream owns the descriptor from here on. If fdopen failed, Fd still closes it, and the
      // lock goes with it.
      return *lock ? (file.Release(), 0) : RECORD(kErrNoMemory);
    }
    if (!end.Sleep()) return FAIL(kErrLock, "failed to lock %s, errno=%m", kLock);
  }
}

void LayerConfUnLock(FILE **lock) {
  if (!lock || !*lock) return;
  flock(fileno(*lock), LOCK_UN);  // a child may have a copy of the descriptor
  fclose(std::exchange(*lock, nullptr));
}

// Takes the exclusive lock even for reading. It stays held after success, until LayerConfClose;
// after a failure it is already released.
FILE *LayerConfOpen(FILE **lock, const char *mode) {
  if (!lock || !mode) return RECORD(kErrBadParameter);
  if (LayerConfLock(kExclusive, lock) < 0) return nullptr;
  const AsRoot root;
  // Reading needs a file that exists, while other modes may make it.
  const bool isOwn = *mode == 'r' ? IsOwnFile(kLayerStatus) : MakeOwnFile(kLayerStatus);
  FILE *file = isOwn ? fopen(kLayerStatus, mode) : nullptr;
  if (file) return file;
  LayerConfUnLock(lock);
  return FAIL(kErrOpen, "failed to fopen [%s], errno=%m", kLayerStatus);
}

// A null file returns without unlocking, which fits LayerConfOpen: it keeps no lock when it gives
// null.
int LayerConfClose(FILE *file, FILE **lock) {
  if (!file) return RECORD(kErrBadParameter);
  // Asked before fclose, after which there is no descriptor. The copy is made after it, as
  // buffered text reaches the file only then.
  const bool isChanged = (fcntl(fileno(file), F_GETFL) & O_ACCMODE) != O_RDONLY;
  int result = fclose(file) == 0 ? 0 : FAIL(kErrWrite, "failed to write %s, errno=%m", kLayerStatus);
  if (isChanged && result == 0) result = LayerConfArchive();
  LayerConfUnLock(lock);
  return result;
}

// Takes no lock itself, because ChangeStatus and LayerConfClose call it while they hold the
// exclusive one.
int LayerConfArchive() {
  const AsRoot root;
  if (!IsOwnFile(kLayerStatus)) return 0;  // nothing has layers, and the copy keeps what had
  const auto text = ReadFile(kLayerStatus);
  if (!text) return FAIL(kErrRead, "failed to read %s, errno=%m", kLayerStatus);
  // An equal copy isn't written again.
  if (ReadFile(kCopy) == text) return 0;
  // An existing folder is the usual case; if it can't be made, ReplaceFile fails and reports it.
  mkdir(kCopyFolder, 0755);
  const int code = ReplaceFile(kCopy, *text);
  return code == 0 ? 0 : FAIL(code, "failed to write %s, errno=%m", kCopy);
}

// Adds to the hash without emptying it. The UUID takes precedence over the path in the key.
int LayerConfGet(const char *file, const VSPACE_KEY *key, PTLIBSZHASH *entry, VSPACE_PAIR **pairs) {
  const AsRoot root;
  if (!file || !key || (!key->uuid && !key->path) || (entry && !*entry)) return RECORD(kErrBadParameter);
  const auto lines = ReadLayerLines(file);
  if (!lines) return -1;
  for (const LayerLine &line : *lines) {
    const std::string *path = line[kSpace];
    if (key->uuid ? line.uuid != key->uuid : line.pairs.size() < 2 || !path || *path != key->path) continue;
    if (LayerConfEntryParse(line.text.c_str(), entry, pairs) < 0) return -1;
    // The caller who searched by path learns the UUID here; one who gave it gets an empty value.
    return !entry || TLIBCSzHashSetValue(entry, kUuid, key->uuid ? "" : line.uuid.c_str()) == 0 ? 0
                                                                                                : RECORD(kErrNoMemory);
  }
  return RECORD(kErrKeyAbsent);
}

int LayerConfSet(const char *uuid, PTLIBSZHASH entry) {
  if (!uuid || !entry) return RECORD(kErrBadParameter);
  // An empty entry changes nothing; taking a line out needs an entry with just the space and the
  // reference, or LayerConfDelete.
  return TLIBCSzHashPairNum(entry) < 1 ? 0 : StoreEntry(uuid, entry, true);
}

// A null uuid removes the whole live file, whatever archive says, and leaves the copy alone. A
// file that is already absent is success.
int LayerConfDelete(const char *uuid, int archive) {
  if (uuid) return ChangeStatus(uuid, nullptr, nullptr, archive, Here());
  const StatusLock lock(kExclusive);
  if (!lock) return -1;
  const AsRoot root;
  if (unlink(kLayerStatus) != 0 && errno != ENOENT)
    return FAIL(kErrUnlink, "failed to remove %s, errno=%m", kLayerStatus);
  return 0;
}

// For a file from LayerConfOpen, whose lock covers the write. The entry goes without quotes, which
// EntryOf accepts as well.
int LayerConfWrite(FILE *file, const char *key, PTLIBSZHASH entry) {
  if (!file || !key || !entry) return RECORD(kErrBadParameter);
  const Heap<char> text(LayerConfEntryToStr(entry));
  return text && fprintf(file, "%s=%s\n", key, text.get()) > 0 ? 0 : -1;
}
