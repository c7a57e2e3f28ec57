/*
 * Translates a folder into its place within its file system, then searches a mount table for
 * mounts that show this place, something above it or a part of it. The constructor does so for the
 * calling process; others are added when asked about, kept by mount table and root. Files are then
 * matched by their paths as text, so an answer is as old as the tables that were read.
 */
#include "common/common.h"

#include "common/volumes/folder_views.h"

#include <limits.h>

#include "common/folders.h"

namespace {

// So that what lies below it begins with a slash.
std::string Prefix(const std::string &folder) { return folder == "/" ? "" : folder; }

}  // namespace

std::string LinkTarget(const std::string &path) {
  char target[PATH_MAX];
  const ssize_t length = readlink(path.c_str(), target, sizeof target);
  return length > 0 ? std::string(target, static_cast<size_t>(length)) : "";
}

bool FolderView::Has(std::string_view file) const {
  const auto below = [file](std::string_view folder) {
    // The rest of "/a/bc" after "/a/b" is "c", which is refused below; "no" makes a path with
    // another beginning fail the same way.
    const std::string_view rest = file.starts_with(folder) ? file.substr(folder.size()) : "no";
    return rest.empty() || rest[0] == '/' || rest == " (deleted)";
  };
  return !file.empty() && below(path) && std::none_of(inner.begin(), inner.end(), below);
}

bool HasFile(const std::vector<FolderView> &views, std::string_view file) {
  return std::any_of(views.begin(), views.end(), [file](const FolderView &view) { return view.Has(file); });
}

FolderViews::FolderViews(const std::string &folder, Place caller) {
  const auto mounts = ReadMounts(caller);
  if (!mounts) return;
  const Mount *mount = nullptr;
  // Of several mounts on one path the last in the table wins, as it covers the others.
  for (const Mount &each : *mounts)
    if (IsAtOrBelow(folder, Prefix(each.path)) && (!mount || each.path.size() >= mount->path.size())) mount = &each;
  if (!mount) return;
  isKnown_ = true;
  isMountPoint = folder == mount->path;
  device = mount->device;
  // With the root "/data" mounted on "/volume1", the folder "/volume1/photo" has the place
  // "/data/photo".
  place_ = Prefix(mount->root) + folder.substr(Prefix(mount->path).size());
  // Find compares with device, isMountPoint and place_, so these have to be set before.
  here = Find(*mounts, "");
}

const std::vector<FolderView> &FolderViews::Of(const std::string &process) {
  const std::string table = LinkTarget(process + "/ns/mnt"), root = LinkTarget(process + "/root");
  if (table.empty() || table == LinkTarget("/proc/self/ns/mnt")) return here;
  const auto known = others_.find(table + root);
  if (known != others_.end()) return known->second;
  static const std::vector<FolderView> none;
  const auto mounts = ReadMountsOf(process);
  return mounts ? others_[table + root] = Find(*mounts, Prefix(root)) : none;  // else it has ended
}

bool FolderViews::Has(std::string_view file) const {
  return HasFile(here, file) ||
         std::any_of(others_.begin(), others_.end(), [file](const auto &other) { return HasFile(other.second, file); });
}

std::vector<FolderView> FolderViews::Find(const std::vector<Mount> &mounts, const std::string &root) const {
  std::vector<FolderView> views;
  for (const Mount &mount : mounts) {
    const std::string source = Prefix(mount.root);
    // For the place "/data/photo", a mount of "/data" on "/mnt" shows the whole at "/mnt/photo";
    // one of "/data/photo/a" on "/x" shows a part, and its view is "/x".
    const bool isWhole = IsAtOrBelow(place_, source) && (source != place_ || isMountPoint);
    if (mount.device != device || source.ends_with("//deleted") || !(isWhole || IsAtOrBelow(source, place_))) continue;
    const std::string path = Prefix(mount.path) + (isWhole ? place_.substr(source.size()) : "");
    // Some services have what they may write to mounted on itself: that leaves with the name.
    const bool isOnItself = !isWhole && std::any_of(views.begin(), views.end(), [&](const FolderView &view) {
      return !view.isAlone && view.path + source.substr(place_.size()) == root + path;
    });
    FolderView view = {root + path, {}, !isWhole && !isOnItself};
    for (const Mount &other : mounts)
      if (other.path.size() > path.size() && other.IsBelow(path)) view.inner.push_back(root + other.path);
    views.push_back(std::move(view));
  }
  return views;
}
