// What the indexes of files and of media hear of a file or folder that has been copied or moved, or is gone.
#pragma once

#include <sys/stat.h>
#include <tebosdk/steps/index.h>

#include "common/failure.h"

struct Indexes {
  bool files, media;
};

inline void TellIndexes(const char *source, const char *target, bool isMoved, Indexes which) {
  const KeepRecord keep;
  struct stat status;
  if (isMoved) {
    if (which.media) TEBOIndex(target, source, INDEX_RENAMED);
    if (which.files) TLIBTeboFileIndexAdd(source, nullptr, INDEX_FOLDER_DELETED);
    if (which.files) TLIBTeboFileIndexAdd(target, nullptr, INDEX_FOLDER_ADDED);
  } else {
    const bool isFolder = which.media && stat(target, &status) == 0 && S_ISDIR(status.st_mode);
    if (which.media) TEBOIndex(target, nullptr, isFolder ? INDEX_FOLDER_ADDED : INDEX_ADDED);
    if (which.files) TLIBTeboFileIndexAdd(target, nullptr, INDEX_ADDED);
  }
}

inline void TellIndexesOfEnd(const char *path, Indexes which) {
  const KeepRecord keep;
  if (which.media) TEBOIndex(path, nullptr, INDEX_MEDIA_FOLDER_DELETED);
  if (which.files) TLIBTeboFileIndexAdd(path, nullptr, INDEX_FOLDER_DELETED);
}

// Lines for many files, which share their way to the disk.
class IndexesTogether {
 public:
  IndexesTogether() { TEBOIndexTogether(1); }
  ~IndexesTogether() { TEBOIndexTogether(0); }
  IndexesTogether(const IndexesTogether &) = delete;
  IndexesTogether &operator=(const IndexesTogether &) = delete;
};
