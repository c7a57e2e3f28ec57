/*
 * Puts an unused array to work as a volume or LUN, and takes it back. The reference stored with
 * the space says which of the two states it is in, so both directions check it before they touch
 * anything. Deploying changes the reference first and then creates what lies on top; undeploying
 * goes the other way round.
 */
#include "common/common.h"

#include <tebosdk/ha.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/vspace.h>

#include "spacechange/spacechange_internal.h"

namespace {

constexpr char kUnused[] = "@unused";

// The request's space, or the one of its path, which the owner then keeps.
SPACE_INFO *SpaceOf(const SPACE_UNUSED_DEPLOY_INPUT &request, SpaceInfo &owner) {
  if (request.space) return request.space;
  return TEBOSpaceInfoGet(request.path, Out(owner)) == 1 ? owner.get() : RECORD(kErrNotFound);
}

}  // namespace

int TEBOSpaceUnusedRAIDDeploy(const SPACE_UNUSED_DEPLOY_INPUT *request, char *path, int size) {
  // Either a space or a path will do; a space given by the caller stays the caller's.
  if (!request || (!request->path && !request->space) || !request->reference) return RECORD(kErrBadParameter);
  SpaceInfo owner;
  SPACE_INFO *space = SpaceOf(*request, owner);
  if (!space) return -1;
  if (space->referenceType != SPACE_REF_UNUSED) return RECORD(kErrBadParameter);
  if (TEBOSpaceReferencePathUpdate(space, request->referenceType, request->reference) < 0) return RECORD(kErrCommand);
  // The space is marked as used already, so a failure has to restore the mark, or the check above
  // would turn down the next try.
  if (TEBOVSpaceCreateAll(space, path, size) == 0) return 0;
  // It can be asked for again.
  if (TEBOSpaceReferencePathUpdate(space, SPACE_REF_UNUSED, kUnused) < 0)
    LOG(LOG_ERR, "%s is still marked as '%s'", space->path, request->reference);
  return RECORD(kErrCommand);
}

int TEBOSpaceUnusedRAIDUnDeploy(const SPACE_UNUSED_DEPLOY_INPUT *request, char *path, int size) {
  if (!request || (!request->path && !request->space)) return RECORD(kErrBadParameter);
  SpaceInfo owner;
  SPACE_INFO *space = SpaceOf(*request, owner);
  if (!space) return -1;
  if (!(space->referenceType & (SPACE_REF_VOLUME | SPACE_REF_ISCSI)) || IsInPool(*space))
    return RECORD(kErrBadParameter);
  if (TEBOHAIsActive()) TEBOHASpaceUnusedUndeployDL(space);
  // The mark changes only after the deletion, so a space that could not be deleted still counts as
  // used.
  if (TEBOVSpaceDeleteAll(space, path, size) < 0) return RECORD(kErrCommand);
  if (TEBOSpaceReferencePathUpdate(space, SPACE_REF_UNUSED, kUnused) < 0) return RECORD(kErrCommand);
  return TLIBSpaceCacheInfoDelete(space) == 0 ? 0 : FAILED("Fail to delete cache info of space [%s]", space->path);
}
