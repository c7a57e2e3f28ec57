// The layer of SSD caches, as a row of the table of layers.
#pragma once

#include <tebosdk/vspace.h>

// Its functions are to come: until then no space gets a cache.
inline constexpr VSPACE_IMP kFlashCacheLayer = {VSPACE_FCACHE, "FCACHE"};
