#include "common/common.h"

#include "ea/ea_internal.h"

namespace {

constexpr size_t kLongestWhole = 242;  // with '@' and a stream's name it makes 255 bytes
constexpr int kLongestFolder = 4095, kLongestPath = 4096;

// A longer name is cut, but for its extension; a mark made from what is lost keeps alike names apart.
std::string Shorten(const std::string &name) {
  if (name.size() <= kLongestWhole) return name;
  constexpr std::string_view kMarks = "1234567890abcdefghijklmnopqrstuvwxyz-_=+';[]{}~`.!@#$%^&*() ";
  unsigned sum = 0;
  for (size_t i = kLongestWhole - 1; i < name.size(); i++) sum += static_cast<unsigned char>(name[i]);
  const size_t dot = name.rfind('.');
  const std::string extension = dot != std::string::npos && dot + 6 >= name.size() ? name.substr(dot) : "";
  return name.substr(0, kLongestWhole - 1 - extension.size()) + kMarks[sum % kMarks.size()] + extension;
}

int Give(const std::string &path, char *buffer, int size, Place caller = Here()) {
  if (CopyText(buffer, static_cast<size_t>(size), path)) return 0;
  TLIBCErrSetEx(kErrNameTooLong, caller.file, caller.line);
  return errno = ENAMETOOLONG, -1;
}

}  // namespace

EAFilePath::EAFilePath(std::string_view path) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  const size_t at = path.rfind('/') + 1;  // 0 when there is no slash
  folder = path.substr(0, at);
  name = path.substr(at);
  if (name != "." && name != "..") return;
  const Heap<char> real(realpath(std::string(path).c_str(), nullptr));
  name.clear();
  if (real) *this = EAFilePath(real.get());
}

std::string EAFilePath::StreamName(const char *stream) const { return Shorten(name) + '@' + stream; }

int TEBOEADirPath(int layout, const char *path, char *buffer, int size) {
  if (INVALID(!path || !*path || !buffer || size < 1)) return errno = ENOENT, -1;
  const EAFilePath file(path);
  const std::string folder = file.folder + kEAFolder;
  return Give(layout == EA_LAYOUT_FILE ? folder : folder + '/' + file.name, buffer, std::min(size, kLongestFolder));
}

int TEBOEAPathNoADFS(int layout, const char *path, const char *stream, char *buffer, int size) {
  if (INVALID(!path || !*path || !stream || !buffer || size < 1)) return errno = ENOENT, -1;
  const EAFilePath file(path);
  const std::string name = layout == EA_LAYOUT_FILE ? file.StreamName(stream) : file.name + '/' + stream;
  return Give(file.folder + kEAFolder + '/' + name, buffer, std::min(size, kLongestPath));
}

int TEBOEAADPath(const char *path, char *buffer, int size) {
  if (INVALID(!path || !buffer || size < 1)) return -1;
  const EAFilePath file(path);
  if (file.name.size() > kLongestWithAppleDouble) return RECORD(kErrNameTooLong);
  return Give(file.folder + "._" + file.name, buffer, size);
}

int TEBOEAPath(int layout, const char *path, const char *stream, char *buffer, int size, int appleDouble) {
  if (INVALID(appleDouble != 0 && appleDouble != 1)) return -1;
  return appleDouble ? TEBOEAADPath(path, buffer, size) : TEBOEAPathNoADFS(layout, path, stream, buffer, size);
}
