/*
 * Chooses how far the kernel reads ahead on a volume's device and can apply this to all volumes of
 * the table. The usual value depends on the network, and a tuning file may replace it for certain
 * RAID levels and disk models. Whatever fails on the way, a missing file or an unknown space,
 * leads back to the usual value, so a caller gets a number it can set in any case.
 */
#include "common/common.h"

#include <net/if.h>
#include <tebosdk/disk.h>
#include <tebosdk/system.h>

#include "common/xml.h"
#include "volume/volume_internal.h"
#include "volume/volume_space.h"

namespace {

constexpr char kTuning[] = "/usr/tebo/etc.defaults/readahead_custom.xml";

std::optional<std::string> Attribute(const XmlElement &element, std::string_view wanted) {
  for (const auto &[name, value] : element.attributes)
    if (name == wanted) return value;
  return std::nullopt;
}

// Links that are joined for speed bring more data at once.
bool HasFastNetwork() {
  for (const std::string &mode : Glob("/sys/class/net/bond*/bonding/mode").value_or(std::vector<std::string>())) {
    const std::string interface = mode.substr(0, mode.rfind("/bonding"));
    // The flags are read as base 16; if they can't be read they count as 0, and the bond as down.
    const unsigned flags = ParseNumber<unsigned>(ReadFirstLine(interface + "/flags").value_or(""), 16).value_or(0);
    // Only the start is compared, because the kernel writes the mode's number after its name.
    // Other bonding modes don't count.
    if (flags & IFF_UP && ReadFirstLine(mode).value_or("").starts_with("802.3ad")) return true;
  }
  return false;
}

const char *LevelWord(int level) {
  switch (level) {
    case RAID_0:
      return "raid0";
    case RAID_1:
      return "raid1";
    case RAID_5:
      return "raid5";
    case RAID_6:
      return "raid6";
    case RAID_10:
      return "raid10";
    case RAID_LINEAR:
      return "linear";
    default:
      return "+spare";
  }
}

bool HasModel(const RAID_INFO &raid, const std::string &model) {
  for (const RAID_DISK *disk = raid.disks; disk; disk = disk->next) {
    Owned<DISK_INFO, DiskInfoFree> info;
    // An empty model fits the first disk without a query, but an array with no disks fits nothing.
    // Otherwise the model may stand anywhere in the disk's name, in upper or lower case.
    if (model.empty() || (DiskInfoGet(disk->path, Out(info)) == 1 && strcasestr(info->model, model.c_str())))
      return true;
  }
  return false;
}

// What an element of the tuning file says about a space; nothing when it is about others.
std::optional<int> Tuned(const XmlElement &element, const SPACE_INFO &space) {
  const auto level = Attribute(element, "raidLevel");
  // Only the first nine characters of the model in the file are compared.
  const std::string model = Attribute(element, "diskModel").value_or("").substr(0, 9);
  const int sectors = atoi(element.text.c_str());
  // The value -1 means that the element sets nothing, so the search goes on with the next one.
  if (sectors == -1) return std::nullopt;
  // Level and model must fit the same array; a match of each on different arrays of the space
  // isn't enough.
  for (const RAID_LIST *raid = space.raids; raid; raid = raid->next)
    if ((!level || *level == LevelWord(raid->info->level)) && HasModel(*raid->info, model)) return sectors;
  return std::nullopt;
}

std::optional<int> TunedFor(const SPACE_INFO &space) {
  const auto text = ReadFile(kTuning);
  const auto root = text ? ParseXml(*text) : std::nullopt;
  if (!root) return RECORD(kErrOpen), std::nullopt;
  if (root->name != "readahead_custom") return std::nullopt;
  // The first element that fits decides, so their order in the file matters.
  for (const XmlElement &element : root->children)
    if (element.name == "custom")
      if (const auto sectors = Tuned(element, space)) return sectors;
  return std::nullopt;
}

}  // namespace

int VolumeReadaheadGet(const char *device) {
  const AsRoot root;
  // Found out before the checks, since each early return below needs it.
  const int usual = HasFastNetwork() ? 16384 : 4096;
  if (!device) return RECORD(kErrBadParameter), usual;
  Spaces space;
  if (TEBOSpaceInfoGet(device, Out(space)) < 1) return FAILED("Error: failed to get space info"), usual;
  if (!space->raids) return FAILED("Error: get null raid info"), usual;
  return TunedFor(*space).value_or(usual);
}

void VolumeReadaheadAllset() {
  // The list also holds volumes that are not mounted or are used by GlusterFS, but no external
  // ones.
  const Volumes volumes(TEBOMountVolInfoEnum(0, 1));
  if (!volumes) LOG(LOG_INFO, "There is no volume");
  for (const MOUNT_VOL_INFO *volume = volumes.get(); volume; volume = volume->next)
    if (TEBOSysBlkDevReadAheadSet(volume->device, static_cast<unsigned>(VolumeReadaheadGet(volume->device))) < 0)
      LOG(LOG_ERR, "Failed to set RA on [%s]", volume->device);
}
