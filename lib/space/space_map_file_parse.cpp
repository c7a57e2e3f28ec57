/*
 * Reads an XML map of spaces and appends one SPACE_INFO node to the caller's list for each space
 * element it can allocate. TEBOSpaceMapFileParse checks the file and its root tag, then ParseSpace
 * fills a node from the attributes, the devices and last the references. That order matters:
 * ParseDevice sets up the RAIDs and the volume group to which ParseReference may attach logical
 * volumes. A RAID or group with an unknown attribute is logged and left out, while the rest of its
 * space is still read.
 */
#include "common/common.h"

#include "common/tmp_files.h"
#include "common/xml.h"
#include "space/space_internal.h"

namespace {

// Gives each attribute to a function that tells whether it knows the name.
template <class Take>
bool TakeAttributes(const XmlElement &element, const Take &take) {
  // Stops at the first name that take refuses. Values before it have already been handed over, so
  // a caller that gets false must drop the half-filled object.
  for (const auto &[name, value] : element.attributes)
    if (!take(std::string_view(name), std::string_view(value)))
      return LOG(LOG_ERR, "Unknown attr: '%s'", name.c_str()), false;
  return true;
}

template <class Take>
void ForChildren(const XmlElement &element, std::string_view name, const Take &take) {
  for (const XmlElement &child : element.children)
    if (child.name == name) take(child);
}

// Both overloads of Set return true, so a take function can pass the result on as "name known".
// For a char array this one is more specialised and wins over the number overload.
template <size_t size>
bool Set(char (&field)[size], std::string_view value) {
  CopyText(field, size, value);
  return true;
}

// Text that can't be parsed as a number becomes 0; it doesn't make the attribute unknown.
template <class Number>
bool Set(Number &field, std::string_view value) {
  field = ParseNumber<Number>(value).value_or(0);
  return true;
}

int LevelOf(std::string_view text) {
  // Words are matched as prefixes, so raid10 has to stand before raid1: the other way round,
  // "raid10" would yield RAID_1.
  constexpr std::pair<std::string_view, int> kLevels[] = {{"raid6", RAID_6},   {"raid5", RAID_5},
                                                          {"raid10", RAID_10}, {"raid1", RAID_1},
                                                          {"raid0", RAID_0},   {"linear", RAID_LINEAR}};
  for (const auto &[word, level] : kLevels)
    if (text.starts_with(word)) return level;
  return LOG(LOG_ERR, "bad parameters: raid_level='%s'", std::string(text).c_str()), 0;
}

void ParseRaid(const XmlElement &element, SPACE_INFO &space) {
  RaidInfo raid(RAIDInfoAlloc());
  if (!raid) return;
  const bool isKnown = TakeAttributes(element, [&raid](std::string_view name, std::string_view value) {
    if (name == "path") return Set(raid->path, value);
    if (name == "uuid") return Set(raid->uuid, value);
    // An unreadable level is logged and stored as 0, but the RAID is still kept.
    if (name == "level") raid->level = LevelOf(value);
    return name == "level" || name == "version";
  });
  if (!isKnown) return;
  // Copied now because raid is moved away before the message may need its path.
  const std::string path = raid->path;
  // The list leaves space while AppendRaid works on it and is handed back below, also after a
  // failed push.
  RaidList raids(std::exchange(space.raids, nullptr));
  if (!AppendRaid(raids, std::move(raid))) LOG(LOG_ERR, "Failed to push RAID: '%s'", path.c_str());
  space.raids = raids.release();
}

void ParseGroup(const XmlElement &element, SPACE_INFO &space) {
  VgInfo vg(LVMVgInfoAlloc());
  if (!vg) return;
  const bool isKnown = TakeAttributes(element, [&vg](std::string_view name, std::string_view value) {
    constexpr std::string_view kDevices = "/dev/";
    if (name == "path") {
      if (!value.starts_with(kDevices)) return LOG(LOG_ERR, "Bad vg path: %s", std::string(value).c_str()), false;
      // "/dev/vg1" gives the path "/dev/vg1" and the name "vg1", from which AddVolume builds
      // mapper paths.
      return Set(vg->path, value) && Set(vg->name, value.substr(kDevices.size()));
    }
    if (name == "uuid") return Set(vg->uuid, value);
    if (name == "designed_pv_counts") return Set(vg->pvCount, value);
    if (name == "total_size") return Set(vg->totalSize, value);
    if (name == "free_size") return Set(vg->freeSize, value);
    if (name == "pe_size") return Set(vg->extentSize, value);
    if (name == "status") vg->status = value == "normal";
    return name == "status";
  });
  if (!isKnown) return;
  // A space holds one group, so a later lvm element replaces an earlier one.
  LVMVgInfoFree(space.vg);
  space.vg = vg.release();
}

// RAIDs may stand directly beneath the device or in a raids list within a group. Those of a group
// that ParseGroup turned down are still added to the space.
void ParseDevice(const XmlElement &device, SPACE_INFO &space) {
  const auto addRaid = [&space](const XmlElement &raid) { ParseRaid(raid, space); };
  ForChildren(device, "raid", addRaid);
  ForChildren(device, "lvm", [&](const XmlElement &group) {
    ParseGroup(group, space);
    ForChildren(group, "raids", [&](const XmlElement &raids) { ForChildren(raids, "raid", addRaid); });
  });
  if (!space.vg) return;
  // The physical volumes aren't read from the group element: they are the paths of the RAIDs
  // collected above, so this has to come last.
  for (const RAID_LIST &node : Each(space.raids)) TLIBCSzListPush(&space.vg->pvs, node.info->path);
}

void AddVolume(SPACE_INFO &pool, int type, const std::string &reference, const std::string &device) {
  // ParseSpace reads devices before references whatever their order in the document, so the group
  // is missing here only if none was accepted.
  if (!pool.vg) return LOG(LOG_ERR, "<reference> SHOULD not be in front of <devices>");
  if (device.find('/') == std::string::npos) return LOG(LOG_ERR, "not lv path: %s", device.c_str());
  LVM_LV *lv = LVMLvAlloc();
  if (!lv) return LOG(LOG_ERR, "Failed to alloc lv info");
  lv->referenceType = type;
  Set(lv->reference, reference);
  // Only the last part of the device path is used, the rest comes from the group:
  // "/dev/vg1/volume_1" in group vg1 gives the name "volume_1", the path "/dev/vg1/volume_1" and
  // the mapper path "/dev/mapper/vg1-volume_1".
  Set(lv->name, BaseName(device));
  Set(lv->path, Format("%s/%s", pool.vg->path, lv->name));
  Set(lv->mapperPath, Format("/dev/mapper/%s-%s", pool.vg->name, lv->name));
  LVMLvListPush(&pool.vg->lvs, lv);
}

void ParseVolume(const XmlElement &element, int type, SPACE_INFO &space) {
  std::string reference, device;
  const bool isKnown = TakeAttributes(element, [&](std::string_view name, std::string_view value) {
    if (name == "path") reference = value;
    if (name == "dev_path") device = value;
    return name == "path" || name == "dev_path";
  });
  if (!isKnown) return;
  // A reference of the space's own type names the space itself; in a pool it becomes one logical
  // volume of the group. Other combinations are only logged.
  if (space.referenceType == type)
    Set(space.reference, reference);
  else if (space.referenceType == SPACE_REF_POOL)
    AddVolume(space, type, reference, device);
  else if (type == SPACE_REF_VOLUME)
    LOG(LOG_ERR, "can not distinguish which space it is referenced: %d", space.referenceType);
  else
    LOG(LOG_ERR, "not iscsitrg tag");
}

void ParseReference(const XmlElement &reference, SPACE_INFO &space) {
  const struct {
    const char *list, *item;
    int type;
  } kKinds[] = {{"volumes", "volume", SPACE_REF_VOLUME}, {"iscsitrgs", "iscsitrg", SPACE_REF_ISCSI}};
  for (const auto &kind : kKinds) {
    const auto parse = [&](const XmlElement &item) { ParseVolume(item, kind.type, space); };
    // Items inside a list leave the type of the space alone, so in a pool each one reaches
    // AddVolume.
    ForChildren(reference, kind.list, [&](const XmlElement &list) { ForChildren(list, kind.item, parse); });
    ForChildren(reference, kind.item, [&](const XmlElement &item) {
      // A bare item decides the type of the space. This must be set before parse, which then
      // stores the item as the space's own reference.
      space.referenceType = kind.type;
      parse(item);
    });
  }
}

constexpr std::string_view kCache = "@ssd_cache";

bool SetReference(SPACE_INFO &space, std::string_view value) {
  space.referenceType = ReferenceTypeOf(value);
  // "@ssd_cache:x" is stored as "x". The limit covers a bare "@ssd_cache", which is shorter than
  // the prefix with its colon and leaves an empty reference.
  if (space.referenceType == SPACE_REF_SSD_CACHE)
    value.remove_prefix(std::min(kCache.size() + 1, value.size()));  // and a colon
  // poolPath takes what path holds at this moment, so the path attribute has to be visited before
  // reference.
  return Set(space.reference, value) && Set(space.poolPath, space.path);
}

SpaceInfo ParseSpace(const XmlElement &element) {
  SpaceInfo space(TEBOSpaceInfoAlloc());
  if (!space) return nullptr;
  // Unlike in RAIDs and groups, unknown attributes are accepted here, so the result needs no
  // check.
  TakeAttributes(element, [&space](std::string_view name, std::string_view value) {
    if (name == "path") Set(space->path, value);
    if (name == "reference") SetReference(*space, value);
    return true;
  });
  ForChildren(element, "device", [&space](const XmlElement &device) { ParseDevice(device, *space); });
  ForChildren(element, "reference", [&space](const XmlElement &reference) { ParseReference(reference, *space); });
  return space;
}

}  // namespace

// The cache is matched by prefix because its name follows; the pool and unused marks must match
// exactly. Whatever fits nothing else counts as iSCSI, an empty reference included.
int ReferenceTypeOf(std::string_view reference) {
  if (reference.starts_with(kCache)) return SPACE_REF_SSD_CACHE;
  if (reference == "@storage_pool") return SPACE_REF_POOL;
  if (reference == "@unused") return SPACE_REF_UNUSED;
  return reference.starts_with("/volume") ? SPACE_REF_VOLUME : SPACE_REF_ISCSI;
}

// Returns the number of spaces appended, which is 0 for a file that doesn't exist. Callers take a
// negative result as failure.
int TEBOSpaceMapFileParse(const char *path, SPACE_INFO **list) {
  const AsRoot asRoot;
  if (!path || !strstr(path, ".xml") || !list) return FAIL(kErrBadParameter, "Bad parameters");
  // Only the mapping file itself has to pass the owner check. If it is absent, the check is
  // skipped and ReadFile below settles the matter.
  if (strcmp(path, kMappingFile) == 0 && access(path, F_OK) == 0 && !IsOwnFile(path))
    return FAIL(kErrRead, "Failed to parse %s: it isn't root's\n", path);
  const auto text = ReadFile(path);
  if (!text) return errno == ENOENT ? 0 : FAIL(kErrRead, "Failed to parse %s\n", path);
  const auto root = ParseXml(*text);
  if (!root) return FAILED("Failed to parse %s\n", path);
  if (root->name != "spaces") return FAIL(kErrMalformed, "Bad root tag name %s\n", root->name.c_str());
  int count = 0;
  // New nodes go behind those already in the list, so *list must be null or a valid list on entry.
  SPACE_INFO **end = list;
  while (*end) end = &(*end)->next;
  ForChildren(*root, "space", [&](const XmlElement &element) {
    SpaceInfo space = ParseSpace(element);
    // A space that can't be allocated is skipped and not counted; the ones after it are still
    // read.
    if (!space) return LOG(LOG_ERR, "Failed to alloc for space name='%s'", path);
    *end = space.release();
    end = &(*end)->next;
    count++;
  });
  return count;
}
