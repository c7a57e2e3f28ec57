// How the room of disks is cut into data partitions. It works on sizes alone, in sectors, and touches no disk.
#pragma once

#include <stdint.h>

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "common/spaces/layouts.h"

struct PlanDisk {
  std::string path;
  uint64_t size;  // of the whole disk
  uint64_t room;  // that is still free
};

struct PlanLayer {
  int number;  // of the partition on each disk
  uint64_t size;
  std::vector<std::string> disks;
};

inline constexpr uint64_t kSimilar = 2097152;  // two disks of one size may differ by as much; no layer is lower
inline constexpr uint64_t kMargin = 204800;    // left free at the end of a disk, for a later one that is a bit smaller
inline constexpr int kFirstLayer = 5, kLastLayer = 15;

inline bool IsSimilar(uint64_t one, uint64_t other) { return std::max(one, other) - std::min(one, other) <= kSimilar; }

// Disks of similar size get the same room, so that each can replace the others. A disk without room for the margin has
// none.
inline void EqualizeRoom(std::vector<PlanDisk> &disks) {
  std::vector<bool> isGrouped(disks.size());
  for (size_t first = 0; first < disks.size(); first++) {
    if (isGrouped[first]) continue;
    std::vector<size_t> group;
    uint64_t smallest = UINT64_MAX;
    for (size_t i = first; i < disks.size(); i++) {
      if (isGrouped[i] || !IsSimilar(disks[first].size, disks[i].size)) continue;
      isGrouped[i] = true;
      group.push_back(i);
      smallest = std::min(smallest, disks[i].room);
    }
    for (const size_t i : group) disks[i].room = smallest - std::min(smallest, kMargin);
  }
}

// What a logical partition gets of this room: whole cylinders, less the gap before it.
inline uint64_t LayerSize(uint64_t room) {
  constexpr uint64_t kCylinder = 255 * 63, kAlignment = 32;
  const uint64_t whole = room / kCylinder * kCylinder / kAlignment * kAlignment;
  return whole - std::min(whole, kBeforeLogical);
}

// Cuts disks of different sizes into layers, each as high as the smallest disk that still has room, so that each layer can
// become one array. Nothing when the protection is neither 1 nor 2.
inline std::optional<std::vector<PlanLayer>> PlanLayers(std::vector<PlanDisk> disks, int first, int protection,
                                                        bool fill) {
  std::erase_if(disks, [](const PlanDisk &disk) { return disk.room == 0; });
  if (!fill) EqualizeRoom(disks);
  std::vector<PlanLayer> layers;
  if (disks.size() == 1) {
    const uint64_t size = LayerSize(disks[0].room);
    if (size) layers.push_back({first, size, {disks[0].path}});
    return layers;
  }
  if (!disks.empty() && protection != 1 && protection != 2) return std::nullopt;
  const size_t fewest = protection == 1 ? 2 : 4;
  for (int number = first; number <= kLastLayer; number++) {
    std::erase_if(disks, [](const PlanDisk &disk) { return disk.room < kSimilar; });
    if (disks.size() < fewest) break;
    const auto byRoom = [](const PlanDisk &one, const PlanDisk &other) { return one.room < other.room; };
    const uint64_t height = std::min_element(disks.begin(), disks.end(), byRoom)->room;
    PlanLayer &layer = layers.emplace_back(PlanLayer{number, LayerSize(height), {}});
    for (PlanDisk &disk : disks) {
      disk.room -= height;
      layer.disks.push_back(disk.path);
    }
  }
  return layers;
}
