/*
 * Creates a space on arrays, on a single disk, or as a volume in an existing pool. TEBOSpaceCreate
 * checks the request, then Creation::Run walks one of three step tables and, when a step fails,
 * undoes it and those before it in reverse. The first step takes the lock and makes the
 * announcement; Register ends both once the space is complete. Steps hand results on through
 * members: partitions_ feeds MakeRaids, raids_ feeds MakeGroup and WriteBlocks, and path_ climbs
 * from array to group to volume to the top layer.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/external.h>
#include <tebosdk/ha.h>
#include <tebosdk/vspace.h>

#include "common/spaces/clear_array.h"
#include "common/spaces/disk_users.h"
#include "common/spaces/flexible_level.h"
#include "common/spaces/layouts.h"
#include "common/spaces/sectors.h"
#include "common/spaces/unfinished_spaces.h"
#include "space/space_internal.h"

namespace {

enum { kStepSurfaceTest = 2, kStepMirrorSync = 3, kStepParitySync = 4, kStepDone = 13 };  // for the progress callback
// These kinds get a volume inside the group that is made for them. A pool isn't among them, as its
// volumes are added later through poolPath.
constexpr int kRemovable = SPACE_REF_VOLUME | SPACE_REF_ISCSI | SPACE_REF_UNUSED;

// ---- What is judged before anything changes ----

bool IsFlexible(const SPACE_CREATE_INPUT &input) { return input.deviceType == SPACE_DEV_VXR; }
bool IsGrouped(const SPACE_CREATE_INPUT &input) { return input.deviceType == SPACE_DEV_RAID_GROUP; }

bool HasEnoughDisks(const SPACE_CREATE_INPUT &input, PTLIBSZLIST disks) {
  // At least one disk must remain beside the spares: three disks with three spares are refused.
  return HasEnoughDisks(input.level, disks) && disks && input.spares >= 0 && disks->count > input.spares;
}

bool HasEnoughDisks(const SPACE_CREATE_INPUT &input) {
  const int count = input.disks ? input.disks->count : 0;
  switch (input.deviceType) {
    case SPACE_DEV_VXR:
      // Protection 1 works from one disk on, protection 2 from four; other values are refused.
      return (count > 0 && input.protection == 1) || (count > 3 && input.protection == 2);
    case SPACE_DEV_RAID:
      return HasEnoughDisks(input, input.disks);
    case SPACE_DEV_DISK:
      return count == 1;
    case SPACE_DEV_RAID_GROUP:
      // Each group must have enough disks by itself. An empty list would pass the loop unseen, so
      // it is refused after it.
      for (const SPACE_MULTI_DISKGROUP_IN &group : Each(input.groups))
        if (!HasEnoughDisks(input, group.disks)) return false;
      return input.groups != nullptr;
    default:
      return LOG(LOG_ERR, "bad device type: %d", input.deviceType), false;
  }
}

bool AreLines(const SPACE_CREATE_INPUT &input) {
  LVM_PATH vg;
  // The reuse ID may be null. An empty vgPath is allowed too and lets MakeGroup pick a name; any
  // other must parse as an LVM path.
  return IsLine(input.reference) && IsLine(input.description) && IsLine(input.vgPath) && IsLine(input.poolPath) &&
         IsLine(input.lvName) && (!input.reuseId || !strpbrk(input.reuseId, "\r\n")) &&
         (!*input.vgPath || LVMPathParse(input.vgPath, &vg) == 0);
}

// ---- The plan of the arrays ----

struct RaidPlan {
  std::string path;
  int level, spares;
  std::unique_ptr<StringList> members;
};

int LevelFor(const SPACE_CREATE_INPUT &input, int disks) {
  // A flexible space has no single level: it follows from the number of disks in each array, so
  // two arrays of one space may differ.
  return IsFlexible(input) ? FlexibleLevel(input.protection, disks) : input.level;
}

std::optional<RaidPlan> PlanRaid(const SPACE_CREATE_INPUT &input, const SPACE_PARTITION_LIST &node, const char *path) {
  // The copy is cut off from its successors, so the dump lists the members of this array and not
  // those of the arrays behind it.
  SPACE_PARTITION_LIST alone = node;
  alone.next = nullptr;
  const int level = LevelFor(input, node.disks->count);
  // RAID 0 and linear arrays can't use a spare, and flexible spaces get none, whatever the request
  // says.
  const bool hasSpares = !IsFlexible(input) && !(level & (RAID_0 | RAID_LINEAR));
  RaidPlan plan = {path, level, hasSpares ? input.spares : 0, std::make_unique<StringList>()};
  if (TEBOSpacePartitionDump2List(&alone, &plan.members->get) < 0) return std::nullopt;
  return plan;
}

// A space that is being created: steps that know how to undo themselves.
class Creation {
 public:
  Creation(const SPACE_CREATE_INPUT &input, char *answer, size_t size) : input_(input), answer_(answer), size_(size) {}
  int Run();

 private:
  struct Step {
    int (Creation::*make)();
    void (Creation::*undo)();  // also after a make that failed half-way; NULL: there is nothing to undo
  };
  // Each table ends with an empty step, whose null make stops the loop in Run.
  static const Step kOnRaids[], kOnDisk[], kInPool[];

  int Announce();
  int AnnounceVolume();
  void Withdraw();
  SPACE_DISK_INPUT RequestFor(PTLIBSZLIST disks) const;
  int Judge(PTLIBSZLIST disks);
  int RefuseOtherSectors(PTLIBSZLIST members);
  int PartitionDisks(PTLIBSZLIST disks);
  int ForDisks(int (Creation::*work)(PTLIBSZLIST disks));
  int Partition() { return ForDisks(&Creation::PartitionDisks); }
  int MakeRaids();
  int MakeRaid(const RaidPlan &plan);
  void RemoveRaids();
  int MakeGroup();
  int ClearRaid();
  void RemoveGroup();
  int WriteBlocks();
  void RemoveBlocks();
  int AddVolume();
  int AddVolumeToPool();
  int MarkUnused();
  int TestDisk();
  int Register();
  void TakeBack();
  void Unregister();
  int Check();
  int CheckSurface();
  int StackLayers();
  // As the last step, a buffer too small for the path undoes the whole space.
  int Answer() { return CopyText(answer_, size_, path_) ? 0 : RECORD(kErrBufferTooSmall); }

  // Without a group the single array is itself the space, and ClearRaid prepares it.
  bool HasGroup() const {
    return LVMIsSupport() && (input_.referenceType == SPACE_REF_POOL || IsFlexible(input_) || IsGrouped(input_));
  }
  bool HasOwnVolume() const { return input_.referenceType & kRemovable && (IsFlexible(input_) || IsGrouped(input_)); }
  void Tell(int step, PTLIBSZLIST devices) const;

  // Kept by reference, so the request must outlive the run.
  const SPACE_CREATE_INPUT &input_;
  char *answer_;
  size_t size_;
  // raids_ holds just the arrays that this run set out to create, because RemoveRaids removes all
  // of them.
  StringList disks_, raids_;
  DiskClaims claims_;
  Announcement announcement_;
  PartitionList partitions_;
  std::string vgPath_, path_;  // the path of the space, later that of its volume
  char vgUuid_[256] = "";
  CreationLock lock_;
  int sector_ = 0;  // of the arrays that were judged so far
  bool isRegistered_ = false;
};

// The blocks come after arrays and group because they record the array paths and the group's UUID.
// Check comes after Register, so a long sync doesn't hold the lock.
const Creation::Step Creation::kOnRaids[] = {{&Creation::Announce, &Creation::Withdraw},
                                             {&Creation::Partition, nullptr},
                                             {&Creation::MakeRaids, &Creation::RemoveRaids},
                                             {&Creation::MakeGroup, &Creation::RemoveGroup},
                                             {&Creation::AddVolume, nullptr},  // it goes with its group
                                             {&Creation::MarkUnused, nullptr},
                                             {&Creation::WriteBlocks, &Creation::RemoveBlocks},
                                             {&Creation::Register, &Creation::TakeBack},
                                             {&Creation::Check, nullptr},
                                             {&Creation::StackLayers, nullptr},
                                             {&Creation::Answer, nullptr},
                                             {}};
// No array or group is made here, so raids_ and vgPath_ stay empty and the blocks record neither.
const Creation::Step Creation::kOnDisk[] = {{&Creation::Announce, &Creation::Withdraw},
                                            {&Creation::Partition, nullptr},
                                            {&Creation::TestDisk, nullptr},
                                            {&Creation::WriteBlocks, &Creation::RemoveBlocks},
                                            {&Creation::Register, &Creation::TakeBack},
                                            {&Creation::StackLayers, nullptr},
                                            {&Creation::Answer, nullptr},
                                            {}};
// No disk is named here: disks_ stays empty, and there are no partitions or blocks to write.
const Creation::Step Creation::kInPool[] = {{&Creation::AnnounceVolume, &Creation::Withdraw},
                                            {&Creation::AddVolumeToPool, nullptr},  // it goes with the announcement
                                            {&Creation::Register, &Creation::TakeBack},
                                            {&Creation::StackLayers, nullptr},
                                            {&Creation::Answer, nullptr},
                                            {}};

int Creation::Run() {
  // A pool path decides first, whatever device type the request names.
  const Step *steps = *input_.poolPath ? kInPool : input_.deviceType == SPACE_DEV_DISK ? kOnDisk : kOnRaids;
  const Step *step = steps;
  while (step->make && (this->*step->make)() == 0) step++;
  if (!step->make) return 0;
  const KeepRecord keep;
  // The failed step is undone as well. If MakeGroup fails, the order is RemoveGroup, RemoveRaids,
  // nothing for Partition, and Withdraw.
  do {
    if (step->undo) (this->*step->undo)();
  } while (step-- != steps);
  return -1;
}

void Creation::Tell(int step, PTLIBSZLIST devices) const {
  if (!input_.progress) return;
  SPACE_PROGRESS progress = {step, devices, nullptr};
  input_.progress(&progress);
}

int Creation::Announce() {
  const auto collect = [this](PTLIBSZLIST disks) {
    const int before = disks_.size();
    TLIBCSzListOr(&disks_.get, disks);
    // Merging drops duplicates, so a list that grows by less than it was given names a disk twice:
    // sda, sdb, sda adds two, not three. This also finds a disk that stands in two groups.
    return disks_.size() - before == disks->count;
  };
  bool areDistinct = IsGrouped(input_) || collect(input_.disks);
  for (const SPACE_MULTI_DISKGROUP_IN &group : Each(IsGrouped(input_) ? input_.groups : nullptr))
    areDistinct &= collect(group.disks);
  if (!areDistinct) return FAIL(kErrBadParameter, "A disk is named twice");
  // The lock comes before the cleanup and the checks, so that no other creation under the same
  // lock changes their outcome before the announcement is made.
  if (lock_.Take() < 0) return -1;
  RemoveUnfinishedSpaces();
  if (claims_.Add(disks_.get) < 0 || RefuseDisksInUse(disks_.get, DISK_CONTAINER_INTERNAL | DISK_CONTAINER_EUNIT) < 0 ||
      ForDisks(&Creation::Judge) < 0)
    return -1;
  return announcement_.Make(disks_.get);
}

int Creation::AnnounceVolume() {
  if (lock_.Take() < 0) return -1;
  RemoveUnfinishedSpaces();
  const SPACE_POOL_LV_NAME_IN wanted = {input_.reference, input_.poolPath, input_.lvName};
  char name[sizeof(LVM_LV::name)];
  if (TEBOSpacePoolLvNameGet(&wanted, name, sizeof name) < 0) return -1;
  const int exists = LVMLvExist(input_.poolPath, name);
  if (exists < 0) return FAILED_BY("Failed to look for %s/%s", input_.poolPath, name);
  // The name must be free, because undoing the announcement takes the volume of that name with it.
  if (exists) return FAIL(kErrExists, "%s/%s exists", input_.poolPath, name);
  path_ = Format("%s/%s", input_.poolPath, name);
  return announcement_.Make(disks_.get, path_);
}

void Creation::Withdraw() {
  // The map is dumped again after the rollback so that the space vanishes from it, and the lock
  // goes last so that no other creation starts in between.
  announcement_.Fail();
  Unregister();
  lock_.Release();
}

// Judge and PartitionDisks build the same request here, so what is judged matches what is then
// made.
SPACE_DISK_INPUT Creation::RequestFor(PTLIBSZLIST disks) const {
  SPACE_DISK_INPUT request = {};
  request.protection = input_.protection;
  request.deviceType = input_.deviceType;
  request.disks = disks;
  request.keepLayout = input_.keepLayout;
  request.level = &input_.level;
  request.layout = kNewestLayout;
  return request;
}

int Creation::Judge(PTLIBSZLIST disks) {
  const SPACE_DISK_INPUT request = RequestFor(disks);
  PartitionList plan;
  int type;
  if (TEBOSpaceDiskDataPartitionPlan(&request, Out(plan), &type) < 0) return -1;
  if (!plan) return FAIL(kErrTooSmall, "the disks are too small");
  // Without flexible layout the given disks form one array and are compared directly; a flexible
  // plan may hold several arrays, and each is compared by itself.
  if (!IsFlexible(input_)) return RefuseOtherSectors(disks);
  for (const SPACE_PARTITION_LIST &array : Each(plan))
    if (RefuseOtherSectors(array.disks) < 0) return -1;
  return 0;
}

// No group takes arrays whose sectors differ.
int Creation::RefuseOtherSectors(PTLIBSZLIST members) {
  const int before = sector_;
  // An array counts by its largest sector: members of 512 and 4096 bytes give 4096. If the next
  // array has 512 throughout, the two can't share a group and are refused. Before the first array,
  // sector_ is 0 and nothing is compared.
  sector_ = LargestSectorOf(members);
  if (sector_ < 0) return -1;
  if (!HasGroup() || before == 0 || before == sector_) return 0;
  return FAIL(kErrNotSupported, "The disks have sectors of %d and of %d bytes", before, sector_);
}

int Creation::PartitionDisks(PTLIBSZLIST disks) {
  SPACE_DISK_INPUT request = RequestFor(disks);
  PartitionList made;
  if (TEBOSpaceDiskInit(&request, nullptr, Out(made)) < 0) return FAILED("failed to create partition");
  return TEBOSpacePartitionListPush(Out(partitions_), made.release());
}

int Creation::ForDisks(int (Creation::*work)(PTLIBSZLIST disks)) {
  // A request without groups is treated as one set of disks.
  if (!IsGrouped(input_)) return (this->*work)(input_.disks);
  for (const SPACE_MULTI_DISKGROUP_IN &group : Each(input_.groups))
    if ((this->*work)(group.disks) < 0) return -1;
  return 0;
}

int Creation::MakeRaid(const RaidPlan &plan) {
  const PTLIBSZLIST members = plan.members->get;
  // Four members with one spare leave three active disks.
  const int raidDisks = members->count - plan.spares;
  const RAID_CREATE_INFO request = {plan.path.c_str(), nullptr, plan.level, plan.spares,
                                    raidDisks,         0,       members,    input_.check};
  LOG(LOG_ERR, "[Info] Create RAID: %s, RAID level: %d, device items: %d, spare disk: %d, device type: %d",
      request.path, plan.level, raidDisks, plan.spares, input_.deviceType);
  // Only what is made here is ever undone.
  if (RAIDIsDetected(request.path) != 0) return FAIL(kErrExists, "%s runs already", request.path);
  // The path is noted before RAIDCreate runs, so that RemoveRaids also covers an array that was
  // left half-made.
  if (!raids_.Push(plan.path)) return -1;
  if (RAIDCreate(&request) < 0) return FAILED("Failed to Create RAID: %s", request.path);
  const int isActive = TLIBRaidCheckActive(request.path);
  if (isActive > 0) return ClearArray(request.path);
  return FAIL(kErrStep, "Chech RAID [%s] state result is [%d], not active right after creation, stop it.", request.path,
              isActive);
}

int Creation::MakeRaids() {
  const int count = TEBOSpacePartitionLayoutCount(partitions_.get());
  StringList paths;
  // Given paths are used when there is exactly one per array; otherwise unused ones are picked.
  // Equal paths merge into one, so the size check below refuses them.
  if (input_.mdPaths && input_.mdPaths->count == count)
    TLIBCSzListOr(&paths.get, input_.mdPaths);
  else
    TEBOSpacePathUnusedGet(SPACE_UNUSED_RAID, count, &paths.get);
  if (paths.size() != count) return FAIL(kErrStep, "failed to find RAID path");
  const SPACE_MULTI_DISKGROUP_IN *group = IsGrouped(input_) ? input_.groups : nullptr;
  int i = 0;
  for (const SPACE_PARTITION_LIST &node : Each(partitions_)) {
    // Arrays and groups are walked in step, so partitions_ must be in the order of the groups. A
    // group's own target wins over the path from the list.
    const char *path = group && group->target ? static_cast<const char *>(group->target) : paths[i];
    const auto plan = PlanRaid(input_, node, path);
    if (!plan || MakeRaid(*plan) < 0) return -1;
    if (group) group = group->next;
    i++;
  }
  return 0;
}

void Creation::RemoveRaids() {
  // A failure is just logged, here as in the other undo methods, so that the remaining steps are
  // still undone.
  if (RAIDRemoveMultiple(raids_.get) < 0) LOG(LOG_ERR, "failed to remove RAID from partitions");
}

// What an older space left in the same place would come back.
int Creation::ClearRaid() {
  // Without a group nothing could join several arrays into one space, so there must be just one.
  if (raids_.size() > 1)
    return FAIL(kErrStep, "Failed !! Multiple RAID but no LVM create: RAID count: %d", raids_.size());
  path_ = raids_[0];
  if (!TLIBCSupportRAID()) return 0;
  LVMPvScan();
  LVMPvRemove(raids_[0]);
  // One block of 10 MiB of zeros overwrites the start of the array. A failure is logged and the
  // creation goes on.
  const Arguments command = {"/bin/dd", "if=/dev/zero", "of=" + path_, "bs=10M", "count=1"};
  if (::Run(command) != 0) LOG(LOG_ERR, "Failed to do command '%s'", CommandLine(command).c_str());
  return 0;
}

int Creation::MakeGroup() {
  if (!HasGroup()) return ClearRaid();
  StringList paths;
  // The requested group name is honoured for a space without its own volume, such as a pool; the
  // others get an unused name.
  if (!HasOwnVolume() && *input_.vgPath)
    paths.Push(input_.vgPath);
  else
    TEBOSpacePathUnusedGet(HasOwnVolume() ? SPACE_UNUSED_VG : SPACE_UNUSED_POOL, 1, &paths.get);
  if (paths.size() == 0) return FAIL(kErrStep, "failed to find LVM VG path");
  Owned<LVM_VG_SB, LVMVgSBFree> other;
  // Any result but 0 counts as a taken name. vgPath_ is set after this test, so RemoveGroup
  // doesn't touch a group that was there before.
  if (LVMVgSBGet(paths[0], Out(other)) != 0) return FAIL(kErrExists, "%s exists already", paths[0]);
  vgPath_ = path_ = paths[0];
  if (LVMCreate(raids_.get, vgPath_.c_str(), nullptr, vgUuid_, sizeof vgUuid_) < 0)
    return FAILED("failed to create LVM: %s ()", vgPath_.c_str());
  if (input_.referenceType == SPACE_REF_POOL && TEBOSpacePoolMetaCreate(vgPath_.c_str()) < 0)
    return FAILED("failed to create meta of pool: %s ", vgPath_.c_str());
  return 0;
}

// By its arrays: a group from another machine may have got the name meanwhile.
void Creation::RemoveGroup() {
  if (!vgPath_.empty() && RemoveGroupsOn(raids_) < 0) LOG(LOG_ERR, "failed to remove %s", vgPath_.c_str());
}

int Creation::AddVolume() {
  if (!HasOwnVolume() || !HasGroup()) return 0;
  const SPACE_POOL_LV_ADD_IN request = {vgPath_.c_str(), "lv", input_.description, input_.mebibytes, input_.lvName};
  char path[128];
  if (TEBOSpacePoolLvAdd(&request, path, sizeof path) < 0) return -1;
  // From here path_ names the volume, while vgPath_ keeps the group for WriteBlocks.
  path_ = path;
  return 0;
}

int Creation::AddVolumeToPool() {
  const SPACE_POOL_LV_ADD_IN request = {input_.poolPath, input_.reference, input_.description, input_.mebibytes,
                                        BaseName(path_)};
  char path[128];
  if (TEBOSpacePoolLvAdd(&request, path, sizeof path) == 0) return 0;
  const KeepRecord keep;
  announcement_.End();  // a volume that is there now was made by another process
  return -1;
}

int Creation::MarkUnused() {
  if (input_.referenceType != SPACE_REF_UNUSED) return 0;
  char marker[64] = "TEBOMARK_UNUSED_SPACE";
  const Fd device = Open(path_.c_str(), O_WRONLY);
  if (!device) return FAIL(kErrOpen, "Fail to open device [%s]", path_.c_str());
  // All 64 bytes are written, the text and then zeros, and fsync brings a write error up here. The
  // step must follow MakeGroup, since ClearRaid would wipe the mark.
  if (!WriteAll(device.Get(), {marker, sizeof marker}) || fsync(device.Get()) != 0)
    return FAIL(kErrWrite, "Fail to write unused space magic to [%s]", path_.c_str());
  return 0;
}

// On a single disk, before anything lies on it.
int Creation::TestDisk() {
  if (input_.referenceType != SPACE_REF_VOLUME)
    return FAIL(kErrBadParameter, "Only support volume for 1 bay internal space: given partition type: %d",
                input_.referenceType);
  StringList partitions;
  if (TEBOSpacePartitionDump2List(partitions_.get(), &partitions.get) < 0) return -1;
  char path[256];
  if (TEBODiskFirstDataDevicePathGet(path, sizeof path) < 0) return -1;
  // Set before the early return, since StackLayers and Answer need the path even when no test is
  // wanted.
  path_ = path;
  if (!input_.check || partitions.size() == 0) return 0;
  Tell(kStepSurfaceTest, partitions.get);
  return TEBOSpaceDD(partitions[0], 0);
}

int Creation::WriteBlocks() {
  SPACE_BLOCK_INIT_IN request = {};
  request.kind = SPACE_BLOCK_FROM_REQUEST;
  request.referenceType = input_.referenceType;
  request.cacheMode = kNoCacheMode;
  request.hasVg = !vgPath_.empty();
  // Each array is one physical volume of the group; without a group the count is 0.
  request.pvCount = request.hasVg ? raids_.size() : 0;
  request.mdPaths = raids_.get;
  request.disks = disks_.get;
  // Pools and unused spaces are stored under a fixed reference, whatever the request holds.
  const char *reference = input_.referenceType == SPACE_REF_POOL     ? "@storage_pool"
                          : input_.referenceType == SPACE_REF_UNUSED ? "@unused"
                                                                     : input_.reference;
  if (!CopyText(request.reference, sizeof request.reference, reference))
    return FAIL(kErrNameTooLong, "'%s' is too long", reference);
  CopyText(request.description, sizeof request.description, input_.description);
  CopyText(request.vgPath, sizeof request.vgPath, vgPath_);
  CopyText(request.vgUuid, sizeof request.vgUuid, vgUuid_);
  // A given reuse ID is kept; otherwise a new one is picked, but just for kinds that can have one.
  if (input_.reuseId)
    CopyText(request.reuseId, sizeof request.reuseId, input_.reuseId);
  else if (TEBOSpaceMetaCanHaveReuseID(input_.referenceType, 0) &&
           GetUnusedReuseSpaceID(request.reuseId, sizeof request.reuseId) < 0)
    return -1;
  const Block block(TEBOSpaceBlockAlloc());
  if (!block) return FAILED("Failed to alloc space block");
  if (TEBOSpaceBlockInit(&request, block.get()) < 0) return FAILED("failed to init teboblock");
  return TEBOSpaceDiskBlockSet(disks_.get, block.get()) == 0 ? 0 : FAILED("Failed to write tebo-block");
}

void Creation::RemoveBlocks() {
  if (TEBOSpaceDiskBlockRemove(disks_.get) < 0) LOG(LOG_ERR, "failed to remove tebo-block of disks");
}

// From here on it is a space.
int Creation::Register() {
  if (announcement_.Complete() < 0) return -1;
  // Set before the dump, so that Unregister writes the map anew even if this dump fails half-way.
  // With noDump the map is left alone both here and on a rollback.
  isRegistered_ = !input_.noDump;
  if (isRegistered_ && TEBOSpaceMapFileDump() < 0) return FAILED("failed to dump space to file");
  announcement_.End();
  lock_.Release();
  return 0;
}

void Creation::TakeBack() {
  // Register has ended the announcement and released the lock, so a later failure must take the
  // lock again before the announcement is reopened and the earlier steps are undone. Without the
  // lock it stays closed.
  if (lock_.Take() == 0) announcement_.Reopen();
}

void Creation::Unregister() {
  // The flag is cleared as it is read, so a second call does nothing.
  if (std::exchange(isRegistered_, false) && TEBOSpaceMapFileDump() < 0) LOG(LOG_ERR, "failed to dump space to file");
}

int Creation::CheckSurface() {
  Tell(kStepSurfaceTest, raids_.get);
  const auto remap = [this](int on) {
    for (const char *path : raids_) {
      RaidInfo raid;
      if (RAIDInfoGet(path, Out(raid)) != 1)
        LOG(LOG_ERR, "Failed to get RAID info '%s'", path);
      else if (raid->raidDisks == 1 || raid->level & (RAID_0 | RAID_LINEAR))
        RAIDBadSectorRemap(path, on);
    }
  };
  remap(1);
  const bool isGood =
      std::all_of(raids_.begin(), raids_.end(), [](const char *path) { return TEBOSpaceDD(path, 1) == 0; });
  remap(0);
  return isGood ? 0 : -1;
}

int Creation::Check() {
  if (input_.check) {
    constexpr int kParity = RAID_5 | RAID_6 | RAID_10;
    // With several disks and a redundant level the first sync stands in for the surface test;
    // otherwise the arrays are tested directly.
    if (disks_.size() > 1 && input_.level & (RAID_1 | kParity)) {
      Tell(input_.level == RAID_1 ? kStepMirrorSync : kStepParitySync, raids_.get);
      if (RAIDRebuildingMultiWait(raids_.get) < 0) return FAILED("failed to wait parity check of space");
    } else if (CheckSurface() < 0) {
      return -1;
    }
  }
  // This applies even when no check was requested. One disk that still exists is enough, as a
  // degraded space can be repaired later.
  if (std::none_of(disks_.begin(), disks_.end(), [](const char *disk) { return DiskIsExist(disk); }))
    return FAIL(kErrNoDisk, "All disks of the new space are gone");
  return 0;
}

int Creation::StackLayers() {
  StringList done;
  // The callback gets the path below the virtual layers, which are added after it.
  done.Push(path_);
  Tell(kStepDone, done.get);
  const bool hasLayers = TLIBCFileExist("/initrd"),
             isShared = TEBOHAIsRunning() && input_.referenceType & (SPACE_REF_POOL | SPACE_REF_UNUSED);
  if (!hasLayers && !isShared) return 0;
  SpaceInfo space;
  const int found = TEBOSpaceInfoGet(path_.c_str(), Out(space));
  if (found < 0) return FAIL(kErrQuery, "Failed to get space info of [%s], ret=%d", path_.c_str(), found);
  // A query may succeed without finding a space; the object for a single-bay volume then takes its
  // place.
  if (!space) space.reset(TEBOSpace1bayVolAlloc());
  if (!space) return FAIL(kErrQuery, "Can't get space info of [%s]", path_.c_str());
  // A failed DRBD layer is logged and the space is kept, whereas a failed virtual layer below
  // fails the step and undoes the creation.
  if (isShared && TEBOHASpaceCreateDL(space.get(), path_.c_str()) < 0)
    LOG(LOG_ERR, "failed to create drbd %s", path_.c_str());
  if (!hasLayers) return 0;
  char top[128];
  if (TEBOVSpaceCreateAll(space.get(), top, sizeof top) < 0)
    return FAILED_BY("failed to create virtual space on %s.", path_.c_str());
  // Answer runs next, so the caller receives the path of the topmost layer.
  path_ = top;
  return 0;
}

}  // namespace

int TEBOSpaceCreate(const SPACE_CREATE_INPUT *input, char *path, int size) {
  const AsRoot root;
  if (!input || !path || size < 1) return FAIL(kErrBadParameter, "Bad parameters");
  if (!AreLines(*input)) return FAIL(kErrBadParameter, "Bad parameters");
  if (IsReservedName(input->referenceType, input->reference))
    return FAIL(kErrBadParameter, "No name for a LUN: %s", input->reference);
  constexpr int kCreated[] = {SPACE_REF_VOLUME, SPACE_REF_ISCSI, SPACE_REF_POOL, SPACE_REF_UNUSED};
  // With a pool path neither the kind nor the disk count is checked here, because the volume takes
  // its room from the pool.
  if (!*input->poolPath && std::count(std::begin(kCreated), std::end(kCreated), input->referenceType) == 0)
    return FAIL(kErrBadParameter, "unknown space reference type: %d", input->referenceType);
  if (!*input->poolPath && !HasEnoughDisks(*input)) return FAIL(kErrBadParameter, "disk count is invalid.");
  return Creation(*input, path, static_cast<size_t>(size)).Run();
}
