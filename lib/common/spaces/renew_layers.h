// The layers of a space, before somebody begins to use it.
#pragma once

#include <tebosdk/space.h>
#include <tebosdk/vspace.h>
#include <unistd.h>

// It may be whole without a cache that has died, or was left half taken down.
inline void RenewLayers(SPACE_INFO &space) {
  if (*space.topPath && (space.status & SPACE_STATUS_CRASHED || access(space.topPath, F_OK) != 0))
    TEBOVSpaceLoadAll(&space, nullptr, nullptr, 0);
}
