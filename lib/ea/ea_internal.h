#pragma once

#include <tebosdk/ea.h>

#include <array>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/system.h"
#include "common/failure.h"
#include "common/owned.h"

// --- Where metadata lies ---

// A path's folder with its slash, and the name; slashes at the end count for nothing. "." and ".." stand for a folder that
// has a name of its own: that one, or none, as of "/".
struct EAFilePath {
  std::string folder, name;
  explicit EAFilePath(std::string_view path);
  std::string StreamName(const char *stream) const;  // "name@stream", a long name cut
};
inline constexpr char kEAFolder[] = "@eaDir";
inline constexpr size_t kLongestWithAppleDouble = 253;  // bytes of a name that "._" still fits before

// A file or folder of metadata: its name, in a folder that is held open. Everybody may write where metadata lies, so that
// no link there is followed. With `make` the folders of the system's own are made when they are missing.
class EAPlace {
 public:
  static EAPlace Stream(const char *path, const char *stream, bool make = false);     // D/@eaDir/N@stream
  static EAPlace OlderFolder(const char *path, bool make = false);                    // D/@eaDir/N
  static EAPlace OlderStream(const char *path, const char *name, bool make = false);  // D/@eaDir/N/name
  static EAPlace AppleDouble(const char *path);                                       // D/._N

  Fd Open(int flags, mode_t mode = 0777) const;  // a regular file; none, with errno, otherwise
  bool Is(mode_t type) const;                    // S_IFREG or S_IFDIR
  bool IsSame(const EAPlace &other) const;       // also by a name that differs in case, where that is ignored
  bool Unlink() const;                           // true also when there was nothing; false with errno
  // A path for tools, too.
  std::string Reach() const { return Format("/proc/%d/fd/%d/%s", getpid(), folder.Get(), name.c_str()); }

  Fd folder;      // none when it can't be had
  int error = 0;  // why: ENOENT when there is none, or something else in its place
  std::string name, path;

 private:
  EAPlace(const EAFilePath &file, const std::string &below, const std::string &name, bool make);
};

// What is recorded when a file could not be written, or made.
inline int EAWriteError(int other = kErrWrite) {
  return errno == ENOSPC ? int{kErrNoSpace} : errno == EDQUOT ? int{kErrQuota} : other;
}

// Writes a whole file of metadata, which everybody may change: write(file) gives 0 or -1. Until then what was there stays; without
// `replace` for good, and the result is -1 with EEXIST.
int EAWriteFile(const EAPlace &place, const std::function<int(int)> &write, bool replace = true, Place caller = Here());

// Moves a file of metadata, and a file's folder of older streams, also to another file system. Nothing there is no failure.
// 0 or -1.
int EAMoveFile(const EAPlace &from, const EAPlace &to);
// What others keep of the file, too. With links it gets second names where it can, and the caller removes the source's.
int EACarryFolder(const char *source, const char *destination, bool move, bool links = false);
int EARemoveFolder(const EAPlace &folder);  // as a whole

// Removes the "@eaDir" beside a file when it holds nothing but, at most, a cover.
void EARemoveEmptyFolder(const char *path);

// --- The files themselves ---

// Sets the attributes that the appliance's kernel keeps for a file; others have none.
void EASetAttribute(const char *path, int command);
// Takes the write bits of a file, or gives its owner one when it has none. No link is followed. 0 or -1.
int EASetLocked(const char *path, bool locked);

// --- Where file systems keep metadata ---

enum class EAHome { kNowhere, kAppleDouble, kItself, kStreams, kExt4 };
EAHome EAHomeOf(int fileSystemType);
// The type of the file system that a path is on, or of the one that its folder is on; -1, logged.
int EATypeOf(const char *path, bool ofFolder, Place caller = Here());

// What a file has replaced was another one: the metadata of that goes. Folders keep theirs, and are filled up.
void EARemoveReplaced(const char *source, const char *destination, EAHome home);

// --- AppleDouble files ---

inline constexpr uint32_t kAppleDoubleMagic = 0x00051607, kAppleDoubleVersion = 0x00020000;
inline constexpr uint32_t kFinderInfoAt = 50, kForkAt = 82;
inline constexpr int kOwnerIsGone = -4;  // TEBOEACheckADFile(): it is one, of a file that isn't there
// The attribute in which the Apple file server keeps such a head, and the sizes of that and of a resource file's.
inline constexpr char kAppleMetadata[] = "user.netatalk.Metadata";
inline constexpr int kAppleMetadataSize = 402, kResourceHeadSize = 741;
inline constexpr char kFinderInfoAttribute[] = "com.apple.FinderInfo", kForkAttribute[] = "com.apple.ResourceFork";
enum { kForkPart = 2, kFinderPart = 9, kFileInfoPart = 14 };

// What an AppleDouble file tells of itself; nothing, recorded, when it isn't one.
struct AppleDoubleParts {
  uint32_t magic, version;
  std::vector<TEBOEAS_PART> list;
  TEBOEAS_PART Find(uint32_t id) const;  // all zero when there is none
};
std::optional<AppleDoubleParts> ReadAppleDoubleParts(int fd, Place caller = Here());

// Cleared memory, or none, recorded: the size comes from files that others write.
Heap<char> EARoomFor(uint64_t size);
// Reads from, or writes to, a place in a file: all or nothing.
bool ReadAt(int fd, void *buffer, size_t size, uint64_t offset);
bool WriteAt(int fd, const void *data, size_t size, uint64_t offset);
// From one place to another, in pieces: 0, or -1, recorded.
int EACopyPart(int from, uint64_t offset, uint64_t length, int to, uint64_t target);

// The head of a file without attributes and fork, in the machine's order; and between that and the file's, both ways.
TEBOEAS_HEADER NewAppleDouble();
void SwapAppleDouble(TEBOEAS_HEADER *header);

// Whether nothing is in a stream. Its first writer may have been killed, or have lost the power, before the head was there.
bool EAIsEmpty(int fd);
// Lets nobody change a stream until it is closed. A writer who is at it is waited for, but not for long.
bool EAKeepStill(const Fd &stream);
using AttributeStream = Owned<TEBOEAS, TEBOEASClose>;
int EASLoad(TEBOEAS *stream);                  // from its file, also once more
int TEBOEASEntryNumGet(int fd);                // the number of attributes, or -1
int TEBOEASWriteToFd(int source, int target);  // copies all: 0, or -1 less the number of those that failed

// Writes a file of Finder info and resource fork alone, from another one.
int EACopyAppleDouble(int source, int target, Place caller = Here());

// The Finder info that the Apple file server keeps in a file's attribute; false when there is none. And from there into the
// resource file of its own file, or of another one.
using FinderInfo = std::array<char, sizeof(TEBOEAS_HEADER::finderInfo)>;
bool EAServersFinderInfo(const char *path, FinderInfo *info);
int EAFinderInfoToEADir(const char *path, const char *target);

// Whether nobody can read a stream, as a client, or a disk that was pulled out, has left it. A failing disk is another matter.
bool EAIsSpoiled(const EAPlace &place, bool isResource);

// Whether an attribute may give a file capabilities or access rights. Any client, and who prepares a disk, can write metadata:
// none of these comes from there.
bool EAIsForSystem(std::string_view attribute);

// --- From one home to another. All give 0, also when there was nothing, or -1; the source stays as it is. Finder info that
// is given is newer than the source's. ---

int EAAppleDoubleToStreams(const char *source, const char *destination);
int EAStreamsToAppleDouble(const char *source, const char *destination, const FinderInfo *newer);
int EAFilesToAttributes(const char *source, const char *destination, bool appleDouble, const FinderInfo *newer);
int EAAttributesToFiles(const char *source, const char *destination, bool appleDouble);
