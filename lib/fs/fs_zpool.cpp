#include "common/common.h"

#include "fs/fs_internal.h"

std::optional<std::vector<ZfsPool>> ReadZfsPools(const std::string &name, Place caller) {
  Arguments command = {"/sbin/zpool", "status", "-s"};
  if (!name.empty()) command.push_back(name);
  const ToolOutput output = RunForOutput(command);
  if (output.status < 0)
    return FAIL_AT(caller, kErrCommand, "Failed to do '%s', errno=%m", CommandLine(command).c_str());
  std::vector<ZfsPool> pools;
  for (const std::string_view line : output.Lines()) {
    const auto fields = Split(line);
    if (fields.size() >= 2) pools.push_back({std::string(fields[0]), std::string(fields[1])});
  }
  return pools;
}

// A command on the pool of a volume: that of "/volume2" is "volume2".
static int OnPool(const char *volumePath, Arguments command, const char *device = nullptr, Place caller = Here()) {
  if (!volumePath || !*volumePath) return RECORD(kErrBadParameter);
  command.insert(command.begin(), "/sbin/zpool");
  if (access(command[0].c_str(), X_OK) != 0) return -1;
  command.emplace_back(volumePath + (*volumePath == '/'));
  if (device) command.emplace_back(device);
  return Run(command) == 0 ? 0 : FAIL_AT(caller, kErrCommand, "Failed to %s. %m", CommandLine(command).c_str());
}

int TEBOZFSVolumeCreate(const char *device, const char *volumePath) {
  const AsRoot root;
  return device ? OnPool(volumePath, {"create", "-f"}, device) : RECORD(kErrBadParameter);
}
int TEBOZFSVolumeDelete(const char *volumePath) {
  const AsRoot root;
  return OnPool(volumePath, {"destroy", "-f"});
}
int TEBOZFSVolumeMount(const char *volumePath) {
  const AsRoot root;
  return OnPool(volumePath, {"import", "-f"});
}
int TEBOZFSVolumeUmount(const char *volumePath) {
  const AsRoot root;
  return OnPool(volumePath, {"export", "-f"});
}

int TEBOZFSExpandVolume(const char *path) {
  const AsRoot root;
  if (!path || !*path) return RECORD(kErrBadParameter);
  const auto pools = ReadZfsPools();
  if (!pools) return -1;
  const Heap<char> wanted(realpath(path, nullptr));
  for (const ZfsPool &pool : *pools) {
    const Heap<char> device(realpath(pool.device.c_str(), nullptr));
    if (pool.name == path + 1 || (wanted && device && strcmp(wanted.get(), device.get()) == 0))
      return OnPool(pool.name.c_str(), {"online", "-e"});
  }
  return RECORD(kErrCommand);
}
