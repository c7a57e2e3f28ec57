// Devices of the kernel's device mapper.
#include "flashcache/flashcache_internal.h"

namespace {

constexpr char kFolder[] = "/dev/mapper/", kPrefix[] = "cachedev_";

}  // namespace

std::string LayerOf(const std::string &cacheDevice) {
  constexpr std::string_view kDevices = "/dev/";
  const std::string name = cacheDevice.starts_with(kDevices) ? cacheDevice.substr(kDevices.size()) : "";
  // A further slash or a dash is refused: the name has to be a single component, and a dash marks
  // the parts of a cache.
  return name.empty() || name.find_first_of("/-") != std::string::npos ? "" : kFolder + (kPrefix + name);
}

std::string NameOf(const char *layerDevice) {
  const std::string_view layer = layerDevice ? layerDevice : "";
  const std::string start = std::string(kFolder) + kPrefix;
  // The prefix stays in the name, but alone it isn't enough: "/dev/mapper/cachedev_" gives an
  // empty one.
  return layer.starts_with(start) && layer.size() > start.size() ? std::string(layer.substr(strlen(kFolder))) : "";
}

std::vector<std::string> RunningDevices() {
  std::vector<std::string> names;
  const Dir devices(opendir("/sys/block"));
  while (const dirent *device = devices ? readdir(devices.get()) : nullptr) {
    if (strncmp(device->d_name, "dm-", 3) != 0) continue;
    const std::string name = ReadFile(Format("/sys/block/%s/dm/name", device->d_name)).value_or("");
    if (name.starts_with(kPrefix)) names.emplace_back(Trim(name));
  }
  // TakeDown counts on this order: "cachedev_md3" comes before "cachedev_md3-cache", which it
  // stands on.
  std::sort(names.begin(), names.end());
  return names;
}

std::string RunningCache(const std::string &name) {
  const std::string cache = CacheName(name);
  return access(PathOf(cache).c_str(), F_OK) == 0 ? cache : name;
}

bool RunsOver(const std::string &name, const char *device) {
  // Paths of the device mapper are links, while sysfs has the kernel's names, such as dm-4. A path
  // that can't be resolved becomes "none", for which no slave is found below.
  const auto kernelName = [](const std::string &path) {
    const Heap<char> target(realpath(path.c_str(), nullptr));
    return std::string(target ? strrchr(target.get(), '/') + 1 : "none");
  };
  const std::string cache = kernelName(PathOf(RunningCache(name)));
  return access(PathOf(name).c_str(), F_OK) == 0 &&  // else it is half made
         access(Format("/sys/block/%s/slaves/%s", cache.c_str(), kernelName(device).c_str()).c_str(), F_OK) == 0;
}

// The length counts sectors of 512 bytes, and the table is one line that begins at sector 0.
int MakeDevice(const std::string &name, uint64_t length, const std::string &target) {
  const std::string table = "0 " + std::to_string(length) + ' ' + target;
  return Dmsetup("create", name.c_str(), "--table", table.c_str());
}

int TakeDown(const std::string &name) {
  // The device on top goes first, as the kernel removes none that is in use. The dash spares
  // "cachedev_md30" when "cachedev_md3" is taken down. The first failure ends the loop and leaves
  // the rest running.
  for (const std::string &device : RunningDevices())
    if ((device == name || device.starts_with(name + '-')) &&
        Dmsetup("remove", "--retry", device.c_str()) < 0)  // others may be looking at it
      return -1;
  return 0;
}
