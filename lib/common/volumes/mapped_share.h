// Shared folders of disks that come and go: what they were when their disk was last here.
#pragma once

#include <optional>
#include <string>

#include "common/containers.h"

inline constexpr char kShareDb[] = "/usr/tebo/etc/teboshare.db";  // those that are there
inline constexpr char kShareMap[] = "/usr/tebo/etc/share_right.map";

struct MappedShare {
  std::string name, path;
};

// What follows the disk's identifier in the key of a whole partition's share: the last part of "/volumeUSB1/usbshare-1".
std::string MappedSuffix(const std::string &mountPoint);

// Reads what a key such as "<disk's identifier>|1" or a share's name leads to: one section may only name another. How many
// pairs there are, or -1. The path is where the disk is mounted now; it is empty when only another disk is there.
int ReadMappedShare(std::string key, StringHash &pairs);
// The share of a key; nothing when none is known.
std::optional<MappedShare> FindMappedShare(const std::string &key);
