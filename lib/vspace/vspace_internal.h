#pragma once

#include <tebosdk/vspace.h>

#include <iterator>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "common/containers.h"
#include "common/failure.h"
#include "common/spaces/space_records.h"

// ---- The table of layers ----

inline std::span<const VSPACE_IMP> Layers() { return {gVSpaceImp, 3}; }  // from the bottom up
struct FromTheTop {
  std::reverse_iterator<const VSPACE_IMP *> begin() const { return std::make_reverse_iterator(gVSpaceImp + 3); }
  std::reverse_iterator<const VSPACE_IMP *> end() const { return std::make_reverse_iterator(gVSpaceImp); }
};
inline bool IsSupported(const VSPACE_IMP &layer) { return layer.isSupported && layer.isSupported(); }
bool HasDied(const VSPACE_IMP &layer, const char *device, SPACE_INFO *space);  // it runs, and can't be used any more
bool IsNeeded(const VSPACE_IMP &layer, const SPACE_INFO &space, void *config, int action, bool force = false);

// Over a space that waits for its SSDs no other layer may lie: it would be used in the place of their cache when they are back.
int RefuseWithoutCache(int type, const SPACE_INFO &space, Place caller = Here());

// What a layer is told about a space: its own configurations, or those that were read already.
class LayerConfig {
 public:
  LayerConfig(const VSPACE_IMP &layer, SPACE_INFO *space);
  ~LayerConfig() {
    if (configs_ && layer_.configFree) layer_.configFree(configs_);
  }
  LayerConfig(const LayerConfig &) = delete;
  LayerConfig &operator=(const LayerConfig &) = delete;

  void *get = nullptr;  // of the space, or NULL

 private:
  const VSPACE_IMP &layer_;
  void *configs_;
};

// Calls the function that makes a layer's device, which may be missing.
using MakeLayer = int (*)(VSPACE_LAYER_CTX *, char *);
int MakeDevice(MakeLayer make, const char *below, SPACE_INFO *space, void *config, char (&device)[128]);

// ---- What the layers do ----

int HA_Create(VSPACE_LAYER_CTX *context, char *layer);
int HA_Delete(VSPACE_DELETE_CTX *context);
int HA_Load(VSPACE_LAYER_CTX *context, char *layer);
int HA_UnLoad(VSPACE_UNLOAD_CTX *context);
int HA_Resize(VSPACE_RESIZE_CTX *context);
int HA_IsNeeded(VSPACE_NEED_CTX *context);

int Origin_Create(VSPACE_LAYER_CTX *context, char *layer);
int Origin_Delete(VSPACE_DELETE_CTX *context);
int Origin_UnLoad(VSPACE_UNLOAD_CTX *context);
int Origin_Change(VSPACE_CHANGE_CTX *context);
int Origin_Resize(VSPACE_RESIZE_CTX *context);
int Origin_Init(int event);
int Origin_IsNeeded(VSPACE_NEED_CTX *context);
int Origin_IsSupported();
int RenameOrigin(SPACE_INFO *space, const char *reference);  // it bears the number of the volume

// ---- Entries, and the file of them ----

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
// The line of a space, or NULL. A volume that runs in a pool is known by its UUID: it may have got its name only now, and
// another one may have had it.
const LayerLine *LineOf(const std::vector<LayerLine> &lines, const SPACE_INFO &space);

// Writes an entry in the place of what the file tells of its space, without layers none: in one step.
int StoreEntry(const char *uuid, PTLIBSZHASH entry, bool archive, Place caller = Here());

// ---- Operations ----

// The common opening of an operation: which layers a space has, and where that is written.
class LayerWork {
 public:
  explicit LayerWork(SPACE_INFO *space, Place caller = Here());
  explicit operator bool() const { return isRead_; }

  const char *Uuid();  // of the space; empty when it has none
  const char *Device(const VSPACE_IMP &layer) const { return Value(entry.get, layer.name); }
  int Store(bool archive = true, Place caller = Here());  // under the name that the space has now
  int Forget(bool archive, Place caller = Here());        // the space has no layers any more
  // -1, recorded for the caller, when something lies beside the layers, such as a snapshot. What it is on can't go, and the
  // origin above must stay: without that, a snapshot changes with its volume.
  int RefuseUsedBeside(Place caller = Here()) const;

  StringHash entry;

 private:
  SPACE_INFO *space_;
  std::string written_, name_;       // under which UUID it was found, and with which name
  std::optional<std::string> uuid_;  // not asked yet
  bool isRead_ = false;
};

// Brings up the layers of a stage (none: all) that are needed and don't run; the top is what is to be used then.
struct LayerChoice {
  int stage = 0, type = 0;
};
int LoadLayers(LayerWork &work, SPACE_INFO *space, const VSPACE_CONF *configs, LayerChoice choice, std::string *top,
               Place caller = Here());

// An operation on one layer. Those above it are taken down for it, and come back whatever becomes of it.
class OneLayer : public LayerWork {
 public:
  OneLayer(SPACE_INFO *space, int action, int type, Place caller = Here());
  bool IsAllowed() const { return isAllowed_; }

  // Takes the upper layers down. The device is the one below the layer, or its own.
  enum Wanted { kBelow = 1, kOwn = 2 };
  int Clear(Wanted wanted, char (&device)[128]);
  int Save() { return Store(true, caller_) == 0 ? 0 : Fail(); }
  int Fail() const { return TLIBCErrSetEx(kErrQuery, caller_.file, caller_.line), -1; }
  // Brings the upper layers back, over a device. The caller gets what is on top then.
  void Restore(const char *device, char *path, int size);

 private:
  SPACE_INFO *space_;
  int type_;
  Place caller_;
  bool isAllowed_;
};

// For callers who don't ask for a device.
inline int HandOut(const char *device, char *path, int size) {
  if (!path || size < 1) return 0;
  return CopyText(path, static_cast<size_t>(size), device) ? 0 : RECORD(kErrBufferTooSmall);
}
