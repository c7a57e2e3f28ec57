#include "common/common.h"

#include <mntent.h>

#include "lvm/lvm_internal.h"

std::optional<LvmRows> LvmReport(const char *tool, const char *fields, const char *object) {
  constexpr char kSeparator = '|';
  Arguments command = {tool, "--noheading", "-o", fields, "--units", "b", "--nosuffix", "--separator", {kSeparator}};
  if (object) command.emplace_back(object);
  const ToolOutput output = RunForOutput(command);
  if (output.status < 0) return FAILED("Failed to do '%s'", CommandLine(command).c_str()), std::nullopt;
  LvmRows rows;
  for (std::string_view line : output.Lines()) {
    auto &row = rows.emplace_back();
    for (size_t end = 0; end != std::string_view::npos; line.remove_prefix(std::min(end, line.size() - 1) + 1)) {
      end = line.find(kSeparator);  // a field may be empty
      row.emplace_back(Trim(line.substr(0, end)));
      if (end == std::string_view::npos) break;
    }
  }
  return rows;
}

int RunLvm(const Arguments &command) {
  const int status = Run(command);
  return status == 0 ? 0 : FAIL(kErrCommand, "Failed to '%s', errno=%d", CommandLine(command).c_str(), status);
}

std::vector<std::string> UnmountAll(std::string_view device) {
  std::vector<std::string> points;
  if (FILE *mounts = setmntent("/proc/mounts", "re")) {
    while (const mntent *mount = getmntent(mounts))
      if (strcmp(mount->mnt_type, "aufs") != 0 && std::string_view(mount->mnt_fsname).starts_with(device))
        points.emplace_back(mount->mnt_dir);
    endmntent(mounts);
  }
  for (auto point = points.rbegin(); point != points.rend(); ++point) {  // the last one may lie inside another
    Run({"/bin/fuser", "-kmM", *point});
    if (Run({"/bin/umount", "-f", *point}) != 0) FAIL(kErrCommand, "Failed to %s %s", "/bin/umount -f", point->c_str());
  }
  return points;
}
