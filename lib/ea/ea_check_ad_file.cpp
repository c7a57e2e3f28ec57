#include "common/common.h"

#include "ea/ea_internal.h"

int TEBOEACheckADFile(const char *path) {
  if (INVALID(!path || !*path)) return -1;
  const EAFilePath file(path);
  if (!file.name.starts_with("._")) return -2;
  const Fd adouble = Open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  constexpr std::string_view kMagic("\0\5\26\7", 4);
  char magic[4];
  if (!adouble || !ReadAt(adouble.Get(), magic, sizeof magic, 0) || std::string_view(magic, sizeof magic) != kMagic)
    return -3;
  const std::string owner = file.name.substr(2);
  struct stat status;
  return !owner.empty() && lstat((file.folder + owner).c_str(), &status) == 0 ? 0 : kOwnerIsGone;
}
