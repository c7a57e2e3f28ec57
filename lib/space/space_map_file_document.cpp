/*
 * Turns a list of spaces into an XML text that tells for each one what it lies on and what uses
 * it. MappingDocument creates a Document and calls Text, which goes down from the spaces through
 * their groups, arrays and disks. Each level passes its children as a callback to Element, which
 * alone handles indentation, attributes and closing tags. The output grows in one string in the
 * order of these calls. Disks are asked only when wanted, and their answers are kept for the rest
 * of the document.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>
#include <tebosdk/smart.h>

#include <map>

#include "common/spaces/identity.h"
#include "space/space_internal.h"

namespace {

// A text as the value of an attribute.
std::string Escaped(std::string_view text) {
  std::string escaped;
  for (const char each : ListedName(text)) {
    // The cast keeps bytes of UTF-8 from counting as negative and thus as control characters; they
    // pass unchanged. The text a&b becomes a&#38;b.
    const bool isSpecial = static_cast<unsigned char>(each) < ' ' || strchr("&<>\"", each);
    escaped += isSpecial ? Format("&#%d;", each) : std::string(1, each);
  }
  return escaped;
}

using Attribute = std::pair<const char *, std::string>;

// An empty layout means that the disk gave no answer, and Disk relies on that.
struct DiskFacts {
  std::string model, serial, layout;
};

class Document {
 public:
  explicit Document(bool withDisks) : withDisks_(withDisks) {}
  // Callable only on a temporary or moved Document, because it moves the text out and leaves
  // nothing for a second call.
  std::string Text(const SPACE_INFO *spaces) &&;

 private:
  template <class Content>
  void Element(const char *name, std::initializer_list<Attribute> attributes, const Content &content,
               const char *end = ">") {
    // The indent is taken before the level rises, so the opening and closing tags line up and the
    // content stands one tab deeper. An element at level 2 has two tabs, its children three.
    const std::string indent(level_++, '\t');
    text_ += indent + '<' + name;
    for (const auto &[key, value] : attributes) text_ += Format(" %s=\"%s\"", key, Escaped(value).c_str());
    text_ += Format("%s\n", end);
    content();
    text_ += Format("%s</%s>\n", indent.c_str(), name);
    level_--;
  }
  void Empty(const char *name, std::initializer_list<Attribute> attributes) {
    Element(name, attributes, [] {});
  }
  void Space(const SPACE_INFO &space);
  void Group(const SPACE_INFO &space);
  void Raid(const RAID_INFO &raid);
  const DiskFacts &FactsOf(const char *member);
  void Disk(const RAID_DISK &member);
  void Reference(const SPACE_INFO &space);

  bool withDisks_;
  size_t level_ = 0;
  std::map<std::string, DiskFacts> disks_;  // a disk may be in many arrays, and takes its time to answer
  std::string text_ = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
};

std::string LevelText(const RAID_INFO &raid) {
  constexpr std::pair<int, const char *> kWords[] = {{RAID_0, "raid0"}, {RAID_1, "raid1"},   {RAID_5, "raid5"},
                                                     {RAID_6, "raid6"}, {RAID_10, "raid10"}, {RAID_LINEAR, "linear"}};
  // The level must equal an entry; one that is not listed leaves the text empty. RAID_5 with a
  // spare disk gives raid5+spare.
  std::string text;
  for (const auto &[level, word] : kWords)
    if (level == raid.level) text = word;
  return raid.disks && RAIDDiskCount(raid.disks, RAID_DISK_SPARE) > 0 ? text + "+spare" : text;
}

const char *StatusText(int status) {
  constexpr std::pair<int, const char *> kWords[] = {{RAID_DISK_IN_SYNC, "normal"},
                                                     {RAID_DISK_FAULTY, "failed"},
                                                     {RAID_DISK_ERROR, "crashed"},
                                                     {RAID_DISK_REBUILDING, "rebuilding"},
                                                     {RAID_DISK_SPARE, "spare"}};
  for (const auto &[code, word] : kWords)
    if (code == status) return word;
  return "";
}

// The reference stays valid while other disks are added, as a std::map doesn't move its entries.
const DiskFacts &Document::FactsOf(const char *member) {
  char path[128];
  // The key is the disk without its partition number, so /dev/sda3 and /dev/sda5 share one entry.
  // If the number can't be removed, the member's own path is the key.
  const auto [known, isNew] =
      disks_.try_emplace(DiskPartitionNumRemove(member, path, sizeof path) == 0 ? path : member);
  Owned<DISK_INFO, DiskInfoFree> disk;
  if (!isNew) return known->second;
  // The empty entry is already in the map, so a disk that fails is not asked again for this
  // document.
  if (DiskInfoGet(member, Out(disk)) != 1) return LOG(LOG_ERR, "failed to get disk info: [%s]", member), known->second;
  char firmware[64] = "", serial[64] = "";
  if (SmartFirmAndSerialRead(disk->device, firmware, sizeof firmware, serial, sizeof serial) < 0)
    LOG(LOG_ERR, "SmartFirmAndSerialRead failed");
  // The version is turned into text even when it stays 0, so the layout of a disk that answered is
  // never empty.
  int version = 0;
  BlTEBOCheckPartitionLayout(disk->device, TLIBCSupportRAID(), &version);
  return known->second = {disk->model, serial, std::to_string(version)};
}

void Document::Disk(const RAID_DISK &member) {
  const DiskFacts &disk = FactsOf(member.path);
  if (disk.layout.empty()) return;  // it didn't answer
  Empty("disk", {{"status", StatusText(member.status)},
                 {"dev_path", member.path},
                 {"model", disk.model},
                 {"serial", disk.serial},
                 {"partition_version", disk.layout},
                 {"slot", std::to_string(member.slot)}});
}

void Document::Raid(const RAID_INFO &raid) {
  const std::string version = Format("%d.%d", raid.majorVersion, raid.minorVersion);
  Element("raid", {{"path", raid.path}, {"uuid", raid.uuid}, {"level", LevelText(raid)}, {"version", version}}, [&] {
    // Without disks the array's element is still written, with its attributes and no content.
    if (!withDisks_) return;
    Element("disks", {}, [&] {
      for (const RAID_DISK &member : Each(raid.disks)) Disk(member);
    });
  });
}

// Needs a space with a group; Space checks that before the call.
void Document::Group(const SPACE_INFO &space) {
  const LVM_VG_INFO &vg = *space.vg;
  // The list keeps its values alive as long as this variable, so it can be handed to Element
  // further down.
  const std::initializer_list<Attribute> attributes = {{"path", vg.path},
                                                       {"uuid", vg.uuid},
                                                       {"designed_pv_counts", std::to_string(vg.pvCount)},
                                                       {"status", vg.status ? "normal" : "crashed"},
                                                       {"total_size", std::to_string(vg.totalSize)},
                                                       {"free_size", std::to_string(vg.freeSize)},
                                                       {"pe_size", std::to_string(vg.extentSize)}};
  Element("lvm", attributes, [&] {
    Element("raids", {}, [&] {
      for (const RAID_LIST &node : Each(space.raids)) Raid(*node.info);
    });
  });
}

void Document::Reference(const SPACE_INFO &space) {
  const struct {
    const char *list, *item;
    int type;
  } kKinds[] = {{"volumes", "volume", SPACE_REF_VOLUME}, {"iscsitrgs", "iscsitrg", SPACE_REF_ISCSI}};
  for (const auto &kind : kKinds) {
    // A pool passes for both kinds and so gets a list of volumes and one of iSCSI targets. A space
    // that is just a volume passes for the first only.
    if (!(space.referenceType & (kind.type | SPACE_REF_POOL))) continue;
    // Without a group there are no volumes to go through: the space itself is the single item,
    // with no list around it.
    if (!space.vg) {
      Empty(kind.item, {{"path", space.reference}, {"dev_path", space.path}});
      continue;
    }
    Element(kind.list, {}, [&] {
      // The volumes of a pool are sorted into the two lists by their own type; one of another type
      // appears in neither.
      for (const LVM_LV &lv : Each(space.vg->lvs))
        if (lv.referenceType == kind.type) Empty(kind.item, {{"path", lv.reference}, {"dev_path", lv.path}});
    });
  }
}

void Document::Space(const SPACE_INFO &space) {
  constexpr char kEnd[] = " >";
  const auto content = [&] {
    Element("device", {}, [&] {
      // The group comes first, as it lists its arrays itself. Without one the first array stands
      // for the space, and a space with neither gets an empty device element.
      if (space.vg)
        Group(space);
      else if (space.raids)
        Raid(*space.raids->info);
    });
    Element("reference", {}, [&] { Reference(space); });
  };
  Element("space", {{"path", space.path}, {"reference", space.reference}}, content, kEnd);
}

std::string Document::Text(const SPACE_INFO *spaces) && {
  // With no spaces the root element is still written, so the result is a complete document.
  Element("spaces", {}, [&] {
    for (const SPACE_INFO &space : Each(spaces)) Space(space);
  });
  return std::move(text_);
}

}  // namespace

std::string MappingDocument(const SPACE_INFO *spaces, bool withDisks) { return Document(withDisks).Text(spaces); }
