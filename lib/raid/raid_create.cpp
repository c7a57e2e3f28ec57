/*
 * Creates an array with mdadm. RAIDCreate first refuses requests that IsSound or LevelWord can't
 * accept, and Command depends on that: it uses the level's word and the device counts unchecked.
 * The settings that need a living array, read-modify-write for RAID 5 and the rounded size for
 * RAID 1, follow after the tool has succeeded.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "raid/raid_internal.h"

namespace {

bool IsSound(const RAID_CREATE_INFO &request) {
  if (!request.path || !*request.path || !request.devices || request.spares < 0 || request.raidDevices < 1)
    return false;
  // Fewer devices than places are fine, the rest is filled with "missing", but there must be more
  // devices than spares. With 3 places, 1 spare and 3 devices, 4 >= 3 and 1 < 3 hold, and one
  // place is missing. An empty list fails the second test.
  return request.raidDevices + request.spares >= request.devices->count && request.spares < request.devices->count;
}

const char *LevelWord(int level) {
  constexpr std::pair<int, const char *> kWords[] = {{RAID_0, "0"}, {RAID_1, "1"},   {RAID_5, "5"},
                                                     {RAID_6, "6"}, {RAID_10, "10"}, {RAID_LINEAR, "linear"}};
  for (const auto &[code, word] : kWords)
    if (code == level) return word;
  return nullptr;
}

// In KiB; 0 leaves it to the devices.
uint64_t ComponentSize(const RAID_CREATE_INFO &request) {
  if (request.componentSize) return request.componentSize / 1024;
  uint32_t limit;
  if (!RAIDSizeLimitGet(&limit)) return 0;
  uint64_t smallest = UINT64_MAX;
  for (int i = 0; i < request.devices->count; i++) {
    uint64_t sectors;
    // Sectors have 512 bytes, so half their number is KiB. A device whose size can't be read is
    // passed over.
    if (DiskSizeGet(request.devices->items[i], &sectors) == 1) smallest = std::min(smallest, sectors / 2);
  }
  // The limit only cuts down: with a limit of 1000 a smallest device of 1500 gives 1000, while one
  // of 800 gives 0 and so no "-z".
  return smallest != UINT64_MAX && smallest >= limit ? limit : 0;
}

Arguments Command(const RAID_CREATE_INFO &request) {
  const RAID_SB_VERSION version = request.version ? *request.version : RAID_SB_VERSION{1, 2};
  Arguments command = {"/sbin/mdadm", "-C", request.path, "-e", Format("%d.%d", version.major, version.minor), "-amd"};
  // Parity that was never written is garbage after the first disk failure. "-f" has it written while the array is in use
  // with all its members, where it would else begin without one.
  const bool writesParity = !request.resync && request.level & (RAID_5 | RAID_6);
  if (!request.resync && request.level & (RAID_1 | RAID_10)) command.emplace_back("--assume-clean");
  command.insert(command.end(), {"-R", Format("-l%s", LevelWord(request.level))});
  // The tool also wants "-f" before it makes an array of a single device.
  if (request.raidDevices == 1 || writesParity) command.emplace_back("-f");
  command.push_back(Format("-n%d", request.raidDevices));
  if (request.level == RAID_10) command.emplace_back("-pn2");
  if (request.level & (RAID_1 | RAID_5 | RAID_6) || request.spares) command.push_back(Format("-x%d", request.spares));
  if (const uint64_t size = ComponentSize(request)) command.insert(command.end(), {"-z", std::to_string(size)});
  for (int i = 0; i < request.devices->count; i++) command.emplace_back(request.devices->items[i]);
  // Fills the places without a device: 4 places for 3 devices add one "missing". IsSound keeps the
  // difference from being negative, which the cast would turn into a huge size.
  command.resize(command.size() + static_cast<size_t>(request.raidDevices + request.spares - request.devices->count),
                 "missing");
  return command;
}

// A mirror that becomes a RAID 5 gets stripes as wide as its size is a multiple of.
void RoundSize(const char *path) {
  constexpr uint64_t kStripe = 64;  // KiB
  const std::string attribute = RaidAttribute(RaidNumber(path), "component_size");
  const auto size = ParseNumber<uint64_t>(ReadFirstLine(attribute).value_or("")).value_or(0);
  // A size of 1000 KiB leaves 40 over 64, so 960 is written. An unreadable size counts as 0 and is
  // left alone, as is one of 64 or less.
  if (size % kStripe != 0 && size > kStripe && !WriteInto(attribute, std::to_string(size - size % kStripe)))
    LOG(LOG_WARNING, "Failed to round the size of %s, errno=%m", path);
}

}  // namespace

int RAIDCreate(const RAID_CREATE_INFO *request) {
  const AsRoot root;
  if (!request || !IsSound(*request) || !LevelWord(request->level)) return FAIL(kErrBadParameter, "Bad parameters");
  WaitForDeviceManager();
  if (RunMdadm(Command(*request)) < 0) return -1;
  // From here on the array exists, so a failure is only logged and doesn't fail the creation.
  if (request->resync && request->level == RAID_5 && RAIDEnableRMW(request->path, 1) < 0)
    FAILED("failed to enable RMW");
  if (request->level == RAID_1) RoundSize(request->path);
  return 0;
}
