#include "user/user_internal.h"

#include <time.h>

#include <unordered_set>

namespace {

// Samba locks the whole file while it changes a line. To delete one it puts a new file in the place: the lock of the old
// one is worth nothing then.
Fd LockForSamba() {
  Fd file = Open(kSmbPasswd, O_RDWR);
  for (const time_t end = time(nullptr) + 15; file; Pause(20000)) {
    struct flock whole {};
    whole.l_type = F_WRLCK;
    const bool locked = fcntl(file.Get(), F_OFD_SETLK, &whole) == 0;
    if (!locked && errno != EAGAIN && errno != EACCES) break;
    struct stat own, now;
    const bool stands = fstat(file.Get(), &own) == 0 && stat(kSmbPasswd, &now) == 0 && own.st_ino == now.st_ino;
    if (locked && stands) return file;
    if (time(nullptr) >= end) break;
    if (!stands) file = Open(kSmbPasswd, O_RDWR);
  }
  return Fd();
}

// A line that says nothing, and that a new account of this length can take later.
std::string Blank(size_t length) { return '#' + std::string(length - 1, ' '); }

// Where the lines of an account begin. Samba takes the first one, and its name in any case.
std::vector<size_t> LinesOf(std::string_view text, std::string_view name) {
  std::vector<size_t> lines;
  for (size_t at = 0, end; at < text.size() && !name.empty(); at = end + 1) {
    end = std::min(text.find('\n', at), text.size());
    if (end - at > name.size() && text[at + name.size()] == ':' &&
        strncasecmp(text.data() + at, name.data(), name.size()) == 0)
      lines.push_back(at);
  }
  return lines;
}

// A line with the password of another one.
std::string WithPasswordOf(std::string_view current, const std::string &line) {
  const auto now = ColonFields(current), wanted = ColonFields(line);
  if (now.size() != wanted.size()) return line;
  std::string text;
  for (size_t i = 0; i < wanted.size(); i++)
    text.append(i > 0 ? ":" : "").append(i == 2 || i == 3 || i == 5 ? now[i] : wanted[i]);
  return text;
}

}  // namespace

SmbPasswdChange::SmbPasswdChange(const LineChanges &changes, PTLIBCBDB cache, Place caller) {
  if (changes.IsEmpty()) {
    ready_ = true;
    return;
  }
  file_ = LockForSamba();
  const auto text = file_ ? ReadAll(file_.Get()) : std::nullopt;
  text_ = text.value_or("");
  isCacheCurrent_ = TLIBCBdbIsNeedToRebuild(cache, 0) == 0;  // 0: it counts as changed by its own handle
  ready_ = text && Plan(changes) && fsync(file_.Get()) == 0;
  if (!ready_) FAIL_AT(caller, kErrWrite, "Failed to change %s, errno=%m", kSmbPasswd);
}

// Where a line of this length can be written, lengthening the file where there is no such place.
std::optional<off_t> SmbPasswdChange::FreeLine(size_t length) {
  const std::string blank = Blank(length);
  for (size_t at = 0; (at = text_.find(blank + '\n', at)) != std::string::npos; at++) {
    if (at > 0 && text_[at - 1] != '\n') continue;
    text_[at] = '!';  // taken
    return static_cast<off_t>(at);
  }
  const size_t end = text_.size();
  const std::string more = (text_.empty() || text_.ends_with('\n') ? "" : "\n") + blank + '\n';
  if (pwrite(file_.Get(), more.data(), more.size(), static_cast<off_t>(end)) != static_cast<ssize_t>(more.size())) {
    if (ftruncate(file_.Get(), static_cast<off_t>(end)) != 0)
      LOG(LOG_ERR, "Failed to shorten %s, errno=%m", kSmbPasswd);
    return std::nullopt;
  }
  text_ += more;
  const size_t at = text_.size() - length - 1;
  text_[at] = '!';
  return static_cast<off_t>(at);
}

bool SmbPasswdChange::Plan(const LineChanges &changes) {
  std::unordered_set<size_t> patched;
  for (const LineChanges::Change &change : changes.All()) {
    std::string line = change.line.value_or("");
    if (line.ends_with(kKeepsPassword)) {
      line.pop_back();
      if (const auto old = LinesOf(text_, change.name); !old.empty())
        line = WithPasswordOf(std::string_view(text_).substr(old[0], text_.find('\n', old[0]) - old[0]), line);
    }
    bool isPlaced = !change.line;
    // Also those that an older account of the new name has left: its password would count.
    for (const std::string_view name : {std::string_view(change.name), AccountName(line)})
      for (const size_t at : LinesOf(text_, name)) {
        if (!patched.insert(at).second) continue;
        const std::string old = text_.substr(at, text_.find('\n', at) - at);
        const bool fits = !isPlaced && line.size() == old.size();
        patches.push_back({kSmbPasswd, static_cast<off_t>(at), old, fits ? line : Blank(old.size())});
        isPlaced |= fits;
      }
    if (isPlaced) continue;
    const auto free = FreeLine(line.size());
    if (!free) return false;
    patches.push_back({kSmbPasswd, *free, Blank(line.size()), line});
  }
  return true;
}
