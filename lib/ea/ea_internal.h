#pragma once

#include <string>
#include <string_view>

// Where a file's metadata lies: D/@eaDir/N@stream, the folder of older streams D/@eaDir/N, and D/._N.
std::string EAFolder(std::string_view path);
std::string EAStreamPath(std::string_view path, const char *stream);
std::string EAStreamFolder(std::string_view path);
std::string EAAppleDoublePath(std::string_view path);

inline constexpr const char *kEAStreams[] = {"TeboResource", "TeboEAStream"};

// FAT and NTFS keep the metadata in AppleDouble files.
bool EAIsAppleDouble(int fileSystemType);
