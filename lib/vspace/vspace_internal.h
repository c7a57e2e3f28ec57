#pragma once

#include <tebosdk/vspace.h>

#include <span>
#include <string>
#include <utility>
#include <vector>

#include "common/failure.h"

// ---- The table of layers ----

inline std::span<const VSPACE_IMP> Layers() { return {gVSpaceImp, 3}; }  // from the bottom up

// ---- Entries, and the file of them ----

inline constexpr char kLayerStatus[] = "/tmp/vspace_layer.status";
inline constexpr char kSpace[] = "SPACE", kReference[] = "REFERENCE", kUuid[] = "UUID";

// A value of an entry, such as a layer's device; NULL when there is none.
inline const char *Value(PTLIBSZHASH entry, const char *name) {
  const char *value = TLIBCSzHashGetValue(entry, name);
  return value && *value ? value : nullptr;
}

// Names and values, as they stand in an entry's text. Of a damaged one, what comes before the damage.
using LayerPairs = std::vector<std::pair<std::string, std::string>>;
LayerPairs SplitEntry(std::string_view text, Place caller = Here());

struct LayerLine {
  std::string uuid, text;
  LayerPairs pairs;

  const std::string *operator[](std::string_view name) const;  // NULL when absent
};
// None when the file is missing; nothing, recorded, when it can't be read.
std::optional<std::vector<LayerLine>> ReadLayerLines(const char *file = kLayerStatus, Place caller = Here());

// Writes an entry in the place of those of two UUIDs, which may be one; without layers none. All in one step.
int StoreEntry(const char *uuid, const char *oldUuid, PTLIBSZHASH entry, bool archive, Place caller = Here());
