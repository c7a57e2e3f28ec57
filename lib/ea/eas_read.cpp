#include "common/common.h"

#include "ea/ea_internal.h"

int TEBOEASSearch(TEBOEAS *stream, const char *name) {
  if (INVALID(!stream || !name)) return -1;
  for (int i = stream->header.count - 1; i >= 0; i--)
    if (strcmp(stream->entries[i].name, name) == 0) return i;
  return RECORD(kErrKeyAbsent);
}

int TEBOEASEnum(TEBOEAS *stream, PTLIBSZLIST *names) {
  if (INVALID(!stream || !names || !*names)) return -1;
  for (int i = 0; i < stream->header.count; i++)
    if (TLIBCSzListPush(names, stream->entries[i].name) < 0) return TLIBCSzListRemoveAll(*names), -1;
  return stream->header.count;
}

int TEBOEASRead(TEBOEAS *stream, const char *name, void *buffer, size_t size, size_t offset) {
  if (INVALID(!stream || !name || (!buffer && size > 0))) return -1;
  if (stream->lock == EAS_LOCK_NONE) return RECORD(kErrPermission);
  const int index = TEBOEASSearch(stream, name);
  if (index < 0) return -1;
  const TEBOEAS_ENTRY &entry = stream->entries[index];
  if (offset > entry.length) return 0;
  if (size == 0) return static_cast<int>(entry.length);
  size = std::min(size, entry.length - offset);
  return ReadAt(stream->fd, buffer, size, entry.offset + offset) ? static_cast<int>(size) : RECORD(kErrRead);
}
