// The layer of SSD caches, as a row of the table of layers.
#pragma once

#include <tebosdk/vspace.h>

// The same signature as for loading: the compiler wouldn't notice if the two changed places in the
// table below.
int CreateCacheLayer(VSPACE_LAYER_CTX *context, char *layer);
int DeleteCacheLayer(VSPACE_DELETE_CTX *context);
int LoadCacheLayer(VSPACE_LAYER_CTX *context, char *layer);
int UnloadCacheLayer(VSPACE_UNLOAD_CTX *context);
int ChangeCacheLayer(VSPACE_CHANGE_CTX *context);
// The answer comes through the pointer, apart from the result of the call itself.
int IsCacheLayerAlive(VSPACE_ALIVE_CTX *context, int *alive);
int InitCacheLayer(int event);
int IsCacheLayerNeeded(VSPACE_NEED_CTX *context);
int IsCacheLayerSupported();
int FindCacheLayerConfig(VSPACE_SEARCH_CTX *context, void **config);
// The type is lost on the way through the table, so this and the function that frees the
// configurations must agree on what the pointer stands for.
void *GetCacheLayerConfigs();
void FreeCacheLayerConfigs(void *configs);
int CheckCacheLayerConfigs();
int DeleteCacheLayerConfig(VSPACE_CONFDEL_CTX *context);

// The entries are matched to the fields by position alone, so their order has to follow the
// structure's, and an operation that the layer lacks needs its null pointer to keep the later ones
// in place.
inline constexpr VSPACE_IMP kFlashCacheLayer = {VSPACE_FCACHE,
                                                "FCACHE",
                                                CreateCacheLayer,
                                                DeleteCacheLayer,
                                                LoadCacheLayer,
                                                UnloadCacheLayer,
                                                ChangeCacheLayer,
                                                nullptr,  // it is unloaded while its space grows
                                                IsCacheLayerAlive,
                                                InitCacheLayer,
                                                IsCacheLayerNeeded,
                                                IsCacheLayerSupported,
                                                FindCacheLayerConfig,
                                                GetCacheLayerConfigs,
                                                FreeCacheLayerConfigs,
                                                CheckCacheLayerConfigs,
                                                DeleteCacheLayerConfig};
