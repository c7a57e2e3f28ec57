// The appliance's share library, which makes and moves the shares of services.
#include "common/common.h"

#include <dlfcn.h>

#include "servicedata/servicedata_internal.h"

template <class... Texts>
static int CallLibrary(const char *name, Texts... texts) {
  constexpr char kLibrary[] = "libteboshare.so";
  const Owned<void, dlclose> library(dlopen(kLibrary, RTLD_LAZY | RTLD_NODELETE));
  if (!library) return FAIL(kErrOpen, "Failed to dlopen [%s], %s.", kLibrary, dlerror());
  const auto function = reinterpret_cast<int (*)(Texts...)>(dlsym(library.get(), name));
  return function ? function(texts...) : int{FAIL(kErrStep, "Failed to dlsym [%s], %s.", name, dlerror())};
}

int TLIBServiceShareDefaultShareCreateWrapper(const char *name, const char *path) {
  return CallLibrary("TEBOShareDefaultShareCreate", name, path);
}

int TLIBServiceShareMoveWraper(const char *a, const char *b, const char *c, const char *d) {
  return CallLibrary("TEBOShareMove", a, b, c, d);
}
