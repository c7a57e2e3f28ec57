// Files for tools that are in memory alone.
#pragma once

#include <sys/mman.h>

#include "base/system.h"

// A text that a tool reads as a file, or a file that it writes, as long as the object lives.
class MemoryFile {
 public:
  explicit MemoryFile(std::string_view text = {})
      : file_(memfd_create("text", MFD_CLOEXEC)),
        path_(Format("/proc/%d/fd/%d", getpid(), file_.Get())),
        isWhole_(file_ && WriteAll(file_.Get(), text)) {}
  explicit operator bool() const { return isWhole_; }
  const std::string &Path() const { return path_; }

 private:
  Fd file_;
  std::string path_;
  bool isWhole_;
};
