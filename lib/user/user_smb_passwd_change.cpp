#include "user/user_internal.h"

#include <time.h>

namespace {

// Samba locks the whole file while it changes a line.
bool LockForSamba(const Fd &file) {
  for (const time_t end = time(nullptr) + 15; file; usleep(20000)) {
    struct flock whole {};
    whole.l_type = F_WRLCK;
    if (fcntl(file.Get(), F_OFD_SETLK, &whole) == 0) return true;
    if ((errno != EAGAIN && errno != EACCES) || time(nullptr) >= end) break;
  }
  return false;
}

// A line that says nothing, and that a new account of this length can take later.
std::string Blank(size_t length) { return '#' + std::string(length - 1, ' '); }

}  // namespace

SmbPasswdChange::SmbPasswdChange(const LineChanges &changes, Place caller) {
  if (changes.IsEmpty()) {
    ready_ = true;
    return;
  }
  file_ = Open(kSmbPasswd, O_RDWR);
  const auto text = LockForSamba(file_) ? ReadAll(file_.Get()) : std::nullopt;
  text_ = text.value_or("");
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
  for (const LineChanges::Change &change : changes.All()) {
    size_t at = std::string::npos;
    if (!change.name.empty()) {
      const std::string start = change.name + ':';
      at = text_.starts_with(start) ? 0 : text_.find('\n' + start);
      if (at != std::string::npos && at > 0) at++;
    }
    if (at != std::string::npos) {
      const std::string old = text_.substr(at, text_.find('\n', at) - at);
      const bool fits = change.line && change.line->size() == old.size();
      patches.push_back({kSmbPasswd, static_cast<off_t>(at), old, fits ? *change.line : Blank(old.size())});
      if (fits) continue;
    }
    if (!change.line) continue;
    const auto free = FreeLine(change.line->size());
    if (!free) return false;
    patches.push_back({kSmbPasswd, *free, Blank(change.line->size()), *change.line});
  }
  return true;
}
