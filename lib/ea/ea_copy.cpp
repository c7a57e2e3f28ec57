#include "common/common.h"

#include <teboacl.h>
#include <tebosdk/copy.h>
#include <tebosdk/ea.h>

#include "ea/ea_internal.h"

namespace {

bool Exists(const std::string &path) { return access(path.c_str(), F_OK) == 0; }

int MakeFolder(const std::string &folder) {
  const AsRoot root;
  if (mkdir(folder.c_str(), 0777) != 0)
    return errno == EEXIST ? 0 : FAIL(kErrMakeFolder, "Failed to mkdir %s. %m", folder.c_str());
  if (chmod(folder.c_str(), 0777) != 0) return FAIL(kErrCommand, "Failed to chmod %s. %m", folder.c_str());
  TEBOACLSetEADirACL(folder.c_str());
  return 0;
}

}  // namespace

int TEBOEACopyEx(const char *source, const char *destination, int move, int streamFolder, int sourceType,
                 int destinationType, int, int, TEBO_EA_COPIER copier) {
  if (INVALID(!source || !*source || !destination || !*destination)) return -1;
  const bool appleDouble = EAIsAppleDouble(sourceType);
  const std::string folder = EAFolder(source);
  std::vector<std::pair<std::string, std::string>> files;
  if (appleDouble)
    files = {{EAAppleDoublePath(source), EAAppleDoublePath(destination)}};
  else if (Exists(folder))
    for (const char *stream : kEAStreams)
      files.emplace_back(EAStreamPath(source, stream), EAStreamPath(destination, stream));
  std::erase_if(files, [](const auto &file) { return !Exists(file.first); });
  const std::string older = EAStreamFolder(source);
  const bool hasOlder = !appleDouble && (move || streamFolder) && Exists(older);
  if (files.empty() && !hasOlder) return 0;

  if (appleDouble != EAIsAppleDouble(destinationType))
    return FAILED("EACopy fail: from [%s] to [%s]", source, destination), -4;
  if (!appleDouble && MakeFolder(EAFolder(destination)) < 0) return -1;
  const TEBOCopyArgs options = {.overwrite = 1, .move = move, .keepOwner = 1};
  for (const auto &[from, to] : files) {
    const int result =
        copier ? copier(from.c_str(), to.c_str())
               : TEBOCopyFileExI(from.c_str(), to.c_str(), &options, sourceType, destinationType, 0, nullptr);
    if (result < 0) return FAILED_BY("Failed to cp -f %s %s. %m", from.c_str(), to.c_str());
    if (copier && move) unlink(from.c_str());
  }
  if (hasOlder && TEBOCopyDirectoryI(older.c_str(), EAStreamFolder(destination).c_str(), &options, sourceType,
                                     destinationType, 0) < 0)
    return -1;
  if (move && !appleDouble) rmdir(folder.c_str());  // only when it was the last one's
  return 0;
}
