#include "common/common.h"

#include "common/folders.h"
#include "common/kernel/mounts.h"
#include "copy/copy_internal.h"

// A folder's path as those below it begin.
static std::string Above(const std::string &folder) { return folder == "/" ? "" : folder; }

static bool IsBelow(const std::string &path, const std::string &folder) {
  return path.starts_with(Above(folder) + '/');
}

// Where an open file or folder is, without links and as its folders list it: some file systems ignore case.
static std::string PlaceOf(const std::string &path) {
  const Fd file = Open(path.c_str(), O_PATH);
  const Heap<char> place(file ? realpath(Reach(file.Get()).c_str(), nullptr) : nullptr);
  return place ? place.get() : "";
}

// The same of a path whose last name may be yet to come.
static std::string RealPath(const std::string &path) {
  if (std::string place = PlaceOf(path); !place.empty()) return place;
  const std::string folder = PlaceOf(FolderOf(path));
  return folder.empty() ? "" : Above(folder) + '/' + BaseName(std::string(WithoutSlash(path)));
}

// A path's file system, and where it lies there: a folder may be mounted at several places.
static std::pair<dev_t, std::string> PlaceOnDisk(const std::vector<Mount> &mounts, const std::string &path) {
  const Mount *found = nullptr;
  for (const Mount &mount : mounts)
    if (IsAtOrBelow(path, Above(mount.path)) && (!found || mount.path.size() >= found->path.size())) found = &mount;
  if (!found) return {};
  return {found->device, Above(found->root) + path.substr(Above(found->path).size())};
}

bool LiesIn(const std::string &path, const std::string &folder) {
  const std::string inner = RealPath(path), outer = PlaceOf(folder);
  if (inner.empty() || outer.empty()) return false;
  if (IsBelow(inner, outer)) return true;
  const auto mounts = ReadMounts();
  if (!mounts) return true;
  const auto [innerDisk, innerPlace] = PlaceOnDisk(*mounts, inner);
  const auto [outerDisk, outerPlace] = PlaceOnDisk(*mounts, outer);
  return innerDisk == outerDisk && IsBelow(innerPlace, outerPlace);
}
