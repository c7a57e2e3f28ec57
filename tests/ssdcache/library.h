// The library that runs the caches, as the tested functions load it: ENTRY(TEBOFlashCacheConfigGet)(nullptr, &list)
#pragma once

#include <teboflashcache.h>
#include <tebosdk/steps/vspace.h>
#include <tebosdk/vspace.h>

#include "tests/test.h"

template <class Function>
Function *Entry(const char *name) {
  void *handle = nullptr, *function = MyDlOpen(&handle, "libteboflashcache.so", name);
  CHECK(function);
  return reinterpret_cast<Function *>(function);
}
#define ENTRY(name) Entry<decltype(name)>(#name)
