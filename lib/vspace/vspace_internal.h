#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/failure.h"

// What runs over a space: names and devices, the space itself first: "SPACE", "FCACHE", "HA", "SNAPSHOT_ORG", "REFERENCE".
struct LayerStack {
  std::vector<std::pair<std::string, std::string>> devices;

  std::string operator[](std::string_view name) const;  // empty when absent
  std::string Top() const;                              // the topmost layer's device, empty without layers
};

// All stacks; nothing, recorded, when they can't be read.
std::optional<std::vector<LayerStack>> ReadLayerStacks(Place caller = Here());
