// The appliance's share library, which makes and moves the shares of services.
#include "common/common.h"

#include <dlfcn.h>

#include "servicedata/servicedata_internal.h"

template <class... Arguments>
static int CallLibrary(const char *name, Arguments... arguments) {
  constexpr char kLibrary[] = "libteboshare.so";
  const Owned<void, dlclose> library(dlopen(kLibrary, RTLD_LAZY | RTLD_NODELETE));
  if (!library) return FAIL(kErrOpen, "Failed to dlopen [%s], %s.", kLibrary, dlerror());
  const auto function = reinterpret_cast<int (*)(Arguments...)>(dlsym(library.get(), name));
  return function ? function(arguments...) : int{FAIL(kErrStep, "Failed to dlsym [%s], %s.", name, dlerror())};
}

int TLIBServiceShareDefaultShareCreateWrapper(const char *name, const char *path) {
  return CallLibrary("TEBOShareDefaultShareCreate", name, path);
}

int TLIBServiceShareMoveWraper(const char *name, const char *volume, uint32_t first, uint32_t second) {
  return CallLibrary("TEBOShareMove", name, volume, first, second);
}
