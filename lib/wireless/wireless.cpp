#include "common/common.h"

#include <dlfcn.h>
#include <tebosdk/wireless.h>

// Calls a function of the wireless library; it stays loaded, since texts that it gives are its own.
template <class Result, class... Arguments>
static Result CallWireless(const char *name, Result without, Arguments... arguments) {
  void *library = dlopen("libtebowireless-core.so", RTLD_LAZY | RTLD_NODELETE);
  if (!library) return LOG(LOG_ERR, "Failed to open: %s", dlerror()), without;
  const auto function = reinterpret_cast<Result (*)(Arguments...)>(dlsym(library, name));
  if (!function) LOG(LOG_ERR, "Failed to get symbol: %s", dlerror());
  const Result result = function ? function(arguments...) : without;
  dlclose(library);
  return result;
}

int TEBOWirelessIsSupported() { return CallWireless("TEBOWirelessIsSupported_core", -1); }
int TEBOWirelessIsSingle() { return CallWireless("TEBOWirelessIsSingle_core", 0); }
const char *TEBOWirelessInterfaceGet() { return CallWireless<const char *>("TEBOWirelessInterfaceGet_core", nullptr); }
int TEBOWirelessNetworkDisconnect() { return CallWireless("TEBOWirelessNetworkDisconnect_core", -1); }
int TEBOWirelessDefaultGatewayConfGet(void *first, void *second) {
  return CallWireless("TEBOWirelessDefaultGatewayConfGet_core", -1, first, second);
}
