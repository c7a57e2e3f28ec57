#include "common/common.h"

#include <tebosdk/vspace.h>

#include "vspace/vspace_internal.h"

// A layer that runs must be taken down by those who made it: nothing below it may change.
static int RefuseLayers(const SPACE_INFO &space) {
  SPACE_INFO now = space;
  if (TEBOVSpaceInfoCheck(&now) < 0) return -1;
  return *now.topPath ? FAIL(kErrNoInterface, "%s is in use by the layer %s", space.path, now.topPath) : 0;
}

int TEBOVSpaceCreateAll(SPACE_INFO *space, char *path, int size) {
  if (!space) return RECORD(kErrBadParameter);
  if (RefuseLayers(*space) < 0) return -1;
  if (path && size > 0 && !CopyText(path, static_cast<size_t>(size), space->path)) return RECORD(kErrFailure);
  return 0;
}

int TEBOVSpaceDeleteAll(SPACE_INFO *space, char *path, int size) { return TEBOVSpaceCreateAll(space, path, size); }

int TEBOVSpaceChangeAll(const VSPACE_CHANGE_REQ *request) {
  if (!request || !request->space || !request->what) return RECORD(kErrBadParameter);
  return RefuseLayers(*request->space);
}
