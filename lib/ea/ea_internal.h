#pragma once

#include <string>
#include <string_view>

#include "base/system.h"

// Where a file's metadata lies: D/@eaDir/N@stream, the folder of older streams D/@eaDir/N, and D/._N.
std::string EAFolder(std::string_view path);
std::string EAStreamPath(std::string_view path, const char *stream);
std::string EAStreamFolder(std::string_view path);
std::string EAAppleDoublePath(std::string_view path);

// Opens a folder unless it is a link.
inline Fd EAOpenFolder(const std::string &path) { return Open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW); }

inline constexpr const char *kEAStreams[] = {"TeboResource", "TeboEAStream"};

// FAT and NTFS keep the metadata in AppleDouble files.
bool EAIsAppleDouble(int fileSystemType);
