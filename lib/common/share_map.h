// Shared folders of disks that come and go: what they were called when their disk was last here.
#pragma once

#include <optional>
#include <string>

struct MappedShare {
  std::string name, path;
};

// The share of a key such as "<disk's identifier>|1"; nothing when none is known.
std::optional<MappedShare> FindMappedShare(const std::string &key);
