/*
 * Opens an operation on the layers of a space and writes its outcome back. The space's line in the
 * layer file is parsed into a hash, to which its UUID and path are added. LayerWork builds on
 * this: its constructor reads the entry and fills the space from it, callers test it and edit the
 * entry, and Store or Forget puts it into the file.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

// What the file tells of a space's layers; of one without any, its names.
static int ReadEntry(const SPACE_INFO &space, PTLIBSZHASH *entry) {
  const auto lines = ReadLayerLines();
  if (!lines) return FAILED_BY("Failed to get vspace mapping list,");
  const LayerLine *line = LineOf(*lines, space);
  if (!line) return LayerConfInit(&space, entry);
  if (LayerConfEntryParse(line->text.c_str(), entry, nullptr) < 0) return -1;
  const bool isSet =
      TLIBCSzHashSetValue(entry, kUuid, line->uuid.c_str()) == 0 && TLIBCSzHashSetValue(entry, kSpace, space.path) == 0;
  return isSet ? 0 : RECORD(kErrNoMemory);
}

// Either output may be declined with NULL. A hash that comes in is emptied and used again; when
// reading or the UUID fails, it is freed and set to NULL, so no other pointer to it may be kept.
int TEBOVSpaceCommonInputGet(SPACE_INFO *space, char **uuid, PTLIBSZHASH *entry) {
  if (!space) return RECORD(kErrBadParameter);
  const auto fail = [&] {
    if (entry) TLIBCSzHashFree(std::exchange(*entry, nullptr));
    return -1;
  };
  if (entry) {
    if (*entry)
      TLIBCHashRemoveAll(*entry);
    else
      *entry = TLIBCSzHashAlloc(0);
    if (!*entry) return FAIL(kErrNoMemory, "Failed to alloc list");
    if (ReadEntry(*space, entry) < 0) return fail();
  }
  if (!uuid) return 0;
  *uuid = TEBOSpaceUUIDGet(space);
  if (*uuid) return 0;
  LOG(LOG_DEBUG, "Failed to get uuid of space [%s]", space->path);
  return fail();
}

void TEBOVSpaceCommonInputFree(char *uuid, PTLIBSZHASH entry) {
  free(uuid);
  TLIBCSzHashFree(entry);
}

LayerWork::LayerWork(SPACE_INFO *space, Place caller) : space_(space) {
  if (!space) {
    TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line);
    return;
  }
  if (TEBOVSpaceCommonInputGet(space, nullptr, &entry.get) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to get space info");
    return;
  }
  // Both are remembered from the moment of reading: the UUID for a space that can't tell it later,
  // the name so that Store can notice a rename.
  if (const char *written = Value(entry.get, kUuid)) written_ = written;
  if (const char *name = Value(entry.get, kReference)) name_ = name;
  isRead_ = FillVSpace(entry.get, space) == 0;  // the layers go by the record
}

// Looks the UUID up once and keeps it, so later calls agree even if the space has changed. The
// pointer belongs to this object and must not outlive it.
const char *LayerWork::Uuid() {
  if (!uuid_) {
    const KeepRecord keep;
    const Heap<char> uuid(TEBOSpaceUUIDGet(space_));
    uuid_ = uuid ? uuid.get() : written_;  // a crashed space can't tell its own
  }
  return uuid_->c_str();
}

int LayerWork::Store(bool archive, Place caller) {
  {
    const KeepRecord keep;
    const auto lines = ReadLayerLines();
    const LayerLine *now = lines ? LineOf(*lines, *space_) : nullptr;
    const std::string *name = now ? (*now)[kReference] : nullptr;
    // If the entry was read as /volume1 and the file now says /volume2, it takes /volume2; writing
    // it unchanged would bring the old name back.
    if (name && name_ != *name) entry.Set(kReference, *name);  // others have renamed it meanwhile
  }
  return StoreEntry(Uuid(), entry.get, archive, caller);
}

int LayerWork::RefuseUsedBeside(Place caller) const {
  std::vector<const char *> devices = {space_->path};
  for (const VSPACE_IMP &layer : Layers())
    if (const char *device = Device(layer)) devices.push_back(device);
  for (const char *device : devices) {
    const Heap<char> node(realpath(device, nullptr));
    const auto users = node ? Glob(Format("/sys/class/block/%s/holders/*", BaseName(node.get()))) : std::nullopt;
    // A device in the stack has at most the next layer as its holder, so a second one is something
    // beside the layers. Devices whose path can't be resolved are passed over.
    if (users && users->size() > 1) return FAIL_AT(caller, kErrDevice, "%s is in use", device);
  }
  return 0;
}

int LayerWork::Forget(bool archive, Place caller) {
  if (!*Uuid()) return 0;  // nothing was written
  return LayerConfInit(space_, &entry.get) < 0 ? -1 : Store(archive, caller);
}
