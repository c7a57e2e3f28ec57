// Where processes see a folder: its volume may be mounted at several places, and containers and services have mounts of their
// own.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "common/kernel/mounts.h"

struct FolderView {
  std::string path;                // as the links in /proc tell it
  std::vector<std::string> inner;  // what is mounted below it
  bool isAlone;                    // only it, or a part of it, is mounted there, and stays so under any name
  bool Has(std::string_view file) const;
};

bool HasFile(const std::vector<FolderView> &views, std::string_view file);

class FolderViews {
 public:
  explicit FolderViews(const std::string &folder, Place caller = Here());
  explicit operator bool() const { return isKnown_; }  // else the mount table can't be read, which is recorded

  dev_t device = 0;  // that its files are on
  bool isMountPoint = false;
  std::vector<FolderView> here;  // where this process sees it
  // Where another one does, which is named as "/proc/1". Most share a few mount tables: each is read once.
  const std::vector<FolderView> &Of(const std::string &process);
  // Whether a path names a file in it for this process, or for one of those that were asked about.
  bool Has(std::string_view file) const;

 private:
  std::vector<FolderView> Find(const std::vector<Mount> &mounts, const std::string &root) const;

  bool isKnown_ = false;
  std::string place_;  // in its file system, "" for the whole of that
  std::map<std::string, std::vector<FolderView>> others_;
};

// What a link in /proc names; empty when it can't be read.
std::string LinkTarget(const std::string &path);
