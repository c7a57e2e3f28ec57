/*
 * Turns the mountinfo table of a process into Mount records. ReadMounts asks ReadMountsOf for this
 * process, which hands each line to ParseMount and drops those that it can't parse. Fields are cut
 * at blanks first and decoded afterwards, so that an escaped blank stays inside its path.
 */
#include "common/common.h"

#include "common/kernel/mounts.h"

#include <sys/sysmacros.h>

#include "common/fields.h"

namespace {

// Takes what stands before the next blank off a line.
std::string_view TakeField(std::string_view &line) {
  const std::string_view field = line.substr(0, line.find(' '));
  // The last field has no blank behind it, and a view must not be shortened by more than it holds.
  line.remove_prefix(std::min(field.size() + 1, line.size()));
  return field;
}

// Drivers that have taken the place of others tell names of their own.
std::string KnownType(std::string_view type) {
  return type == "smb3" ? "cifs" : type == "ntfs3" ? "ntfs" : DecodeField(type);
}

// After a start, the kernel tells of a btrfs on a logical volume by "/dev/dm-0": here it has its name, as all others.
std::string NameSource(std::string source) {
  if (!source.starts_with("/dev/dm-")) return source;
  // For "/dev/dm-0" this reads "/sys/block/dm-0/dm/name". The source stays as it was when that
  // fails.
  const auto name = ReadFirstLine("/sys/block/" + source.substr(strlen("/dev/")) + "/dm/name");
  return name ? "/dev/mapper/" + *name : source;
}

// 36 35 98:0 /mnt1 /mnt2 rw,noatime master:1 - ext3 /dev/root rw,errors=continue
std::optional<Mount> ParseMount(std::string_view line) {
  // A varying number of optional fields, such as "master:1", stands before the dash, so it is
  // searched for, not counted. Blanks within paths are escaped and can't imitate it.
  const size_t dash = line.find(" - ");
  if (dash == std::string_view::npos) return std::nullopt;
  std::string_view place = line.substr(0, dash), what = line.substr(dash + 3);
  TakeField(place);
  TakeField(place);
  const std::string_view number = TakeField(place), root = TakeField(place), path = TakeField(place);
  // Without a colon, the limits keep substr within the text; the minor number is then empty and
  // the line is refused.
  const size_t colon = std::min(number.find(':'), number.size());
  const auto major = ParseNumber<unsigned>(number.substr(0, colon)),
             minor = ParseNumber<unsigned>(number.substr(std::min(colon + 1, number.size())));
  if (!major || !minor || path.empty() || place.empty()) return std::nullopt;
  const std::string_view type = TakeField(what), source = TakeField(what);  // a mount without a source has none there
  // Of the rest of the place, only the options are taken and the optional fields are dropped. What
  // is left behind the source is the file system's own options.
  return Mount{makedev(*major, *minor),
               DecodeField(root),
               DecodeField(path),
               KnownType(type),
               NameSource(DecodeField(source)),
               std::string(TakeField(place)),
               std::string(what)};
}

}  // namespace

std::string DecodeField(std::string_view field) {
  if (field.find('\\') == std::string_view::npos) return std::string(field);
  std::string text;
  for (size_t i = 0; i < field.size(); i++) {
    // Three octal digits make one byte: "\040" is 32, a blank. A backslash without a valid code
    // stays as it is.
    const auto code = field[i] == '\\' ? ParseNumber<unsigned char>(field.substr(i + 1, 3), 8) : std::nullopt;
    text += code ? static_cast<char>(*code) : field[i];
    if (code) i += 3;
  }
  return text;
}

bool Mount::Has(std::string_view option) const {
  // A hit counts only as a whole option: "ro" isn't found in "errors=remount-ro", where a "-"
  // stands before it. The search then goes on one letter further.
  for (const std::string *list : {&options, &fileSystemOptions})
    for (size_t at = list->find(option); at != std::string::npos; at = list->find(option, at + 1))
      if ((at == 0 || (*list)[at - 1] == ',') && strchr(",=", (*list)[at + option.size()])) return true;  // or the end
  return false;
}

// "/volume1" covers "/volume1/a" but not "/volume10". The folder "/" becomes empty, and so covers
// all absolute paths.
bool Mount::IsBelow(std::string_view folder) const {
  while (folder.ends_with('/')) folder.remove_suffix(1);
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

std::optional<std::vector<Mount>> ReadMountsOf(const std::string &process) {
  const auto table = ReadFile(process + "/mountinfo");
  if (!table) return std::nullopt;
  const auto lines = Fields(*table, '\n');
  std::vector<Mount> mounts;
  mounts.reserve(lines.size());
  for (const std::string_view line : lines)
    if (auto mount = ParseMount(line)) mounts.push_back(*std::move(mount));
  return mounts;
}

std::optional<std::vector<Mount>> ReadMounts(Place caller) {
  auto mounts = ReadMountsOf("/proc/self");
  if (!mounts) return FAIL_AT(caller, kErrOpen, "Failed to read the mount table, errno=%m");
  return mounts;
}
