/*
 * Checks that what runs under a name is still what an earlier description of it meant, by
 * comparing UUIDs. The checks for an array, a group and a volume each stand alone, and the one for
 * a space combines them. Only a proven difference refuses: where a UUID is missing or can't be
 * read, the check passes.
 */
#include "common/common.h"

#include "common/spaces/identity.h"

#include <sys/sysmacros.h>

#include <bit>

#include "common/spaces/space_records.h"

namespace {

constexpr size_t kUuidLength = 32;  // without the hyphens, as the kernel has them

std::string WithHyphens(std::string_view uuid) {
  std::string text;
  for (size_t i = 0; i < uuid.size(); i++) {
    // Hyphens go before the characters 6, 10, 14, 18, 22 and 26, which gives groups of 6, 4, 4, 4,
    // 4, 4 and 6, as the LVM tools write them.
    if (i >= 6 && i <= 26 && i % 4 == 2) text += '-';
    text += uuid[i];
  }
  return text;
}

int Refuse(const char *name, Place caller) {
  return FAIL_AT(caller, kErrConflict, "%s is something else by now", name);
}

}  // namespace

std::optional<VolumeIdentity> RunningVolume(const char *path) {
  constexpr std::string_view kOwner = "LVM-";
  struct stat node;
  if (stat(path, &node) != 0 || !S_ISBLK(node.st_mode)) return std::nullopt;
  const auto uuid = ReadFirstLine(Format("/sys/dev/block/%u:%u/dm/uuid", major(node.st_rdev), minor(node.st_rdev)));
  // The prefix, 32 characters of the group and 32 of the volume make at least 68; what follows
  // them is ignored.
  if (!uuid || !uuid->starts_with(kOwner) || uuid->size() < kOwner.size() + 2 * kUuidLength) return std::nullopt;
  const std::string_view ids = std::string_view(*uuid).substr(kOwner.size());
  return VolumeIdentity{WithHyphens(ids.substr(0, kUuidLength)), WithHyphens(ids.substr(kUuidLength, kUuidLength))};
}

std::string ListedName(std::string_view text) {
  std::string listed;
  while (!text.empty()) {
    const auto first = static_cast<unsigned char>(text[0]);
    // The leading one bits of the first byte tell the length: two for 0xC3, none for ASCII, which
    // still takes one byte.
    const std::string character(text.substr(0, static_cast<size_t>(std::max(std::countl_one(first), 1))));
    const bool isWhole = TLIBCUnicodeIsUTF8(character.c_str());
    const bool isHeld = (first >= ' ' || strchr("\t\n\r", first)) && character != "\uFFFE" && character != "\uFFFF";
    listed += isWhole && isHeld ? character : "?";
    // After a broken sequence only one byte goes, so that a good character right behind it
    // survives: 0xC3 followed by "b" becomes "?b".
    text.remove_prefix(isWhole ? character.size() : 1);
  }
  return listed;
}

int RefuseOtherRaid(const RAID_INFO &raid, Place caller) {
  if (!*raid.uuid) return 0;
  char uuid[sizeof raid.uuid];
  int found;
  {
    // The record is put back at the end of this block, before a refusal writes its own.
    const KeepRecord keep;
    found = RAIDUUIDGet(raid.path, uuid, sizeof uuid);  // nobody can tell that of a crashed one
  }
  return found == 1 && strcmp(uuid, raid.uuid) != 0 ? Refuse(raid.path, caller) : 0;
}

int RefuseOtherGroup(const LVM_VG_INFO &group, Place caller) {
  if (!*group.uuid) return 0;
  Owned<LVM_VG_SB_LIST, LVMVgSBListFree> groups;
  {
    const KeepRecord keep;
    if (LVMVgSBEnum(Out(groups)) < 0) return 0;
  }
  bool isOther = false;
  for (const LVM_VG_SB_LIST &node : Each(groups)) {
    if (strcmp(node.vg->path, group.path) != 0) continue;
    if (strcmp(node.vg->uuid, group.uuid) == 0) return 0;  // of two of one name the tools touch none
    isOther = true;
  }
  return isOther ? Refuse(group.path, caller) : 0;
}

int RefuseOtherVolume(const LVM_LV &lv, Place caller) {
  const auto now = *lv.uuid ? RunningVolume(lv.path) : std::nullopt;
  return now && now->volume != lv.uuid ? Refuse(lv.path, caller) : 0;
}

int RefuseOtherSpace(const SPACE_INFO &space, Place caller) {
  for (const RAID_LIST &node : Each(space.raids))
    if (RefuseOtherRaid(*node.info, caller) < 0) return -1;
  // A running volume tells its group directly; the list of groups is only asked when none runs.
  const auto running = space.vg && *space.vg->uuid ? RunningVolume(space.path) : std::nullopt;
  if (running && running->group != space.vg->uuid) return Refuse(space.path, caller);
  if (!running && space.vg && RefuseOtherGroup(*space.vg, caller) < 0) return -1;
  if (!IsInPool(space)) return 0;
  // Volumes of one pool share its group, so the group's UUID can't tell them apart and the
  // volume's own is compared.
  for (const LVM_LV &lv : Each(space.vg ? space.vg->lvs : nullptr))
    if (strcmp(lv.path, space.path) == 0 && RefuseOtherVolume(lv, caller) < 0) return -1;
  if (space.referenceType != SPACE_REF_ISCSI) return 0;
  char lun[sizeof(LVM_LV::reference)] = "";
  {
    const KeepRecord keep;
    const SPACE_POOL_META_QUERY query = {BaseName(space.path), nullptr};
    if (TEBOSpacePoolMetaGet(space.poolPath, &query, lun, sizeof lun) < 0) return 0;
  }
  // Both names are treated alike, and a second pass changes nothing, so a raw name equals its
  // listed form.
  return *lun && ListedName(lun) != ListedName(space.reference) ? Refuse(space.path, caller) : 0;
}
