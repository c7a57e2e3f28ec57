// Files that a user or another machine may have made: however large one is, no more of it is held than can be meant.
#pragma once

#include <optional>
#include <string>

#include "base/system.h"

// The content; nothing, with EFBIG, when there is more.
inline std::optional<std::string> ReadAtMost(size_t most, int fd) {
  std::string text;
  char block[16384];
  for (;;) {
    const ssize_t count = TEMP_FAILURE_RETRY(read(fd, block, sizeof block));
    if (count < 0) return std::nullopt;
    if (count == 0) return text;
    text.append(block, static_cast<size_t>(count));
    if (text.size() > most) return errno = EFBIG, std::nullopt;
  }
}

// Line by line:
//
//   ShortLines lines(Open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK), 511);
//   while (const auto line = lines.Next()) ...
class ShortLines {
 public:
  ShortLines(Fd file, size_t longest) : file_(file ? fdopen(file.Get(), "r") : nullptr), longest_(longest) {
    if (file_) file.Release();
  }
  explicit operator bool() const { return file_ != nullptr; }

  // The next one, without its end; nothing where there is none, or a longer one.
  std::optional<std::string> Next() {
    std::string line;
    int letter = EOF;
    while (file_ && (letter = getc_unlocked(file_.get())) != EOF && letter != '\n') {
      if (line.size() == longest_) return std::nullopt;
      line += static_cast<char>(letter);
    }
    return letter == EOF && line.empty() ? std::nullopt : std::optional(std::move(line));
  }
  bool IsAtEnd() const { return file_ && feof(file_.get()); }

 private:
  File file_;
  size_t longest_;
};
