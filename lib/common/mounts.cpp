#include "common/mounts.h"

#include "common/common.h"

#include <sys/sysmacros.h>

#include "common/fields.h"

namespace {

// 36 35 98:0 /mnt1 /mnt2 rw,noatime master:1 - ext3 /dev/root rw,errors=continue
std::optional<Mount> ParseMount(std::string_view line) {
  const size_t dash = line.find(" - ");
  if (dash == std::string_view::npos) return std::nullopt;
  const auto place = Fields(line.substr(0, dash), ' '), what = Fields(line.substr(dash + 3), ' ');
  if (place.size() < 6 || what.size() < 2) return std::nullopt;
  const auto number = Fields(place[2], ':');
  const auto major = ParseNumber<unsigned>(number.front()), minor = ParseNumber<unsigned>(number.back());
  if (!major || !minor) return std::nullopt;
  // A mount without a source leaves its field empty.
  return Mount{makedev(*major, *minor),
               DecodeField(place[3]),
               DecodeField(place[4]),
               DecodeField(what[0]),
               what.size() > 2 ? DecodeField(what[1]) : "",
               std::string(place[5]),
               std::string(what.back())};
}

}  // namespace

std::string DecodeField(std::string_view field) {
  std::string text;
  for (size_t i = 0; i < field.size(); i++) {
    const auto code = field[i] == '\\' ? ParseNumber<unsigned char>(field.substr(i + 1, 3), 8) : std::nullopt;
    text += code ? static_cast<char>(*code) : field[i];
    if (code) i += 3;
  }
  return text;
}

bool Mount::Has(std::string_view option) const {
  for (const std::string *list : {&options, &fileSystemOptions})
    for (size_t at = list->find(option); at != std::string::npos; at = list->find(option, at + 1))
      if ((at == 0 || (*list)[at - 1] == ',') && strchr(",=", (*list)[at + option.size()])) return true;  // or the end
  return false;
}

bool Mount::IsBelow(std::string_view folder) const {
  while (folder.ends_with('/')) folder.remove_suffix(1);
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

std::optional<std::vector<Mount>> ReadMounts(Place caller) {
  const auto table = ReadFile("/proc/self/mountinfo");
  if (!table) return FAIL_AT(caller, kErrOpen, "Failed to read the mount table, errno=%m");
  std::vector<Mount> mounts;
  for (const std::string_view line : Fields(*table, '\n'))
    if (auto mount = ParseMount(line)) mounts.push_back(*std::move(mount));
  return mounts;
}
