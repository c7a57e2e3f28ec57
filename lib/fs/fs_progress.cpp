// What others can see of long tasks.
#include "common/common.h"

#include "fs/fs_internal.h"

int FSShortDevName(const char *device, char *name, int size) {
  if (!device || !name || size < 1) return RECORD(kErrBadParameter);
  std::string text = BaseName(device);
  if (strncmp(device, "/dev/", 5) == 0) {
    text = device + 5;
    std::replace(text.begin(), text.end(), '/', '.');
  }
  return CopyText(name, static_cast<size_t>(size), text) ? 0 : RECORD(kErrFailure);
}

std::string ProgressPath(const char *tool, const char *device) {
  char name[NAME_MAX] = "";
  FSShortDevName(device, name, sizeof name);
  return std::string("/tmp/") + tool + ".progress." + name;
}

int WriteProgress(const std::string &path, const std::string &text, Place caller) {
  const int code = ReplaceFile(path, text + '\n', 0644, Links::kReplace);
  return code ? FAIL_AT(caller, code, "Failed to write file: %s , errno : %m", path.c_str()) : 0;
}

std::optional<std::string> ReadProgress(const std::string &path, Place caller) {
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  struct stat status;
  const bool isOurs = file && fstat(file.Get(), &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == 0;
  auto text = isOurs ? ReadAll(file.Get()) : std::nullopt;
  if (text) return text;
  const int code = !file && errno == ENOENT ? kErrVanished : kErrOpen;
  LogLine(LOG_DEBUG, caller.file, caller.line, "Failed to open file: %s , errno : %m", path.c_str());
  TLIBCErrSetEx(code, caller.file, caller.line);
  return std::nullopt;
}
