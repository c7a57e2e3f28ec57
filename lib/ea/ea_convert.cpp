// Metadata from one file system's way of keeping it into another's.
#include "common/common.h"

#include <tebosdk/copy.h>

#include "ea/ea_internal.h"

namespace {

// A Mac writes this fork where there is none.
constexpr std::string_view kBlankFork = "This resource fork intentionally left blank   ";
constexpr uint32_t kBlankTextAt = 16;

int WriteHead(int file, const void *finderInfo, uint32_t forkLength) {
  TEBOEAS_HEADER head = NewAppleDouble();
  if (finderInfo) memcpy(head.finderInfo, finderInfo, sizeof head.finderInfo);
  head.fork.length = forkLength;
  SwapAppleDouble(&head);
  return WriteAt(file, &head, kForkAt, 0) ? 0 : RECORD(EAWriteError());
}

// The file of a stream; none also when nothing is in it. *failed when there is one that can't be opened.
Fd OpenStream(const EAPlace &place, bool *failed) {
  Fd file = place.Open(O_RDONLY);
  if (file && EAIsEmpty(file.Get())) return Fd();
  if (file && !EAKeepStill(file))
    return *failed = true, FAIL(kErrLock, "%s is being changed", place.path.c_str()), Fd();
  if (file || errno == ENOENT || errno == ELOOP || errno == EINVAL) return file;
  *failed = true;
  return FAIL(kErrOpen, "Failed to open %s. %m", place.path.c_str()), Fd();
}

std::optional<std::string> GetAttribute(const char *path, const char *name) {
  std::string value(8192, '\0');
  int size = TEBOEAXattrGet(path, name, value.data(), static_cast<int>(value.size()));
  if (size < 0 && errno == ERANGE && (size = TEBOEAXattrGet(path, name, nullptr, 0)) >= 0) {
    value.resize(static_cast<size_t>(size));
    size = TEBOEAXattrGet(path, name, value.data(), size);
  }
  if (size < 0) return std::nullopt;
  value.resize(static_cast<size_t>(size));
  return value;
}

int SetAttribute(const char *path, const char *name, const char *value, size_t size) {
  if (TEBOEAXattrSet(path, name, value, static_cast<int>(size), 0) == 0) return 0;
  return FAIL(kErrWrite, "Fail to set EA(%s, %s). %m", path, name);
}

// Finder info and resource fork, as they are found in a resource file or, where that has none, in an attribute stream: a "._"
// file that a Mac has written becomes one as a whole.
struct Resource {
  FinderInfo finderInfo = {};
  int file = -1;
  TEBOEAS_PART fork = {};
  bool HasFinderInfo() const {
    return std::any_of(std::begin(finderInfo), std::end(finderInfo), [](char each) { return each != 0; });
  }
};

bool IsBlank(int file, const TEBOEAS_PART &fork) {
  char text[kBlankFork.size()];
  return fork.length > kBlankTextAt + kBlankFork.size() &&
         ReadAt(file, text, sizeof text, uint64_t{fork.offset} + kBlankTextAt) &&
         std::string_view(text, sizeof text) == kBlankFork;
}

std::optional<Resource> FindResource(int resource, int stream, const FinderInfo *newer, Place caller = Here()) {
  Resource found;
  if (newer) found.finderInfo = *newer;
  const auto failed = [&](int code, const char *why) { return FAIL_AT(caller, code, "%s", why), std::nullopt; };
  for (const int file : {resource, stream}) {
    if (file < 0) continue;
    const auto parts = ReadAppleDoubleParts(file, caller);
    if (!parts) return std::nullopt;
    const size_t count = parts->list.size();
    if (parts->version != kAppleDoubleVersion || (file == resource && count != 2 && count != 13))
      return failed(kErrMalformed, "Apple double of this version isn't supported");
    const TEBOEAS_PART finder = parts->Find(kFinderPart), fork = parts->Find(kForkPart);
    if (!found.HasFinderInfo() &&
        !ReadAt(file, found.finderInfo.data(), found.finderInfo.size(), finder.offset ? finder.offset : kFinderInfoAt))
      return failed(kErrRead, "failed to read Finder info");
    if (found.fork.length == 0 && fork.length > 0 && !IsBlank(file, fork)) found.fork = fork, found.file = file;
  }
  return found;
}

int ResourceToAttributes(const Resource &resource, const char *path) {
  const TEBOEAS_PART &fork = resource.fork;
  if (fork.length > 0) {
    struct stat status;
    if (fstat(resource.file, &status) != 0 || uint64_t{fork.offset} + fork.length > uint64_t(status.st_size))
      return RECORD(kErrRead);
    const Heap<char> content = EARoomFor(fork.length);
    if (!content) return -1;
    if (!ReadAt(resource.file, content.get(), fork.length, fork.offset)) return RECORD(kErrRead);
    if (SetAttribute(path, kForkAttribute, content.get(), fork.length) < 0) return -1;
  }
  return SetAttribute(path, kFinderInfoAttribute, resource.finderInfo.data(), resource.finderInfo.size());
}

int WriteResource(const std::optional<Resource> &resource, int target) {
  if (!resource || WriteHead(target, resource->finderInfo.data(), resource->fork.length) < 0) return -1;
  return EACopyPart(resource->file, resource->fork.offset, resource->fork.length, target, kForkAt);
}

int StreamToAttributes(int file, const char *path) {
  const AttributeStream stream(TEBOEASOpen(file, EAS_LOCK_READ));
  if (!stream) return -1;
  int result = 0;
  for (int i = 0; i < stream->header.count; i++) {
    const TEBOEAS_ENTRY &entry = stream->entries[i];
    if (EAIsForSystem(entry.name)) {
      LOG(LOG_WARNING, "%s doesn't get the attribute %s of a stream", path, entry.name);
      continue;
    }
    const Heap<char> value = EARoomFor(entry.length);
    if (!value || !ReadAt(file, value.get(), entry.length, entry.offset))
      result = RECORD(kErrRead);
    else if (SetAttribute(path, entry.name, value.get(), entry.length) < 0)
      result = -1;
  }
  return result;
}

}  // namespace

bool EAIsForSystem(std::string_view attribute) {
  return attribute.starts_with("security.") || attribute.starts_with("trusted.") || attribute.starts_with("system.");
}

bool EAIsSpoiled(const EAPlace &place, bool isResource) {
  const KeepRecord record;
  const Fd file = place.Open(O_RDONLY);
  errno = 0;
  if (!file || EAIsEmpty(file.Get())) return false;
  const bool isSound = FindResource(isResource ? file.Get() : -1, isResource ? -1 : file.Get(), nullptr) &&
                       TEBOEASEntryNumGet(file.Get()) >= 0;
  return !isSound && errno == 0;
}

int EACopyPart(int from, uint64_t offset, uint64_t length, int to, uint64_t target) {
  char piece[16384];
  for (uint64_t done = 0; done < length;) {
    const size_t size = static_cast<size_t>(std::min<uint64_t>(sizeof piece, length - done));
    if (!ReadAt(from, piece, size, offset + done)) return RECORD(kErrRead);
    if (!WriteAt(to, piece, size, target + done)) return RECORD(EAWriteError());
    done += size;
  }
  return 0;
}

int EACopyAppleDouble(int source, int target, Place caller) {
  return WriteResource(FindResource(source, -1, nullptr, caller), target);
}

int EAAppleDoubleToStreams(const char *source, const char *destination) {
  bool failed = false;
  const Fd file = OpenStream(EAPlace::AppleDouble(source), &failed);
  if (!file) return failed ? -1 : 0;
  const auto copy = [&](int resource) { return EACopyAppleDouble(file.Get(), resource); };
  if (EAWriteFile(EAPlace::Stream(destination, EA_RESOURCE, true), copy) < 0) return -1;
  const int count = TEBOEASEntryNumGet(file.Get());
  if (count <= 0) return count;
  return EAWriteFile(EAPlace::Stream(destination, EA_STREAM),
                     [&](int stream) { return TEBOEASWriteToFd(file.Get(), stream); });
}

int EAStreamsToAppleDouble(const char *source, const char *destination, const FinderInfo *newer) {
  bool failed = false;
  const Fd resource = OpenStream(EAPlace::Stream(source, EA_RESOURCE), &failed);
  const Fd stream = OpenStream(EAPlace::Stream(source, EA_STREAM), &failed);
  if (failed) return -1;
  if (!resource && !stream && !newer) return 0;
  std::string path(PATH_MAX, '\0');
  if (TEBOStrReplaceFATReservedChar(destination, path.data(), static_cast<int>(path.size())) < 0) path = destination;
  return EAWriteFile(EAPlace::AppleDouble(path.c_str()), [&](int file) {
    if (WriteResource(FindResource(resource.Get(), stream.Get(), newer), file) < 0) return -1;
    return stream ? TEBOEASWriteToFd(stream.Get(), file) : 0;
  });
}

int EAFilesToAttributes(const char *source, const char *destination, bool appleDouble, const FinderInfo *newer) {
  bool failed = false;
  const Fd resource =
      OpenStream(appleDouble ? EAPlace::AppleDouble(source) : EAPlace::Stream(source, EA_RESOURCE), &failed);
  const Fd stream =
      OpenStream(appleDouble ? EAPlace::AppleDouble(source) : EAPlace::Stream(source, EA_STREAM), &failed);
  if (failed || (stream && StreamToAttributes(stream.Get(), destination) < 0)) return -1;
  const auto found = FindResource(resource.Get(), stream.Get(), newer);
  if (!found) return -1;
  return resource || found->HasFinderInfo() || found->fork.length > 0 ? ResourceToAttributes(*found, destination) : 0;
}

int EAAttributesToFiles(const char *source, const char *destination, bool appleDouble) {
  StringList names;
  if (!names) return RECORD(kErrNoMemory);
  if (TEBOEAXattrEnum(source, &names.get) < 0) return -1;
  const auto finderInfo = GetAttribute(source, kFinderInfoAttribute), fork = GetAttribute(source, kForkAttribute);
  if (!fork && errno == E2BIG) return -1;
  const auto writeResource = [&](int file) {
    char info[sizeof(TEBOEAS_HEADER::finderInfo)] = {};
    if (finderInfo) finderInfo->copy(info, sizeof info);
    if (WriteHead(file, info, fork ? static_cast<uint32_t>(fork->size()) : 0) < 0) return -1;
    return !fork || WriteAt(file, fork->data(), fork->size(), kForkAt) ? 0 : int{RECORD(kErrWrite)};
  };
  const auto writeAttributes = [&](int file) {
    const AttributeStream stream(TEBOEASOpen(file, EAS_LOCK_WRITE));
    if (!stream) return -1;
    for (const char *name : names) {
      if (strcmp(name, kFinderInfoAttribute) == 0 || strcmp(name, kForkAttribute) == 0) continue;
      const auto value = GetAttribute(source, name);
      if (!value) return int{FAIL(kErrRead, "Fail to get EA(%s, %s). %m", source, name)};
      if (TEBOEASWrite(stream.get(), name, value->data(), value->size(), 0, EAS_REPLACE) < 0)
        return int{FAILED_BY("Fail to write eastream(%s). %m", destination)};
    }
    return 0;
  };
  const bool hasAttributes = names.size() > (finderInfo ? 1 : 0) + (names.Has(kForkAttribute) ? 1 : 0);
  if (!hasAttributes && !finderInfo && !fork) return 0;
  if (appleDouble)
    return EAWriteFile(EAPlace::AppleDouble(destination),
                       [&](int file) { return writeResource(file) < 0 ? -1 : writeAttributes(file); });
  if ((finderInfo || fork) && EAWriteFile(EAPlace::Stream(destination, EA_RESOURCE, true), writeResource) < 0)
    return -1;
  return hasAttributes ? EAWriteFile(EAPlace::Stream(destination, EA_STREAM, true), writeAttributes) : 0;
}
