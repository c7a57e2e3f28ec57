#include "common/common.h"

#include "user/user_internal.h"

#include <unordered_set>

#include "base/deadline.h"
#include "base/forks.h"
#include "base/lock_file.h"

namespace {

// Samba locks the whole file while it changes a line. To delete one it puts a new file in the place: the lock of the old
// one is worth nothing then. Lookups of users wait meanwhile, so this ends before they give up.
Fd LockForSamba() {
  const auto open = [] { return Open(kSmbPasswd, O_RDWR); };
  Fd file = KeptFromForks::Opened(open);
  for (Deadline end(3); file;) {
    const bool locked = SetLock(file, F_WRLCK);
    if (!locked && errno != EAGAIN && errno != EACCES) break;
    struct stat own, now;
    const bool stands = fstat(file.Get(), &own) == 0 && stat(kSmbPasswd, &now) == 0 && own.st_ino == now.st_ino;
    if (locked && stands) return file;
    if (!end.Sleep()) break;
    if (!stands) file = KeptFromForks::Opened(open);
  }
  return Fd();
}

// A line that says nothing, and that a new account of this length can take later.
std::string Blank(size_t length) { return '#' + std::string(length - 1, ' '); }

// Samba finds a name in any case.
std::string Lower(std::string_view name) {
  std::string lower(name);
  for (char &letter : lower) letter = static_cast<char>(tolower(static_cast<unsigned char>(letter)));
  return lower;
}

// Whether the library has shut out an account with this line of /etc/shadow.
bool WasShutOut(std::string_view shadow, const std::string &name, std::string_view nt) {
  const std::string start = '\n' + name + ':';
  const size_t at = shadow.starts_with(start.substr(1)) ? 0 : shadow.find(start) + 1;  // npos becomes 0, another's line
  const auto fields = ColonFields(shadow.substr(at, shadow.find('\n', at) - at));
  const bool isFound = fields.size() == 9 && fields[0] == name;
  return IsShutOutOfSamba(isFound ? fields[1] : "", std::string(nt).c_str(),
                          isFound ? ParseNumber<int32_t>(fields[7]).value_or(-1) : -1);
}

// What an account's line becomes beside the one that stands there. What others have set stays: its password where the
// account keeps that, and whether it is shut out. Who has a new password needs it, and may try again.
std::string Joined(std::string_view current, const std::string &line, bool keepsPassword, std::string_view shadow,
                   const std::string &name) {
  enum { kLm = 2, kNt, kFlags, kLastChange };
  auto now = ColonFields(current), wanted = ColonFields(line);
  if (now.size() != wanted.size()) return line;
  const bool isShut = now[kFlags].find('D') != std::string_view::npos && !WasShutOut(shadow, name, now[kNt]);
  std::string flags(isShut || wanted[kFlags].find('D') != std::string_view::npos ? "D" : "");
  for (const char flag : now[kFlags])
    if (isupper(static_cast<unsigned char>(flag)) && !strchr(keepsPassword ? "D" : "DLN", flag)) flags += flag;
  flags = Format("[%-11s]", flags.c_str());
  wanted[kFlags] = flags;
  if (keepsPassword)
    for (const int field : {kLm, kNt, kLastChange}) wanted[field] = now[field];
  std::string text;
  for (const std::string_view field : wanted) text.append(field) += ':';
  text.pop_back();
  return text;
}

}  // namespace

void WaitForSamba() {
  const Fd file = Open(kSmbPasswd, O_RDONLY);
  for (Deadline end(12); file && IsLocked(file) && end.Sleep();) continue;
}

SmbPasswdChange::SmbPasswdChange(const LineChanges &changes, std::string_view shadow, PTLIBCBDB cache, Place caller) {
  if (changes.IsEmpty()) {
    ready_ = true;
    return;
  }
  file_ = LockForSamba();
  const auto text = file_ ? ReadAll(file_.Get()) : std::nullopt;
  text_ = text.value_or("");
  isCacheCurrent_ = TLIBCBdbIsNeedToRebuild(cache, 0) == 0;  // 0: it counts as changed by its own handle
  ready_ = text && Plan(changes, shadow) && fsync(file_.Get()) == 0;
  if (!ready_) FAIL_AT(caller, kErrWrite, "Failed to change %s, errno=%m", kSmbPasswd);
}

void SmbPasswdChange::FindLines() {
  for (size_t at = 0, end; at < text_.size(); at = end + 1) {
    end = std::min(text_.find('\n', at), text_.size());
    const std::string_view line = std::string_view(text_).substr(at, end - at);
    const size_t colon = line.find(':');
    if (colon != std::string_view::npos)
      lines_[Lower(line.substr(0, colon))].push_back(at);
    else if (line == Blank(std::max<size_t>(line.size(), 1)))
      blanks_[line.size()].push_back(at);
  }
}

// Where a line of this length can be written, lengthening the file where there is no such place.
std::optional<off_t> SmbPasswdChange::FreeLine(size_t length) {
  if (auto &blanks = blanks_[length]; !blanks.empty()) {
    const size_t at = blanks.back();
    blanks.pop_back();
    return static_cast<off_t>(at);
  }
  const size_t end = text_.size();
  const std::string more = (text_.empty() || text_.ends_with('\n') ? "" : "\n") + Blank(length) + '\n';
  if (pwrite(file_.Get(), more.data(), more.size(), static_cast<off_t>(end)) != static_cast<ssize_t>(more.size())) {
    if (ftruncate(file_.Get(), static_cast<off_t>(end)) != 0)
      LOG(LOG_ERR, "Failed to shorten %s, errno=%m", kSmbPasswd);
    return std::nullopt;
  }
  text_ += more;
  return static_cast<off_t>(text_.size() - length - 1);
}

bool SmbPasswdChange::Plan(const LineChanges &changes, std::string_view shadow) {
  FindLines();
  std::unordered_set<size_t> patched;
  for (const LineChanges::Change &change : changes.All()) {
    std::string line = change.line.value_or("");
    const auto old = lines_.find(Lower(change.name));
    const bool keepsPassword = line.ends_with(kKeepsPassword);
    if (keepsPassword) line.pop_back();
    if (change.line && old != lines_.end()) {
      const size_t at = old->second.front();  // Samba takes the first one
      line = Joined(std::string_view(text_).substr(at, text_.find('\n', at) - at), line, keepsPassword, shadow,
                    change.name);
    }
    bool isPlaced = !change.line;
    // Also those that an older account of the new name has left: its password would count.
    for (const auto &lines : {old, lines_.find(Lower(AccountName(line)))})
      for (const size_t at : lines == lines_.end() ? std::vector<size_t>() : lines->second) {
        if (!patched.insert(at).second) continue;
        const std::string before = text_.substr(at, text_.find('\n', at) - at);
        const bool fits = !isPlaced && line.size() == before.size();
        patches.push_back({kSmbPasswd, static_cast<off_t>(at), before, fits ? line : Blank(before.size())});
        isPlaced |= fits;
      }
    if (isPlaced) continue;
    const auto free = FreeLine(line.size());
    if (!free) return false;
    patches.push_back({kSmbPasswd, *free, Blank(line.size()), line});
  }
  return true;
}
