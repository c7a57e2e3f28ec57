/*
 * Looks through the lines of the status file in both directions: from a space to the device of one
 * of its layers, and from a device back to its space. The first line that matches decides, and the
 * result is copied only if it fits.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceLayerPathGet(int type, const VSPACE_PATH_KEY *key, char *path, int size) {
  const AsRoot root;
  if (!key || (!key->reference && !key->path) || !path || size < 1) return RECORD(kErrBadParameter);
  const char *layer = GetStrSpaceType(type);
  if (!layer) return FAIL(kErrBadParameter, "Unknown vspace type: %d ", type);
  const auto lines = ReadLayerLines();
  if (!lines) return -1;
  for (const LayerLine &line : *lines) {
    // The reference takes precedence when the key has both.
    const std::string *name = line[key->reference ? kReference : kSpace], *device = line[layer];
    if (!name || *name != (key->reference ? key->reference : key->path)) continue;
    // The space is known but lacks this layer, which callers can tell from kErrNotFound, given
    // when no line matches.
    if (!device) return RECORD(kErrKeyAbsent);
    return CopyText(path, static_cast<size_t>(size), *device) ? 0 : RECORD(kErrBufferTooSmall);
  }
  return RECORD(kErrNotFound);
}

int TEBOVSpaceLayerSpacePathGet(const char *device, char *path, int size) {
  const AsRoot root;
  if (!device || !path || size < 1) return RECORD(kErrBadParameter);
  const auto lines = ReadLayerLines();
  if (!lines) return -1;
  for (const LayerLine &line : *lines) {
    const std::string *space = line[kSpace];
    // The name of a LUN may look like one.
    const auto isDevice = [&](const auto &pair) { return pair.first != kReference && pair.second == device; };
    if (space && std::any_of(line.pairs.begin(), line.pairs.end(), isDevice))
      return CopyText(path, static_cast<size_t>(size), *space) ? 0 : RECORD(kErrBufferTooSmall);
  }
  return RECORD(kErrNotFound);
}
