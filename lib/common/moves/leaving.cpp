/*
 * Keeps the state of a folder on its way out in the folder's name, so that it outlives the
 * process. BeforeLeaving renames nothing yet; NoteInName gives the folder the name that fits the
 * fields, and can do so again when they have changed. ReadLeaving takes such a name apart for both
 * searches: FindLeaving looks beside one folder, FindUncopied through the top of a volume.
 */
#include "common/common.h"

#include "common/moves/leaving.h"

#include <linux/magic.h>
#include <sys/statfs.h>
#include <tebosdk/ea.h>

#include "common/draft.h"
#include "common/folders.h"
#include "common/moves/move_place.h"
#include "common/tree.h"

namespace {

constexpr char kCarried[] = "carried", kRecorded[] = "recorded";

// For /volume1/web this is "/volume1/@leaving_web."; the last dot keeps out what belongs to web2.
std::string LeavingPrefix(const std::string &folder) {
  const size_t name = folder.rfind('/') + 1;
  return folder.substr(0, name) + kLeaving + folder.substr(name) + '.';
}

// "12-1798470000-123456789": on new disks the first folder always has the same inode, but it was made at another time.
std::string NameOfCopy(const std::string &copy) {
  std::string name = IdentityOf(copy);
  // Dots part the fields of the new name, so "12 1798470000.123456789" must lose its own.
  std::replace_if(
      name.begin(), name.end(), [](char letter) { return letter == ' ' || letter == '.'; }, '-');
  return name;
}

// Behind the prefix, "12-1798470000-123456789.755" gives the copy, the mode 0755 and no carried. A
// third field must be one of the two words. Without a time behind it nothing counts as new; an
// unreadable time is taken as 0.
std::optional<Leaving> ReadLeaving(const std::string &folder, const std::string &path) {
  const std::string prefix = LeavingPrefix(folder);
  if (!path.starts_with(prefix)) return std::nullopt;
  const auto parts = Split(std::string_view(path).substr(prefix.size()), ".");
  const auto mode = parts.size() > 1 ? ParseNumber<mode_t>(parts[1], 8) : std::nullopt;
  if (!mode) return std::nullopt;
  Leaving found = {folder, path, std::string(parts[0]), *mode};
  if (parts.size() == 2) return found;
  found.isRecorded = parts[2] == kRecorded;
  if (!found.isRecorded && parts[2] != kCarried) return std::nullopt;
  // Older versions told no time.
  found.carried = CopyClock::From(parts.size() > 3 ? ParseNumber<int64_t>(parts[3]).value_or(0) : INT64_MAX);
  return found;
}

// On a disk from elsewhere such a name may be a link's.
bool IsFolderOrNothing(const std::string &path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 ? S_ISDIR(status.st_mode) : errno == ENOENT;
}

}  // namespace

Leaving BeforeLeaving(const std::string &folder, const std::string &copy, mode_t mode) {
  return {folder, folder, NameOfCopy(copy), mode};
}

// On failure the path stays as it was, which is still where the folder is. The folder above is
// synced before this returns, as what the caller does next relies on the new name.
bool NoteInName(Leaving *leaving) {
  std::string path = LeavingPrefix(leaving->folder) + Format("%s.%o", leaving->copy.c_str(), leaving->mode);
  if (leaving->carried)
    path += Format(".%s.%lld", leaving->isRecorded ? kRecorded : kCarried,
                   static_cast<long long>(leaving->carried->Since()));
  if (RenameToNew(AT_FDCWD, leaving->path, AT_FDCWD, path) != 0)
    return LOG(LOG_ERR, "Failed to rename %s to %s, errno=%m", leaving->path.c_str(), path.c_str()), false;
  TEBOEARename(leaving->path.c_str(), path.c_str(), -1, &kNoIndex);
  IsSynced(path.substr(0, path.rfind('/') + 1));
  leaving->path = path;
  return true;
}

std::vector<Leaving> FindLeaving(const std::string &folder) {
  const std::string above = folder.substr(0, folder.rfind('/') + 1);
  const Fd entries = Open(above.c_str(), O_RDONLY | O_DIRECTORY);
  std::vector<Leaving> all;
  for (const FolderEntry &entry : ListFolder(entries.Get()).value_or(std::vector<FolderEntry>())) {
    std::string path = above + entry.name;
    // Where only the late folder is left, its path without the ending is returned, so that Remove
    // can still carry over what is in it.
    if (path.ends_with(kLate)) path.resize(path.size() - strlen(kLate));  // the folder itself may be gone
    auto found = ReadLeaving(folder, path);
    if (found && IsFolderOrNothing(path)) all.push_back(std::move(*found));
  }
  return all;
}

std::vector<Leaving> FindUncopied(const std::string &volume) {
  const std::string above = volume + '/';
  const Fd entries = Open(above.c_str(), O_RDONLY | O_DIRECTORY);
  std::vector<Leaving> all;
  for (const FolderEntry &entry : ListFolder(entries.Get()).value_or(std::vector<FolderEntry>())) {
    // The folder's own name may have dots, too. Where the copy was whole, no number stands there.
    const std::string &name = entry.name;
    // "@leaving_my.web.12-5-7.755" is read from its end: the second dot from there stands before
    // 12, which leaves "my.web". In a name that ends with "carried" and a time, a letter follows
    // that dot.
    const size_t copy = name.rfind('.', name.rfind('.') - 1);
    if (entry.type != DT_DIR || !name.starts_with(kLeaving) || copy == name.npos || !isdigit(name[copy + 1])) continue;
    const std::string folder = name.substr(strlen(kLeaving), copy - strlen(kLeaving));
    if (auto found = ReadLeaving(above + folder, above + name)) all.push_back(std::move(*found));
  }
  return all;
}

// Older versions told the inode alone.
bool IsCopyOf(const Leaving &leaving, const std::string &copy) {
  // With the hyphens, 12 fits "12-1798470000-123456789", but 1 doesn't.
  return (NameOfCopy(copy) + '-').starts_with(leaving.copy + '-');
}

bool IsOnFat(const std::string &copy) {
  constexpr uint32_t kExFat = 0x2011BAB0;
  struct statfs status;
  if (statfs(copy.c_str(), &status) != 0) return false;
  const auto type = static_cast<uint32_t>(status.f_type);
  return type == MSDOS_SUPER_MAGIC || type == kExFat;
}
