#include "common/common.h"

#include <deque>

#include "base/forks.h"
#include "base/lock_file.h"
#include "common/lines.h"
#include "common/together.h"

namespace {

// What makes a new text of an old one: its first and last bytes stay, and this stands between them.
struct Difference {
  size_t first, last;
  std::string text;
};

struct Replacement {
  std::string path;
  std::string stamp;                          // what the old file was, "" for none
  std::string fresh;                          // the new file, until it takes its place
  std::string kept;                           // a second name of the old one, from then on
  bool goes = false;                          // in the end, as the new one is empty
  std::optional<Difference> difference = {};  // from the old one, to see what others write there later
};

struct Journal {
  std::vector<Replacement> files;
  std::vector<Patch> patches;
};

// Changes whenever the file is written or replaced.
std::string Stamp(const std::string &path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return {};
  return Format("%lld.%09ld/%lld", static_cast<long long>(status.st_mtim.tv_sec), status.st_mtim.tv_nsec,
                static_cast<long long>(status.st_size));
}

std::string Written(const Journal &journal) {
  std::string text;
  const auto add = [&](std::initializer_list<std::string_view> fields) {
    for (const std::string_view field : fields) text.append(field).push_back('\0');
  };
  for (const Replacement &file : journal.files) {
    add({file.goes ? "gone" : "file", file.path, file.stamp, file.fresh, file.kept});
    if (const auto &now = file.difference; now && now->text.find('\0') == std::string::npos)
      add({"text", std::to_string(now->first), std::to_string(now->last), now->text, ""});
  }
  for (const Patch &patch : journal.patches)
    add({"patch", patch.path, std::to_string(patch.offset), patch.old, patch.now});
  return text;
}

Journal Parsed(std::string_view text) {
  std::vector<std::string> fields;
  for (size_t end; (end = text.find('\0')) != std::string_view::npos; text.remove_prefix(end + 1))
    fields.emplace_back(text.substr(0, end));
  Journal journal;
  for (size_t i = 0; i + 5 <= fields.size(); i += 5) {
    if (fields[i] == "text" && !journal.files.empty())
      journal.files.back().difference = {ParseNumber<size_t>(fields[i + 1]).value_or(0),
                                         ParseNumber<size_t>(fields[i + 2]).value_or(0), fields[i + 3]};
    else if (fields[i] != "patch")
      journal.files.push_back({fields[i + 1], fields[i + 2], fields[i + 3], fields[i + 4], fields[i] == "gone"});
    else if (const auto offset = ParseNumber<off_t>(fields[i + 2]))
      journal.patches.push_back({fields[i + 1], *offset, fields[i + 3], fields[i + 4]});
  }
  return journal;
}

// Hidden names beside the file, always the same: what a killed process leaves behind is written over.
std::string Beside(const std::string &path, const char *ending) {
  const size_t name = path.rfind('/') + 1;
  return path.substr(0, name) + "." + path.substr(name) + ending;
}

// A new file that is complete on the disk. One that takes another's place lets in whom that lets in.
bool WriteNew(const std::string &path, const std::string &text, mode_t mode, const std::string &place = "",
              const struct stat *old = nullptr) {
  unlink(path.c_str());
  Fd fd = Open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
  return fd && (old ? KeepRights(place, *old, fd) : fchmod(fd.Get(), mode) == 0) && WriteAll(fd.Get(), text) &&
         fsync(fd.Get()) == 0 && close(fd.Release()) == 0;
}

bool Exists(const std::string &path) { return access(path.c_str(), F_OK) == 0; }

bool TakePlace(const Replacement &file) {
  unlink(file.kept.c_str());  // of an earlier time
  return (file.stamp.empty() || link(file.path.c_str(), file.kept.c_str()) == 0) &&
         rename(file.fresh.c_str(), file.path.c_str()) == 0;
}

Difference DifferenceOf(std::string_view old, std::string_view now) {
  const auto first = std::mismatch(old.begin(), old.end(), now.begin(), now.end()).first - old.begin();
  old.remove_prefix(first), now.remove_prefix(first);
  const auto last = std::mismatch(old.rbegin(), old.rend(), now.rbegin(), now.rend()).first - old.rbegin();
  now.remove_suffix(last);
  return {static_cast<size_t>(first), static_cast<size_t>(last), std::string(now)};
}
std::string Changed(const std::string &old, const Difference &now) {
  return old.substr(0, now.first) + now.text + old.substr(old.size() - std::min(now.last, old.size()));
}

std::vector<std::string_view> Lines(std::string_view text) {
  std::vector<std::string_view> lines;
  ForEachLine(text, [&](std::string_view line) { lines.push_back(line); });
  return lines;
}

// The old text with what others have changed in the new one: an account more, say, or another password. Nothing where that
// isn't in one place, which the old text has, too.
std::optional<std::string> WithLaterLines(std::string old, std::string_view fresh, std::string_view now) {
  if (!old.empty() && old.back() != '\n') old += '\n';
  std::vector<std::string_view> lines = Lines(old);
  const auto ours = Lines(fresh), theirs = Lines(now);
  const auto [from, to] = std::mismatch(ours.begin(), ours.end(), theirs.begin(), theirs.end());
  auto fromEnd = ours.end(), toEnd = theirs.end();
  for (; fromEnd != from && toEnd != to && fromEnd[-1] == toEnd[-1]; fromEnd--) toEnd--;
  if (fromEnd == from && fromEnd != ours.end()) fromEnd++, toEnd++;  // what was added stands before this line
  auto place = lines.end();
  if (from != fromEnd) {
    place = std::search(lines.begin(), lines.end(), from, fromEnd);
    if (place == lines.end() || std::search(place + 1, lines.end(), from, fromEnd) != lines.end()) return std::nullopt;
  }
  lines.insert(lines.erase(place, place + (fromEnd - from)), to, toEnd);
  std::string text;
  for (const std::string_view line : lines) text += line;
  return text;
}

bool GiveBackPlace(const Replacement &file) {
  if (Exists(file.fresh)) return true;  // it never took the place
  const auto now = ReadFile(file.path);
  if (now && file.difference && Stamp(file.kept) == file.stamp) {  // else the kept one has it already
    const auto old = file.stamp.empty() ? "" : ReadFile(file.kept);
    if (!old) return false;
    const std::string fresh = Changed(*old, *file.difference);
    if (*now != fresh) {
      const auto both = WithLaterLines(*old, fresh, *now);
      if (file.stamp.empty()) return !both || ReplaceFile(file.path, *both) == 0;
      if (!both) LOG(LOG_ERR, "%s loses what others have changed in it", file.path.c_str());
      if (both && ReplaceFile(file.kept, *both) != 0) return false;
    }
  }
  if (file.stamp.empty()) return unlink(file.path.c_str()) == 0 || errno == ENOENT;
  return !Exists(file.kept) || rename(file.kept.c_str(), file.path.c_str()) == 0;
}

// Another program may hold its file for long, and whoever looks up an account waits for this process.
bool LockWhole(const Fd &file) {
  for (Deadline end(3); !SetLock(file, F_WRLCK);)
    if (!end.Sleep()) return false;
  return true;
}

// Writes only where the expected bytes stand: others may have changed the file since.
bool Write(const std::string &path, off_t offset, const std::string &expected, const std::string &bytes, bool lock) {
  const Fd fd = KeptFromForks::Opened([&] { return Open(path.c_str(), O_RDWR); });
  std::string found(expected.size(), '\0');
  if (!fd || (lock && !LockWhole(fd)) || pread(fd.Get(), found.data(), found.size(), offset) < 0) return false;
  if (found != expected) return true;
  return pwrite(fd.Get(), bytes.data(), bytes.size(), offset) == static_cast<ssize_t>(bytes.size()) &&
         fsync(fd.Get()) == 0;
}

bool Undo(const Journal &journal, bool lock) {
  bool done = true;
  for (const Patch &patch : journal.patches) done &= Write(patch.path, patch.offset, patch.now, patch.old, lock);
  for (const Replacement &file : journal.files) done &= GiveBackPlace(file);
  return done;
}

void SyncFolder(const std::string &path) {
  const Fd folder = Open(path.substr(0, path.rfind('/') + 1).append(".").c_str(), O_RDONLY | O_DIRECTORY);
  if (folder) fsync(folder.Get());
}

void CleanUp(const Journal &journal, const std::string &path) {
  for (const Replacement &file : journal.files) SyncFolder(file.path);
  unlink(path.c_str());  // first: without it the other names mean nothing
  for (const Replacement &file : journal.files) {
    unlink(file.fresh.c_str());
    unlink(file.kept.c_str());
  }
}

bool RemoveGone(const Journal &journal) {
  struct stat status;
  bool done = true;
  for (const Replacement &file : journal.files)  // another program may have made a new one already
    if (file.goes && stat(file.path.c_str(), &status) == 0 && status.st_size == 0)
      done &= unlink(file.path.c_str()) == 0;
  return done;
}

std::string UndoingOf(const std::string &journal) { return journal + ".undo"; }

}  // namespace

TogetherLock::TogetherLock(const std::string &journal, int seconds, Place caller)
    : lock_(journal, seconds), isReady_(lock_.Code() == 0) {
  if (!isReady_)
    FAIL_AT(caller, lock_.Code(), "Failed to lock %s, errno=%m", journal.c_str());
  else
    isReady_ = FinishTogether(journal, caller) == 0;
}

int ReplaceTogether(const std::string &path, const std::vector<NewText> &texts, const std::vector<Patch> &patches,
                    Place caller) {
  Journal journal{{}, patches};
  bool written = true;
  for (const NewText &text : texts) {
    const std::string target = FollowLinks(text.path);
    struct stat old;
    const bool exists = stat(target.c_str(), &old) == 0;
    // Of one file under two names, the last text counts.
    std::erase_if(journal.files, [&](const Replacement &other) { return other.path == target; });
    journal.files.push_back({target, Stamp(target), Beside(target, ".new"), Beside(target, ".old"), text.mode == kGone,
                             DifferenceOf(ReadFile(target).value_or(""), text.text)});
    written = written && WriteNew(journal.files.back().fresh, text.text, text.mode, target, exists ? &old : nullptr);
  }
  const std::string fresh = path + ".new";
  if (!written || !WriteNew(fresh, Written(journal), 0600) || rename(fresh.c_str(), path.c_str()) != 0) {
    const int saved = errno;
    unlink(fresh.c_str());
    CleanUp(journal, path);
    errno = saved;
    return FAIL_AT(caller, kErrWrite, "Failed to write beside %s, errno=%m", texts.front().path.c_str());
  }
  SyncFolder(path);

  // From here on a killed change is completed by the next caller.
  const char *failed = nullptr;
  for (const Replacement &file : journal.files)
    if (!failed && !TakePlace(file)) failed = file.path.c_str();
  for (const Patch &patch : patches)
    if (!failed && !Write(patch.path, patch.offset, patch.old, patch.now, false)) failed = patch.path.c_str();
  if (!failed) {
    if (RemoveGone(journal)) CleanUp(journal, path);
    return 0;
  }
  const int saved = errno;
  const std::string undoing = UndoingOf(path);
  const bool isNoted = rename(path.c_str(), undoing.c_str()) == 0;  // a full disk may have no room for the name
  if (Undo(journal, false)) CleanUp(journal, isNoted ? undoing : path);
  errno = saved;
  return FAIL_AT(caller, kErrRename, "Failed to replace %s, errno=%m", failed);
}

int FinishTogether(const std::string &path, Place caller) {
  std::string name = path;
  auto text = ReadFile(name);
  if (!text && errno == ENOENT) text = ReadFile(name = UndoingOf(path));
  if (!text) return errno == ENOENT ? 0 : FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", name.c_str());
  const Journal journal = Parsed(*text);
  std::deque<ChangeLock> held;  // who has read one of them for a change would write over the new one
  for (const Replacement &file : journal.files)
    if (held.emplace_back(file.path, 3).Code() == kErrLock)
      return FAIL_AT(caller, kErrLock, "Failed to lock %s, errno=%m", file.path.c_str());
  // Where another program has written one of the old files since, that one stays, and so do the others.
  const auto isOvertaken = [](const Replacement &file) { return Exists(file.fresh) && Stamp(file.path) != file.stamp; };
  if (name != path || std::any_of(journal.files.begin(), journal.files.end(), isOvertaken)) {
    if (!Undo(journal, true)) return FAIL_AT(caller, kErrRename, "Failed to take back %s, errno=%m", path.c_str());
    CleanUp(journal, name);
    return 0;
  }
  for (const Replacement &file : journal.files)
    if (Exists(file.fresh) && !TakePlace(file))
      return FAIL_AT(caller, kErrRename, "Failed to replace %s, errno=%m", file.path.c_str());
  for (const Patch &patch : journal.patches)
    if (!Write(patch.path, patch.offset, patch.old, patch.now, true))
      return FAIL_AT(caller, kErrWrite, "Failed to write %s, errno=%m", patch.path.c_str());
  if (RemoveGone(journal)) CleanUp(journal, path);
  return 0;
}
