#include "common/common.h"

#include <mntent.h>

#include "common/run_logged.h"
#include "lvm/lvm_internal.h"

std::optional<LvmRows> LvmReport(const char *tool, const char *fields, const char *object) {
  constexpr char kSeparator = '|';
  Arguments command = {tool, "--noheading", "-o", fields, "--units", "b", "--nosuffix", "--separator", {kSeparator}};
  if (object) command.emplace_back(object);
  const ToolOutput output = RunForOutput(command);
  // The tool fails when there is no such object, but not when a system has none at all.
  if (output.status < 0 || (!object && output.status != 0 && output.text.empty()))
    return FAIL(kErrCommand, "Failed to do '%s'", CommandLine(command).c_str()), std::nullopt;
  LvmRows rows;
  for (const std::string_view line : output.Lines()) {
    auto &row = rows.emplace_back();
    for (size_t start = 0, end; start <= line.size(); start = end + 1) {  // a field may be empty
      end = std::min(line.find(kSeparator, start), line.size());
      row.emplace_back(Trim(line.substr(start, end - start)));
    }
  }
  return rows;
}

static Arguments WithLimit(const Arguments &command) {
  Arguments limited = {"/usr/bin/timeout", "--kill-after=5", "600"};
  limited.insert(limited.end(), command.begin(), command.end());
  return limited;
}

int RunLvm(const Arguments &command) { return Run(WithLimit(command)); }
int RunLvm(const Arguments &command, const char *log) { return RunLogged(WithLimit(command), log); }

std::string MapperPath(std::string_view vgName, std::string_view lvName) {
  std::string path = "/dev/mapper/" + std::string(vgName) + '-';
  for (const char character : lvName) path.append(character == '-' ? 2 : 1, character);
  return path;
}

bool RemoveVgFolder(const std::string &path) {
  for (const std::string &link : Glob(path + "/*").value_or(std::vector<std::string>())) unlink(link.c_str());
  return rmdir(path.c_str()) == 0 || errno == ENOENT;
}

static void Unmount(const std::string &point) {
  constexpr int kTries = 50;  // a process takes a moment to end
  const Arguments command = {"/bin/umount", "-f", point};
  for (int i = 0; i < kTries; i++, usleep(100'000)) {
    if (Run(command) == 0) return;
    Run({"/bin/fuser", "-kmM", point});
  }
  LOG(LOG_ERR, "Failed to %s", CommandLine(command).c_str());
}

std::optional<std::vector<std::string>> UnmountAll(std::string_view device, std::string_view mapped) {
  FILE *mounts = setmntent("/proc/mounts", "re");
  if (!mounts) return FAIL(kErrOpen, "Failed to open %s", "/proc/mounts"), std::nullopt;
  std::vector<std::string> points;
  while (const mntent *mount = getmntent(mounts)) {
    const std::string_view source = mount->mnt_fsname;
    if (strcmp(mount->mnt_type, "aufs") != 0 && (source.starts_with(device) || source.starts_with(mapped)))
      points.insert(points.begin(), mount->mnt_dir);  // the last one may lie inside another
  }
  endmntent(mounts);
  for (const std::string &point : points) Unmount(point);
  return points;
}
