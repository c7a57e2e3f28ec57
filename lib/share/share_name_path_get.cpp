#include "common/common.h"

#include <tebosdk/volume.h>

#include "share/share_internal.h"

namespace {

struct PathInShare {
  Share share;
  std::string rest;  // what follows the share's folder: "/a/b"
};

// A path below the folder of what an encrypted share holds, "/volume1/@secret@/a", counts as one below the share.
std::optional<PathInShare> FindShare(const char *text, Place caller = Here()) {
  std::string path = text;
  if (path.ends_with('/')) path.pop_back();
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(path.c_str(), &volume) < 0)
    return FAIL_AT(caller, kErrTooSmall, "Fail to parse volume path from [%s]", text);
  std::string folder = volume.root;
  const bool isExternal = volume.type == VOLUME_USB || volume.type == VOLUME_SATA;
  const bool inBin = TLIBCIsJackBrick() && path.find(kShareBin) != std::string::npos;
  if (inBin) {
    char bin[128];
    if (TEBOShareBinPathGet(path.c_str(), bin, sizeof bin) < 0)
      return FAIL_AT(caller, TLIBCErrGet(), "Fail to get share bin path from [%s]", text);
    folder = bin;
  }
  if (inBin || !isExternal) {
    const size_t start = folder.size() + 1;
    if (path.size() <= start || !IsAtOrBelow(path, folder))
      return FAIL_AT(caller, kErrTooSmall, "Fail to parse share name from [%s]", text);
    std::string name = path.substr(start, path.find('/', start) - start);
    const size_t length = name.size();
    if (IsEncryptionShareName(name.c_str())) name = name.substr(1, length - 2);
    path.replace(start, length, name);
    folder = path.substr(0, start + name.size());
  }
  PathInShare found;
  if (TEBOShareGetByAttrStr(folder.c_str(), 1, Out(found.share)) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Fail to get share by path [%s].", folder.c_str());
    return std::nullopt;
  }
  found.rest = path.substr(strlen(found.share->szPath));
  return found;
}

// Such a path may lead out of its share.
bool GoesBack(std::string_view path) { return path.find("/../") != std::string_view::npos || path.ends_with("/.."); }

}  // namespace

int TEBOShareNamePathGet(const char *path, char *name, size_t nameSize, char *sharePath, size_t sharePathSize) {
  if (!path || !name || nameSize < 1 || !sharePath || sharePathSize < 1 || GoesBack(path))
    return RECORD(kErrBadParameter);
  const auto found = FindShare(path);
  if (!found) return -1;
  const bool fits =
      CopyText(name, nameSize, found->share->szName) && CopyText(sharePath, sharePathSize, found->share->szPath);
  return fits ? 0 : RECORD(kErrBufferTooSmall);
}

int TLIBShareRelativePathGet(const char *path, char *relative, size_t size) {
  if (!path || !relative || size < 1 || GoesBack(path)) return FAIL(kErrBadParameter, "Bad parameters");
  const auto found = FindShare(path);
  if (!found) return FAILED("Failed to get share name path by [%s]", path);
  return CopyText(relative, size, found->share->szName + found->rest) ? 0 : RECORD(kErrBufferTooSmall);
}
