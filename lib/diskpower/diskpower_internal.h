#pragma once

#include <tebosdk/disk.h>
#include <tebosdk/diskpower.h>

// Appends the names of the internal and the eSATA disks. False, logged, when they can't be listed.
bool ListOwnDisks(StringList &disks, Place caller = Here());

// What the appliance's kernel tells of a disk in a file beside it; nothing where it doesn't have the file.
std::optional<std::string> DiskAttribute(const char *disk, const char *attribute);
std::string DiskAttributePath(const char *disk, const char *attribute);

// Sends a drive command without data.
bool SendDriveCommand(const Fd &disk, uint8_t command, uint8_t count = 0, uint8_t feature = 0);
