#include "common/common.h"

#include <tebosdk/fs.h>

#include "ea/ea_internal.h"

namespace {

constexpr size_t kLongestName = 242;  // with '@' and a stream's name it makes 255 bytes

// The folder with its slash, and the name.
std::pair<std::string, std::string> Divide(std::string_view path) {
  if (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  const size_t name = path.rfind('/') + 1;  // 0 when there is no slash
  return {std::string(path.substr(0, name)), std::string(path.substr(name))};
}

// A longer name is cut, but for its extension; a mark made from what is lost keeps alike names apart.
std::string Shorten(const std::string &name) {
  if (name.size() <= kLongestName) return name;
  constexpr std::string_view kMarks = "1234567890abcdefghijklmnopqrstuvwxyz-_=+';[]{}~`.!@#$%^&*() ";
  unsigned sum = 0;
  for (size_t i = kLongestName - 1; i < name.size(); i++) sum += static_cast<unsigned char>(name[i]);
  const size_t dot = name.rfind('.');
  const std::string extension = dot != std::string::npos && dot + 6 >= name.size() ? name.substr(dot) : "";
  return name.substr(0, kLongestName - 1 - extension.size()) + kMarks[sum % kMarks.size()] + extension;
}

}  // namespace

std::string EAFolder(std::string_view path) { return Divide(path).first + "@eaDir"; }

std::string EAStreamPath(std::string_view path, const char *stream) {
  return EAFolder(path) + '/' + Shorten(Divide(path).second) + '@' + stream;
}

std::string EAStreamFolder(std::string_view path) { return EAFolder(path) + '/' + Divide(path).second; }

std::string EAAppleDoublePath(std::string_view path) {
  const auto [folder, name] = Divide(path);
  return folder + "._" + name;
}

bool EAIsAppleDouble(int fileSystemType) { return fileSystemType == FS_VFAT || fileSystemType == FS_NTFS; }
