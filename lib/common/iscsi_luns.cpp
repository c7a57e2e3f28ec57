#include "common/iscsi_luns.h"

#include "common/common.h"

std::optional<bool> HasLuns(std::string_view place) {
  constexpr char kLuns[] = "/usr/tebo/etc/iscsi_lun.conf";
  if (access(kLuns, F_OK) != 0 && errno == ENOENT) return false;
  StringList sections;
  if (!sections || TLIBCFileEnumSection(kLuns, &sections.get) < 0) return RECORD(kErrRead);
  for (const char *section : sections) {
    char path[PATH_MAX] = "";
    if (TLIBCFileGetSectionValue(kLuns, section, "rootpath", path, static_cast<int>(sizeof path)) < 0)
      return RECORD(kErrRead);
    if (place == path) return true;
  }
  return false;
}
