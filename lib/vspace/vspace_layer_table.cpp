#include "common/common.h"

#include <tebosdk/ha.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/steps/vspace.h>

#include "common/spaces/flash_cache_layer.h"
#include "vspace/vspace_internal.h"

namespace {

int Succeed(int) { return 0; }
// HasDied acts only on a certain answer, so a layer with this function is never taken for dead.
int CantTell(VSPACE_ALIVE_CTX *, int *) { return -1; }
int IsAlive(VSPACE_ALIVE_CTX *, int *alive) { return *alive = 1, 0; }
int FindNone(VSPACE_SEARCH_CTX *, void **) { return 0; }
void *GetNone() { return nullptr; }
void FreeNone(void *) {}

}  // namespace

// The order is the stacking order, from the device upwards: loading walks it forwards, and
// GetLayerTopPath takes the last layer present. Moving a row changes how devices are stacked.
const VSPACE_IMP gVSpaceImp[] = {
    kFlashCacheLayer,
    {VSPACE_HA, "HA", HA_Create, HA_Delete, HA_Load, HA_UnLoad, nullptr, HA_Resize, CantTell, Succeed, HA_IsNeeded,
     TEBOHAIsRunning, FindNone, GetNone, FreeNone},
    {VSPACE_SNAPSHOT_ORG, "SNAPSHOT_ORG", Origin_Create, Origin_Delete, Origin_Create, Origin_UnLoad, Origin_Change,
     Origin_Resize, IsAlive, Origin_Init, Origin_IsNeeded, Origin_IsSupported, FindNone, GetNone, FreeNone},
    {}};

const VSPACE_IMP *FindImp(int type) {
  for (const VSPACE_IMP &layer : Layers())
    if (layer.type == type) return &layer;
  return FAILED("Not found implementation of %d", type);
}

// Gives null for an unknown type without logging, unlike FindImp.
const char *GetStrSpaceType(int type) {
  for (const VSPACE_IMP &layer : Layers())
    if (layer.type == type) return layer.name;
  return nullptr;
}

void *GetConfig(int type) {
  const VSPACE_IMP *layer = FindImp(type);
  return layer && layer->configGet ? layer->configGet() : nullptr;
}

// Gives null both when there is no such layer and when the search finds nothing.
void *FindConfig(int type, VSPACE_SEARCH_CTX *context) {
  const VSPACE_IMP *layer = FindImp(type);
  void *config = nullptr;
  if (layer && layer->configSearch) layer->configSearch(context, &config);
  return config;
}

void FreeConfig(int type, void *configs) {
  // Null configs skip the lookup, so FindImp doesn't log an error for them.
  const VSPACE_IMP *layer = configs ? FindImp(type) : nullptr;
  if (layer && layer->configFree) layer->configFree(configs);
}

LayerConfig::LayerConfig(const VSPACE_IMP &layer, SPACE_INFO *space)
    : layer_(layer), configs_(layer.configGet ? layer.configGet() : nullptr) {
  VSPACE_SEARCH_CTX context = {space, configs_};
  // Without a list there is nothing to search, and get keeps its initial value.
  if (configs_) get = FindConfig(layer.type, &context);
}

// Only a device that exists and that its layer reports as not alive counts as dead. An absent
// device or a failed check gives false, and keep guards the caller's error record against the
// failures of this probe.
bool HasDied(const VSPACE_IMP &layer, const char *device, SPACE_INFO *space) {
  const KeepRecord keep;
  VSPACE_ALIVE_CTX context = {space, device};
  int isAlive = 1;
  return layer.isAlive && access(device, F_OK) == 0 && layer.isAlive(&context, &isAlive) == 0 && !isAlive;
}

int RefuseWithoutCache(int type, const SPACE_INFO &space, Place caller) {
  // The cache layer is let through, since loading it is what brings back the data that the space
  // lacks.
  if (type == VSPACE_FCACHE || TEBOSpaceCanEnable(space.reference)) return 0;
  return FAIL_AT(caller, kErrNotReady, "%s lacks what is on its SSD cache", space.reference);
}

// A layer without an isNeeded function is taken as not needed.
bool IsNeeded(const VSPACE_IMP &layer, const SPACE_INFO &space, void *config, int action, bool force) {
  VSPACE_NEED_CTX context = {space.referenceType, config, action, force};
  return layer.isNeeded && layer.isNeeded(&context);
}
