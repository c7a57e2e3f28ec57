/*
 * Reads, writes and finds small files, and keeps "nothing there" apart from "could not look" where
 * callers need that.
 */
#include "common/common.h"

#include <glob.h>

// A file that starts with a line end gives an empty string, not nothing.
std::optional<std::string> ReadFirstLine(const std::string &path) {
  auto text = ReadFile(path);
  if (!text || text->empty()) return std::nullopt;
  text->resize(std::min(text->find('\n'), text->size()));
  return text;
}

// Neither creates nor shortens the file.
bool WriteInto(const std::string &path, std::string_view text) {
  const Fd fd = Open(path.c_str(), O_WRONLY);
  return fd && WriteAll(fd.Get(), text);
}

// A folder that can't be read for want of descriptors or memory is no empty one.
static int IsFailure(const char *, int error) {
  // A nonzero answer makes glob() give up; after other errors, such as a folder without
  // permission, it goes on.
  return error == EMFILE || error == ENFILE || error == ENOMEM || error == EIO;
}

std::optional<std::vector<std::string>> Glob(const std::string &pattern) {
  glob_t found{};
  const int result = glob(pattern.c_str(), 0, IsFailure, &found);
  std::optional<std::vector<std::string>> paths;
  if (result == 0)
    paths.emplace(found.gl_pathv, found.gl_pathv + found.gl_pathc);
  else if (result == GLOB_NOMATCH)
    paths.emplace();
  else if (result == GLOB_NOSPACE)
    FAIL(kErrNoMemory, "out of memory to alloc glob function when looking for:%s", pattern.c_str());
  else
    FAIL(kErrRead, "read error :%s", pattern.c_str());
  // The paths have been copied into strings by now.
  globfree(&found);
  return paths;
}
