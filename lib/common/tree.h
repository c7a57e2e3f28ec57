// Folder trees, walked from descriptors: below the folder that was named no path is looked up, and no link followed.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "base/system.h"
#include "common/failure.h"

// Deletes a folder with all below it, or a file or link itself; nothing there is no failure. Nothing is deleted where
// anything is mounted at the path or below it. 0; -1, recorded in the caller's name, with whatever could be deleted gone.
int RemoveTree(const std::string &path, Place caller = Here());
int RemoveTree(int folder, const std::string &name, Place caller = Here());  // `name` in an open folder

// A way down a tree and up again. However deep it leads, only its last folders are held open.
class Descent {
 public:
  explicit Descent(Fd top = Fd());
  explicit operator bool() const { return !levels_.empty(); }
  size_t Depth() const { return levels_.size(); }  // 1 at the top
  int Top() const { return levels_.front().folder.Get(); }
  int Folder() const { return levels_.back().folder.Get(); }
  std::string WayTo(const std::string &name) const;  // from the top to what the folder has by that name
  bool IsOnMountOfTop() const { return levels_.back().mount == levels_.front().mount; }
  // False with errno: then it stands where it stood.
  bool Enter(const std::string &name);
  // Back to the folder above. False with errno, ESTALE when that was moved away meanwhile: the way ends there.
  bool Leave();

 private:
  struct Level {
    std::string name;
    Fd folder;
    uint64_t device, inode, mount;
  };
  static bool Examine(Level *level);
  std::vector<Level> levels_;
};

// A folder below an open one, "" for itself.
Fd OpenBelow(int folder, std::string_view path);

// An entry of an open folder, for functions that want a path.
inline std::string Reach(int folder, const std::string &name) {
  return Format("/proc/self/fd/%d/%s", folder, name.c_str());
}

// The entries of a folder but for "." and "..", in the order in which a disk reads the files fastest, that of the inodes.
// Nothing and errno when it can't be read to its end.
struct FolderEntry {
  ino_t inode;
  unsigned char type;  // as readdir gives it, found out where that doesn't know
  std::string name;
};
std::optional<std::vector<FolderEntry>> ListFolder(int folder);
