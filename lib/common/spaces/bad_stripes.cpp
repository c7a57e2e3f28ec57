/*
 * Collects the stripes that each member of an array can't read, and tells from them whether
 * redundancy still covers every stripe. The driver's list for each member is turned from device
 * sectors into stripe numbers relative to its data, so that equal numbers on different members
 * mean the same stripe. The refusal then counts the members per stripe. A list that can't be read
 * or understood makes the whole answer unknown, which refuses as well.
 */
#include "common/common.h"

#include "common/spaces/bad_stripes.h"

#include "common/kernel/raid_attribute.h"
#include "common/spaces/space_records.h"

namespace {

constexpr uint64_t kStripeSectors = kStripeKiB * 2;

// A line for each range: where it begins on the device, and its length, in sectors. The driver shows a page at most.
std::optional<std::set<uint64_t>> Read(const std::string &member) {
  std::set<uint64_t> stripes;
  const auto text = ReadFile(member + "/bad_blocks");
  if (!text && access(member.c_str(), F_OK) != 0) return stripes;  // it has left the array
  const auto dataStart = ParseNumber<uint64_t>(ReadFirstLine(member + "/offset").value_or(""));
  // A list that fills the page may have been cut off, so it counts as unknown rather than as
  // complete.
  if (!text || !dataStart || text->size() + 1 >= static_cast<size_t>(getpagesize())) return std::nullopt;
  for (const std::string_view line : Split(*text, "\n")) {
    const auto words = Split(line);
    const auto start = words.size() == 2 ? ParseNumber<uint64_t>(words[0]) : std::nullopt;
    const auto length = words.size() == 2 ? ParseNumber<uint64_t>(words[1]) : std::nullopt;
    if (!start || !length) return std::nullopt;
    if (*start + *length <= *dataStart) continue;
    // With data from sector 2048, a range of 20 sectors at 2040 becomes 0 to 12, which touches
    // stripes 0 and 1. The minimum keeps the unsigned difference from wrapping around.
    const uint64_t first = *start - std::min(*start, *dataStart), end = *start + *length - *dataStart;
    for (uint64_t stripe = first / kStripeSectors; stripe * kStripeSectors < end; stripe++) stripes.insert(stripe);
  }
  return stripes;
}

}  // namespace

std::optional<BadStripes> ReadBadStripes(const RAID_INFO &raid, Place caller) {
  const AsRoot root;
  BadStripes bad;
  for (const RAID_DISK &member : Each(raid.disks)) {
    const auto stripes = Read(RaidAttribute(raid.number, Format("dev-%s", BaseName(member.path)).c_str()));
    if (!stripes) return FAIL_AT(caller, kErrRead, "Nobody can tell what %s can't read in %s", member.path, raid.path);
    if (!stripes->empty()) bad[member.path] = *stripes;
  }
  return bad;
}

int RefuseLostStripes(const RAID_INFO &raid, Place caller) {
  const auto bad = ReadBadStripes(raid, caller);
  if (!bad) return -1;
  int working = 0;
  std::map<uint64_t, int> members;
  for (const RAID_DISK &member : Each(raid.disks)) {
    // A member that isn't in sync is already counted as failed below, so its own list must not
    // count again.
    if (member.status != RAID_DISK_IN_SYNC || member.slot < 0) continue;
    working++;
    const auto found = bad->find(member.path);
    if (found == bad->end()) continue;
    for (const uint64_t stripe : found->second) members[stripe]++;
  }
  // With two parity disks, six members and five of them working, 2 - (6 - 5) = 1: a stripe that
  // two members can't read is lost.
  const int dispensable = RAIDParityDiskCount(raid.level, raid.raidDisks) - (raid.raidDisks - working);
  const auto lost = std::count_if(members.begin(), members.end(),
                                  [dispensable](const auto &stripe) { return stripe.second > dispensable; });
  if (lost == 0) return 0;
  return FAIL_AT(caller, kErrLostBlocks,
                 "%s has lost %d KiB on each disk: it can't be reshaped until that is overwritten", raid.path,
                 static_cast<int>(lost) * kStripeKiB);
}
