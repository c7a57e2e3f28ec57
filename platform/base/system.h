// What every source file of the project stands on: handles that give themselves back, texts, and small files.
#pragma once

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <stdarg.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <concepts>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A file descriptor, closed with its scope; errno stays as it was.
class Fd {
 public:
  explicit Fd(int fd = -1) : fd_(fd) {}
  Fd(Fd &&other) noexcept : fd_(other.Release()) {}
  Fd &operator=(Fd &&other) noexcept {
    Reset(other.Release());
    return *this;
  }
  ~Fd() { Reset(); }
  explicit operator bool() const { return fd_ >= 0; }
  int Get() const { return fd_; }
  int Release() { return std::exchange(fd_, -1); }
  void Reset(int fd = -1) {
    const int saved = errno;
    if (fd_ >= 0) close(fd_);
    fd_ = fd;
    errno = saved;
  }

 private:
  int fd_;
};

inline Fd Open(const char *path, int flags, mode_t mode = 0644) { return Fd(open(path, flags | O_CLOEXEC, mode)); }

struct CallFclose {
  void operator()(FILE *file) const { fclose(file); }
};
struct CallClosedir {
  void operator()(DIR *dir) const { closedir(dir); }
};
struct CallFree {
  void operator()(void *block) const { free(block); }
};
using File = std::unique_ptr<FILE, CallFclose>;
using Dir = std::unique_ptr<DIR, CallClosedir>;
template <class T>
using Heap = std::unique_ptr<T, CallFree>;  // what malloc gave

[[gnu::format(printf, 1, 2)]] inline std::string Format(const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char *text = nullptr;
  const int length = vasprintf(&text, format, arguments);
  va_end(arguments);
  if (length < 0) return {};
  Heap<char> owner(text);
  return std::string(text, static_cast<size_t>(length));
}

// Fills a caller's buffer. False when the text doesn't fit: then the buffer holds what does.
inline bool CopyText(char *buffer, size_t size, std::string_view text) {
  if (!buffer || size == 0) return false;
  const size_t length = text.copy(buffer, size - 1);
  buffer[length] = '\0';
  return length == text.size();
}

inline constexpr std::string_view kBlanks = " \t\r\n\v\f";

inline std::string_view Trim(std::string_view text) {
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

// The pieces between the delimiters, without the empty ones. They point into the text.
inline std::vector<std::string_view> Split(std::string_view text, std::string_view delimiters = kBlanks) {
  std::vector<std::string_view> pieces;
  for (size_t end = 0, start; (start = text.find_first_not_of(delimiters, end)) != std::string_view::npos;) {
    end = std::min(text.find_first_of(delimiters, start), text.size());
    pieces.push_back(text.substr(start, end - start));
  }
  return pieces;
}

template <std::same_as<std::string> Text>
void Split(Text &&text, std::string_view delimiters = kBlanks) = delete;  // the pieces would outlive it

// A number that the whole text, but for blanks around it, makes up.
template <class Number = int>
std::optional<Number> ParseNumber(std::string_view text, int base = 10) {
  text = Trim(text);
  if (base == 16 && (text.starts_with("0x") || text.starts_with("0X"))) text.remove_prefix(2);
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

// Reads to the end: the size that /proc and /sys give for their files is no help.
inline std::optional<std::string> ReadAll(int fd) {
  std::string text;
  char block[16384];
  for (;;) {
    const ssize_t count = read(fd, block, sizeof block);
    if (count > 0) text.append(block, static_cast<size_t>(count));
    if (count == 0) return text;
    if (count < 0 && errno != EINTR) return std::nullopt;
  }
}

// The content of a file; nothing and errno when it can't be read.
inline std::optional<std::string> ReadFile(const char *path) {
  const Fd fd = Open(path, O_RDONLY);
  if (!fd) return std::nullopt;
  return ReadAll(fd.Get());
}
inline std::optional<std::string> ReadFile(const std::string &path) { return ReadFile(path.c_str()); }

inline bool WriteAll(int fd, std::string_view text) {
  while (!text.empty()) {
    const ssize_t count = write(fd, text.data(), text.size());
    if (count < 0 && errno != EINTR) return false;
    if (count > 0) text.remove_prefix(static_cast<size_t>(count));
  }
  return true;
}
