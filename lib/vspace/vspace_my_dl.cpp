/*
 * Looks up a symbol in a shared library, which is opened at the first call and then reused through
 * the caller's handle.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include <dlfcn.h>

#include "vspace/vspace_internal.h"

void *MyDlOpen(void **handle, const char *library, const char *symbol) {
  if (!handle || !symbol || (!*handle && !library)) return RECORD(kErrBadParameter);
  // With RTLD_NODELETE the code stays mapped after dlclose, so symbols already handed out remain
  // valid.
  void *opened = *handle ? *handle : dlopen(library, RTLD_LAZY | RTLD_NODELETE);
  if (!opened) return FAIL(kErrOpen, "Failed to dlopen [%s], %s.", library, dlerror());
  // Clears an older error, as the check below takes a pending one for a failure of dlsym.
  dlerror();
  void *found = dlsym(opened, symbol);
  if (const char *error = dlerror()) {
    if (!*handle) dlclose(opened);
    return FAIL(kErrStep, "Failed to dlsym, errno=%s.", error);
  }
  *handle = opened;
  return found;
}

void MyDlClose(void *handle) {
  if (handle) dlclose(handle);
}
