#include "common/common.h"

#include <tebosdk/fs.h>

#include "space/space_internal.h"

namespace {

template <size_t size>
void SetText(char (&field)[size], std::string_view text) {
  CopyText(field, size, text);
}

int AddUuid(const char *mdPath, TEBO_BLOCK &block) {
  char uuid[sizeof(RAID_INFO::uuid)];
  const int found = RAIDUUIDGet(mdPath, uuid, sizeof uuid);
  if (found != 1 || !*uuid) return FAIL(kErrQuery, "Failed to get RAID UUID: ret = %d", found);
  if (TLIBCSzListFind(block.raidUuids, uuid) >= 0) return 0;
  return std::min(TLIBCSzListPush(&block.raidUuids, uuid), 0);
}

void CopyGroup(const SPACE_BLOCK_INIT_IN &request, TEBO_BLOCK &block) {
  if (!request.hasVg) return;
  block.hasVg = 1;
  block.pvCount = request.pvCount;
  SetText(block.vgPath, request.vgPath);
  SetText(block.vgUuid, request.vgUuid);
}

int DescribeSpace(const SPACE_INFO &space, TEBO_BLOCK &block) {
  block.referenceType = space.referenceType;
  SetText(block.reference, space.referenceType == SPACE_REF_POOL ? "@storage_pool" : space.reference);
  if (space.vg) {
    block.hasVg = 1;
    block.pvCount = space.vg->pvCount;
    SetText(block.vgPath, space.vg->path);
    SetText(block.vgUuid, space.vg->uuid);
  }
  for (const RAID_LIST &node : Each(space.raids)) AddUuid(node.info->path, block);
  if (!TEBOSpaceMetaCanHaveReuseID(space.referenceType, strcmp(space.path, space.poolPath) != 0)) return 0;
  StringList ids;
  if (TEBOSpacePathUnusedGet(SPACE_UNUSED_REUSE_ID, 1, &ids.get) < 0 || ids.size() != 1)
    return FAIL(kErrStep, "Failed to find a free id for '%s'", space.path);
  SetText(block.reuseId, ids[0]);
  return 0;
}

int AddRaid(const char *mdPath, StringList &disks, TEBO_BLOCK &block) {
  RaidInfo raid;
  if (RAIDInfoGet(mdPath, Out(raid)) != 1) return FAIL(kErrQuery, "Failed to get RAID [%s] info", mdPath);
  for (const RAID_DISK &member : Each(raid->disks)) disks.Push(member.path);
  block.crossesUnits = TEBOSpaceIsCrossEBox(disks.get);
  block.pvCount++;
  return AddUuid(mdPath, block);
}

int FromSpace(const SPACE_BLOCK_INIT_IN &request, TEBO_BLOCK &block) {
  if (!request.space) return FAIL(kErrBadParameter, "Bad parameters");
  StringList disks;
  const int count = disks ? TEBOSpaceDiskEnum(request.space, &disks.get) : -1;
  if (count < 1) return FAILED("Failed to enum space disks, ret=%d", count);
  // One that can't be read may say what the space's record doesn't.
  const int found = TEBOSpaceBlockGet(request.space, &block);
  if (found < 0) return -1;
  if (found == 0) {
    TEBOSpaceBlockClean(&block);
    block.crossesUnits = TEBOSpaceIsCrossEBox(disks.get);
    if (DescribeSpace(*request.space, block) < 0) return -1;
  }
  return request.device && *request.device ? AddRaid(request.device, disks, block) : 0;
}

int FromRequest(const SPACE_BLOCK_INIT_IN &request, TEBO_BLOCK &block) {
  if (!request.disks) return FAIL(kErrBadParameter, "Bad parameters");
  block.referenceType = request.referenceType;
  block.cacheMode = request.cacheMode;
  SetText(block.cache, request.cache);
  SetText(block.reference, request.reference);
  SetText(block.description, request.description);
  SetText(block.reuseId, request.reuseId);
  block.crossesUnits = TEBOSpaceIsCrossEBox(request.disks);
  CopyGroup(request, block);
  for (int i = 0; request.mdPaths && i < request.mdPaths->count; i++)
    if (AddUuid(request.mdPaths->items[i], block) < 0) return -1;
  return 0;
}

int FromUuids(const SPACE_BLOCK_INIT_IN &request, TEBO_BLOCK &block) {
  if (!request.raidUuids || !request.disks) return FAIL(kErrBadParameter, "Bad parameters");
  block.crossesUnits = TEBOSpaceIsCrossEBox(request.disks);
  return TLIBCSzListOr(&block.raidUuids, request.raidUuids) ? 0 : RECORD(kErrNoMemory);
}

// What lies on an array: a file system, the mark of an unused space, or else a LUN.
int TypeOnArray(const char *device) {
  if (const int type = TEBOFSTypeGetFromDisk(device); type >= FS_EXT3 && type <= FS_BTRFS) return SPACE_REF_VOLUME;
  char bytes[64] = {};
  const Fd fd = Open(device, O_RDONLY);
  if (!fd)
    LOG(LOG_ERR, "Fail to open device [%s]", device);
  else if (pread(fd.Get(), bytes, sizeof bytes, 0) != sizeof bytes)
    LOG(LOG_ERR, "Fail to read from [%s]", device);
  return strncmp(bytes, "TEBOMARK_UNUSED_SPACE", sizeof bytes) == 0 ? SPACE_REF_UNUSED : SPACE_REF_ISCSI;
}

int NameArray(const char *mdPath, const char *device, TEBO_BLOCK &block) {
  constexpr int kLastInternalArray = 100;
  const auto number = ParseNumber(std::string_view(mdPath).substr(strlen("/dev/md")));
  if (!number) return FAIL(kErrBadParameter, "Bad RAID path: [%s]", mdPath);
  block.referenceType = TypeOnArray(device);
  if (block.referenceType == SPACE_REF_UNUSED)
    SetText(block.reference, "@unused");
  else if (block.referenceType == SPACE_REF_ISCSI)
    SetText(block.reference, Format("LUN-%d", *number - 1));
  else if (*number > kLastInternalArray)
    SetText(block.reference, Format("/volumeX%d", *number - kLastInternalArray));
  else
    SetText(block.reference, Format("/volume%d", *number - 1));
  return 0;
}

int NameGroup(const char *vgPath, TEBO_BLOCK &block) {
  LVM_PATH path;
  if (LVMPathParse(vgPath, &path) < 0) return FAILED("Bad VG path: [%s]", vgPath);
  const bool isPool = path.number < kFirstSingleVolume;
  block.referenceType = isPool ? SPACE_REF_POOL : SPACE_REF_VOLUME;
  SetText(block.reference, isPool ? "@storage_pool" : Format("/volume%d", path.number - kFirstSingleVolume + 1));
  return 0;
}

int FromDevice(const SPACE_BLOCK_INIT_IN &request, TEBO_BLOCK &block) {
  if (!request.spacePath) return FAIL(kErrBadParameter, "Bad parameters");
  CopyGroup(request, block);
  if (FromUuids(request, block) < 0) return -1;
  const std::string_view path = request.spacePath;
  if (path.starts_with("/dev/vg")) return NameGroup(request.spacePath, block);
  if (!path.starts_with("/dev/md")) return FAIL(kErrBadParameter, "Bad RAID path: [%s]", request.spacePath);
  return NameArray(request.spacePath, request.device ? request.device : request.spacePath, block);
}

int FromDisk(const SPACE_BLOCK_INIT_IN &, TEBO_BLOCK &block) {
  block.referenceType = SPACE_REF_VOLUME;
  SetText(block.reference, "/volume1");
  return 0;
}

}  // namespace

int TEBOSpaceBlockInit(const SPACE_BLOCK_INIT_IN *request, TEBO_BLOCK *block) {
  const AsRoot root;
  constexpr int (*kKinds[])(const SPACE_BLOCK_INIT_IN &, TEBO_BLOCK &) = {FromSpace, FromRequest, FromUuids, FromDevice,
                                                                          FromDisk};
  if (!request || !block || request->kind < 0 || request->kind >= static_cast<int>(std::size(kKinds)))
    return FAIL(kErrBadParameter, "Bad parameters");
  TEBOSpaceBlockClean(block);
  if (kKinds[request->kind](*request, *block) < 0) return TEBOSpaceBlockClean(block), -1;
  CopyText(block->magic, sizeof block->magic, kBlockMagic);
  block->version = kNewestBlock;
  return 0;
}
