#include "common/common.h"

#include <endian.h>

#include "common/draft.h"
#include "common/foreign_files.h"
#include "common/tree.h"
#include "ea/ea_internal.h"

namespace {

// Older releases had a folder for each file, with a file for each attribute, and "TEBO:Resource".
enum { kConverted = 0, kIsCurrent = 1, kNothing = 2 };
constexpr char kOlderResource[] = "TEBO:Resource";
constexpr off_t kMostConverted = 16 << 20;  // no real attributes are as large

int RemoveOlderFolder(const char *path) {
  const EAPlace older = EAPlace::OlderFolder(path);
  if (!older.folder || unlinkat(older.folder.Get(), older.name.c_str(), AT_REMOVEDIR) == 0 || errno == ENOENT ||
      errno == ENOTEMPTY || errno == ENOTDIR)
    return kConverted;
  return RECORD(kErrUnlink);
}

// What another process has made meanwhile stays, for it may have changed it already.
int Move(const EAPlace &from, const EAPlace &to) {
  if (!to.folder || (RenameToNew(from.folder.Get(), from.name, to.folder.Get(), to.name) != 0 && errno != EEXIST))
    return RECORD(kErrRename);
  return 0;
}

// A file that a Mac has hidden or locked is now hidden or locked for everybody.
int TakeOverState(const char *path, const EAPlace &resource) {
  const Fd file = resource.Open(O_RDONLY);
  if (!file) return RECORD(kErrOpen);
  const auto parts = ReadAppleDoubleParts(file.Get());
  if (!parts) return -1;
  const TEBOEAS_PART finder = parts->Find(kFinderPart), info = parts->Find(kFileInfoPart);
  if (parts->version != kAppleDoubleVersion || (finder.offset == 0 && info.offset == 0)) return RECORD(kErrMalformed);
  uint16_t finderFlags = 0, attributes = 0;
  if ((finder.offset && !ReadAt(file.Get(), &finderFlags, 2, uint64_t{finder.offset} + 8)) ||
      (info.offset && !ReadAt(file.Get(), &attributes, 2, uint64_t{info.offset} + 2)))
    return RECORD(kErrRead);
  TLIBCSTAT status = {};
  TLIBCFileStat(path, 3, &status);
  const bool hidden = be16toh(attributes) & 0x1 || be16toh(finderFlags) & 0x4000 || status.attributes & 0x4;
  if (be16toh(attributes) & 0x20) EASetLocked(path, true);
  EASetAttribute(path, hidden ? 0x203 : 0x206);
  return 0;
}

int UpgradeResource(const char *path) {
  if (EAPlace::Stream(path, EA_RESOURCE).Is(S_IFREG)) return kIsCurrent;
  const EAPlace older = EAPlace::OlderStream(path, kOlderResource);
  if (!older.Is(S_IFREG)) return kNothing;
  const EAPlace current = EAPlace::Stream(path, EA_RESOURCE);
  if (Move(older, current) < 0) return -1;
  TakeOverState(path, current);
  return RemoveOlderFolder(path);
}

// The attribute files of a folder with the time of the last change and their size.
std::vector<std::string> OlderAttributes(const Fd &folder, time_t *latest, off_t *size) {
  std::vector<std::string> names;
  for (const FolderEntry &entry :
       folder ? ListFolder(folder.Get()).value_or(std::vector<FolderEntry>()) : std::vector<FolderEntry>()) {
    struct stat status;
    if (entry.type != DT_REG || entry.name.starts_with("TEBO") || entry.name.find(':') != std::string::npos ||
        fstatat(folder.Get(), entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
      continue;
    *latest = std::max(*latest, status.st_mtime);
    *size += std::min(status.st_size, kMostConverted + 1);
    names.push_back(entry.name);
  }
  return names;
}

int UpgradeAttributes(const char *path) {
  if (EAPlace::Stream(path, EA_STREAM).Is(S_IFREG)) return kIsCurrent;
  const EAPlace olderFolder = EAPlace::OlderStream(path, "");
  time_t olderTime = 0, appleTime = 0;
  off_t size = 0;
  const std::vector<std::string> names = OlderAttributes(olderFolder.folder, &olderTime, &size);
  if (EAFilePath(path).name.size() > kLongestWithAppleDouble) return kConverted;
  const EAPlace apple = EAPlace::AppleDouble(path);
  struct stat status;
  const int sound = apple.Is(S_IFREG) ? TEBOEACheckADFile(apple.path.c_str()) : -1;
  if ((sound == 0 || sound == kOwnerIsGone) &&  // a renamed file has left it behind
      fstatat(apple.folder.Get(), apple.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0)
    appleTime = status.st_mtime;
  if (olderTime == 0 && appleTime == 0) return kNothing;
  if (olderTime <= appleTime) {
    if (Move(apple, EAPlace::Stream(path, EA_STREAM, true)) < 0) return -1;
    return RemoveOlderFolder(path);
  }
  if (size > kMostConverted)
    return LOG(LOG_ERR, "The older attributes of %s are too large, and stay as they are", path), int{kNothing};
  const auto write = [&](int file) {
    const AttributeStream stream(TEBOEASOpen(file, EAS_LOCK_WRITE));
    if (!stream) return -1;
    for (const std::string &name : names) {
      const Fd older = EAPlace::OlderStream(path, name.c_str()).Open(O_RDONLY);
      const auto value = older ? ReadAtMost(kMostConverted, older.Get()) : std::nullopt;
      if (!value) return int{RECORD(older ? kErrRead : kErrOpen)};
      if (TEBOEASWrite(stream.get(), name.c_str(), value->data(), value->size(), 0, EAS_REPLACE) < 0)
        return int{FAILED_BY("TEBOEASWrite error")};
    }
    return 0;
  };
  if (EAWriteFile(EAPlace::Stream(path, EA_STREAM, true), write, false) < 0) return errno == EEXIST ? kIsCurrent : -1;
  for (const std::string &name : names) unlinkat(olderFolder.folder.Get(), name.c_str(), 0);
  return RemoveOlderFolder(path);
}

// A stream whose name has no colon any more.
int UpgradeNamed(const char *path, const std::string &stream) {
  const size_t colon = stream.rfind(':');
  std::string name = stream;
  if (colon != std::string::npos) name[colon] = '@';
  const EAPlace current = EAPlace::OlderStream(path, name.c_str()), older = EAPlace::OlderStream(path, stream.c_str());
  if (current.Is(S_IFREG)) return kIsCurrent;
  return older.Is(S_IFREG) ? Move(older, current) : int{kNothing};
}

}  // namespace

int TEBOEAUpgrade(const char *path, const char *stream) {
  if (INVALID(!path || !*path || !stream || strchr(stream, '/'))) return -1;
  const std::string_view name = stream;
  if (name == EA_STREAM) return UpgradeAttributes(path);
  if (name == EA_RESOURCE) return UpgradeResource(path);
  return name.starts_with("TEBO") ? UpgradeNamed(path, stream) : RECORD(kErrBadParameter);
}

int TEBOEAFixErrorAD(const char *path) {
  if (INVALID(!path || !*path)) return -1;
  const EAPlace place = EAPlace::Stream(path, EA_RESOURCE);
  const Fd resource = place.Open(O_RDONLY);
  if (!resource) return errno == ENOENT ? 0 : RECORD(kErrOpen);
  const int count = TEBOEASEntryNumGet(resource.Get());
  if (count <= 0) return count;
  const Fd attributes(TEBOEAOpen(EA_LAYOUT_FILE, path, EA_STREAM, O_RDWR | O_CREAT, 0));
  if (!attributes) return RECORD(kErrOpen);
  if (TEBOEASWriteToFd(resource.Get(), attributes.Get()) < 0) return -1;
  return EAWriteFile(place, [&](int file) { return EACopyAppleDouble(resource.Get(), file); });
}

void TEBOEARemoveDanglingEADir(const char *folder) {
  if (INVALID(!folder)) return;
  const Fd opened = Open(folder, O_RDONLY | O_DIRECTORY);
  const auto entries = opened ? ListFolder(opened.Get()) : std::nullopt;
  if (!entries) return (void)FAILED("failed to opendir [%s], errno=%m", folder);
  if (entries->size() == 1 && entries->front().name == kEAFolder) RemoveTree(opened.Get(), kEAFolder);
}
