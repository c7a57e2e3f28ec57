#include "common/common.h"

#include "common/flash_cache_layer.h"
#include "vspace/vspace_internal.h"

const VSPACE_IMP gVSpaceImp[] = {kFlashCacheLayer, {VSPACE_HA, "HA"}, {VSPACE_SNAPSHOT_ORG, "SNAPSHOT_ORG"}, {}};

const VSPACE_IMP *FindImp(int type) {
  for (const VSPACE_IMP &layer : Layers())
    if (layer.type == type) return &layer;
  return FAILED("Not found implementation of %d", type);
}

const char *GetStrSpaceType(int type) {
  for (const VSPACE_IMP &layer : Layers())
    if (layer.type == type) return layer.name;
  return nullptr;
}

void *GetConfig(int type) {
  const VSPACE_IMP *layer = FindImp(type);
  return layer && layer->configGet ? layer->configGet() : nullptr;
}

void *FindConfig(int type, VSPACE_SEARCH_CTX *context) {
  const VSPACE_IMP *layer = FindImp(type);
  void *config = nullptr;
  if (layer && layer->configSearch) layer->configSearch(context, &config);
  return config;
}

void FreeConfig(int type, void *configs) {
  const VSPACE_IMP *layer = configs ? FindImp(type) : nullptr;
  if (layer && layer->configFree) layer->configFree(configs);
}
