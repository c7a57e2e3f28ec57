#include "common/common.h"

#include "common/accounts/name_service.h"

#include <dlfcn.h>

void *NameServiceFunction(const std::string &service, const char *function) {
  void *module = nullptr;
  for (const char *ending : {"", ".2"})
    if (!module) module = dlopen(("libnss_" + service + ".so" + ending).c_str(), RTLD_LAZY | RTLD_NODELETE);
  if (!module) return nullptr;
  void *const found = dlsym(module, ("_nss_" + service + '_' + function).c_str());
  if (!found) LOG(LOG_ERR, "dlsym failed.");
  dlclose(module);  // it stays loaded
  return found;
}
