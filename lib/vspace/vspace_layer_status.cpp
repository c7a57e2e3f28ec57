#include "common/common.h"

#include <tebosdk/vspace.h>

#include "vspace/vspace_internal.h"

// A line for each space: its UUID, then "SPACE:/dev/md2,FCACHE:/dev/mapper/cachedev_0,REFERENCE:/volume1" in quotes.
static constexpr char kStatus[] = "/tmp/vspace_layer.status";

std::string LayerStack::operator[](std::string_view name) const {
  for (const auto &[known, device] : devices)
    if (known == name) return device;
  return {};
}

std::string LayerStack::Top() const {
  std::string top;
  for (const char *name : {"FCACHE", "HA", "SNAPSHOT_ORG"})
    if (std::string device = (*this)[name]; !device.empty()) top = std::move(device);
  return top;
}

std::optional<std::vector<LayerStack>> ReadLayerStacks(Place caller) {
  const auto text = ReadFile(kStatus);
  if (!text && errno != ENOENT) return FAIL_AT(caller, kErrQuery, "failed to fopen [%s], errno=%m", kStatus);
  std::vector<LayerStack> stacks;
  for (std::string_view line : Split(text ? std::string_view(*text) : "", "\n")) {
    const size_t start = line.find("=\""), end = line.rfind('"');
    if (start == std::string_view::npos || end <= start + 1) continue;
    LayerStack &stack = stacks.emplace_back();
    for (std::string_view layer : Split(line.substr(start + 2, end - start - 2), ",")) {
      const size_t colon = layer.find(':');
      if (colon != std::string_view::npos) stack.devices.emplace_back(layer.substr(0, colon), layer.substr(colon + 1));
    }
  }
  return stacks;
}

int TEBOVSpaceLayerSpacePathGet(const char *device, char *path, int size) {
  if (!device || !path || size < 1) return RECORD(kErrBadParameter);
  const auto stacks = ReadLayerStacks();
  if (!stacks) return -1;
  for (const LayerStack &stack : *stacks)
    for (const auto &layer : stack.devices)
      if (layer.second == device)
        return CopyText(path, static_cast<size_t>(size), stack["SPACE"]) ? 0 : RECORD(kErrFailure);
  return RECORD(kErrNotFound);
}

int TEBOVSpaceInfoCheck(SPACE_INFO *space) {
  if (!space) return 0;
  *space->topPath = *space->originPath = '\0';
  const auto stacks = ReadLayerStacks();
  if (!stacks) return -1;
  for (const LayerStack &stack : *stacks) {
    if (stack["SPACE"] != space->path) continue;
    CopyText(space->topPath, sizeof space->topPath, stack.Top());
    CopyText(space->originPath, sizeof space->originPath, stack["SNAPSHOT_ORG"]);
    break;
  }
  return 0;
}
