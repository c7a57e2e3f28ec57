/*
 * Reads the RAID superblock of a device by running "mdadm -E" and parsing what it prints, line by
 * line, into an RAID_SB. Lines with unknown keys are passed over, a malformed version or role ends
 * the reading, and the UUID decides at the end whether there was a superblock. For several devices
 * the results go into a linked list, which owns both its nodes and the superblocks in them.
 */
#include "common/common.h"

#include "common/numbers.h"
#include "raid/raid_internal.h"

namespace {

// Names are compared whole, so "raid10" isn't taken for "raid1". A name outside the table yields
// RAID_5, not an error.
int Level(std::string_view name) {
  constexpr std::pair<std::string_view, int> kLevels[] = {{"raid5", RAID_5}, {"raid1", RAID_1},
                                                          {"raid0", RAID_0}, {"raid10", RAID_10},
                                                          {"raid6", RAID_6}, {"linear", RAID_LINEAR}};
  for (const auto &[known, level] : kLevels)
    if (name == known) return level;
  return RAID_5;
}

int ParseVersion(const std::string &value, RAID_SB &sb) {
  if (sscanf(value.c_str(), "%d.%d", &sb.majorVersion, &sb.minorVersion) == 2) return 0;
  return FAIL(kErrMalformed, "bad version format: '%s'.", value.c_str());
}

// "Active device 3" gives role 3 and a text that starts with "spare" gives -1. Anything else is an
// error, which makes RAIDSBGet fail as a whole.
int ParseRole(const std::string &value, RAID_SB &sb) {
  const auto slot = NumberAfter("Active device ", value);
  if (!slot && !value.starts_with("spare")) return FAIL(kErrMalformed, "bad device order format: '%s'.", value.c_str());
  sb.role = slot.value_or(-1);
  return 0;
}

// "nas1:2  (local to host nas1)" is /dev/md2. An array that another system calls "nas1:data" is none of ours.
std::string ArrayPath(std::string_view name) {
  name = Trim(name.substr(0, name.find(" (")));
  // Without a colon rfind() gives npos, and npos + 1 wraps to 0, so the whole text is read: that
  // is how a preferred minor of "2" becomes /dev/md2.
  const auto number = NumberAfter("", name.substr(name.rfind(':') + 1));
  return number ? Format("/dev/md%d", *number) : "";
}

// A line of "mdadm -E".
int Parse(std::string_view line, RAID_SB &sb) {
  // The first colon parts key and value, so the colons inside a UUID or an array's name stay in
  // the value.
  const size_t colon = line.find(':');
  if (colon == std::string_view::npos) {  // in the old format the device's own line tells its slot
    const auto words = Split(line);
    if (words.size() > 1 && words[0] == "this") sb.role = ParseNumber(words[1]).value_or(-1);
    return 0;
  }
  const std::string_view key = Trim(line.substr(0, colon));
  const std::string value(Trim(line.substr(colon + 1)));
  if (key == "Version") return ParseVersion(value, sb);
  if (key == "Device Role") return ParseRole(value, sb);
  // The UUID may be followed by a remark in brackets, which is cut off. Without a bracket find()
  // gives npos and the whole value is kept.
  if (key == "Array UUID" || key == "UUID")
    CopyText(sb.uuid, sizeof sb.uuid, Trim(std::string_view(value).substr(0, value.find('('))));
  else if (key == "Raid Devices")
    sb.raidDevices = ParseNumber(value).value_or(0);
  else if (key == "Raid Level")
    sb.level = Level(value);
  else if (key == "Events")
    sb.events = static_cast<int>(ParseNumber<int64_t>(value).value_or(0));
  else if (key == "Name" || key == "Preferred Minor")
    CopyText(sb.mdPath, sizeof sb.mdPath, ArrayPath(value));
  return 0;
}

// Whether the places where a superblock may lie can be read, of the disk itself: the tool says the same when they can't be as
// when there is none.
bool CanBeRead(const char *device) {
  // O_DIRECT wants buffer, length and offset aligned, hence the aligned block and places that are
  // multiples of 4096.
  constexpr off_t kBlock = 4096, kOldPlace = 65536;
  alignas(kBlock) char block[kBlock];
  const Fd fd = Open(device, O_RDONLY | O_DIRECT);
  const off_t size = fd ? lseek(fd.Get(), 0, SEEK_END) : -1;
  if (size < 0) return false;
  // With 1000000 bytes the last two places are 917504, the start of the last but one of the whole
  // 64 KiB blocks, and 991232, which is 8 KiB before the end, rounded down to 4 KiB.
  const off_t places[] = {0, kBlock, size / kOldPlace * kOldPlace - kOldPlace, (size - 2 * kBlock) / kBlock * kBlock};
  // On a very small device the places counted from the end turn negative and are skipped. Reading
  // nothing at the end of the device still counts as readable; an error doesn't.
  return std::all_of(std::begin(places), std::end(places),
                     [&](off_t place) { return place < 0 || pread(fd.Get(), block, kBlock, place) >= 0; });
}

}  // namespace

// Gives 1 for a superblock, 0 for none and a negative value on failure. After a malformed line *sb
// may be partly filled.
int RAIDSBGet(const char *device, RAID_SB *sb) {
  if (!device || !sb) return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const ToolOutput output = RunForOutput({"/sbin/mdadm", "-E", device});
  if (output.status < 0) return FAILED("Failed to popen cmd = '/sbin/mdadm -E %s', errno=%m.", device);
  *sb = {};
  for (std::string_view line : output.Lines())
    if (Parse(line, *sb) < 0) return -1;
  // A partition table makes the tool talk, too: only a UUID is a superblock.
  if (*sb->uuid) return 1;
  // Without a UUID, a status of 0 is believed. After any other status the disk itself is read, to
  // tell "no superblock" from "no answer".
  return output.status == 0 || CanBeRead(device) ? 0 : FAIL(kErrRead, "%s can't be read, errno=%m", device);
}

// On success the list takes sb over and will hand it to free(), so it must come from malloc() or
// calloc(). On failure it stays the caller's.
int RAIDSBPush(RAID_SB_LIST **list, RAID_SB *sb) {
  if (INVALID(!list || !sb)) return -1;
  auto *node = static_cast<RAID_SB_LIST *>(calloc(1, sizeof(RAID_SB_LIST)));
  if (!node) return RECORD(kErrNoMemory);
  node->sb = sb;
  // The first node remains the head and later ones go in right behind it: pushing A, B and C gives
  // A, C, B.
  RAID_SB_LIST **place = *list ? &(*list)->next : list;
  node->next = *place;
  *place = node;
  return 0;
}

void RAIDScanFree(RAID_SB_LIST *node) {
  if (!node) return;
  free(node->sb);
  free(node);
}

void RAIDSBEnumFree(RAID_SB_LIST *list) {
  while (list) RAIDScanFree(std::exchange(list, list->next));
}

// Gives the number of devices read before the first failure, and sets *list just when that is all
// of them. If the second of three has no superblock, the result is 1, what was read is freed and
// *list is untouched.
int RAIDSBEnum(PTLIBSZLIST devices, RAID_SB_LIST **list) {
  if (!devices || devices->count == 0 || !list) return FAIL(kErrBadParameter, "Bad parameters");
  RAID_SB_LIST *read = nullptr;
  int count = 0;
  for (; count < devices->count; count++) {
    Heap<RAID_SB> sb(static_cast<RAID_SB *>(calloc(1, sizeof(RAID_SB))));
    if (!sb || RAIDSBGet(devices->items[count], sb.get()) != 1 || RAIDSBPush(&read, sb.get()) < 0) break;
    static_cast<void>(sb.release());  // the list's now
  }
  if (count == devices->count)
    *list = read;
  else
    RAIDSBEnumFree(read);
  return count;
}
