#include "common/common.h"

#include <sys/statfs.h>
#include <sys/sysmacros.h>
#include <tebosdk/disk.h>

#include "common/kernel/mounts.h"
#include "common/kernel/partitions.h"
#include "disk/disk_internal.h"

static_assert(sizeof(DISK_DEV_INFO) == 104);

namespace {

bool IsWholeIdeDisk(const KernelPartition &line) {
  constexpr unsigned int kMajors[] = {3, 22, 33, 34, 56, 57, 88, 89, 90, 91};
  return std::find(std::begin(kMajors), std::end(kMajors), line.major) != std::end(kMajors) &&
         (line.minor == 0 || line.minor == 64);
}

bool IsWholeScsiDisk(const KernelPartition &line) {
  return (line.major == 8 || (line.major >= 65 && line.major <= 71)) && line.minor % 16 == 0;
}

uint32_t Device(const KernelPartition &line) { return static_cast<uint32_t>(makedev(line.major, line.minor)); }

// The mounted file system of a disk or of one of its partitions.
bool FindMounted(std::string_view device, struct statfs *space) {
  for (const Mount &mount : ReadMounts().value_or(std::vector<Mount>())) {
    const std::string_view source = mount.source;
    const bool isOnDisk =
        source.starts_with(device) && source.find_first_not_of("0123456789", device.size()) == source.npos;
    if (isOnDisk && mount.type != "aufs" && statfs(mount.path.c_str(), space) == 0) return true;
  }
  return false;
}

double SizeOfAllDisks() {
  uint32_t *devices = nullptr;
  const int count = TEBODiskEnum(1, &devices);
  const Heap<uint32_t> owner(devices);
  double bytes = 0;
  for (int i = 0; i < count; i++) {
    DISK_DEV_INFO *info = nullptr;
    if (TEBODiskGetInfo(1, devices[i], &info) == 0) bytes += static_cast<double>(info->mebibytes) * (1 << 20);
    free(info);
  }
  return bytes;
}

}  // namespace

int TEBODiskEnum(int type, uint32_t **devices) {
  const AsRoot root;
  if (INVALID(type != 1 || !devices)) return -1;
  const auto lines = ReadPartitions();
  if (!lines) return -1;
  std::vector<uint32_t> found;
  for (const auto isWhole : {IsWholeIdeDisk, IsWholeScsiDisk})
    for (const KernelPartition &line : *lines)
      if (isWhole(line)) found.push_back(Device(line));
  if (found.empty()) return 0;
  *devices = static_cast<uint32_t *>(malloc(found.size() * sizeof(uint32_t)));
  if (!*devices) return RECORD(kErrNoMemory);
  std::copy(found.begin(), found.end(), *devices);
  return static_cast<int>(found.size());
}

int TEBODiskGetInfo(int type, uint32_t device, DISK_DEV_INFO **info) {
  const AsRoot root;
  constexpr int kKind = 7;
  if (INVALID(type != 1 || !info)) return -1;
  const auto lines = ReadPartitions();
  if (!lines) return -1;
  const auto line = std::find_if(lines->begin(), lines->end(), [device](const KernelPartition &each) {
    return Device(each) == device && (IsWholeIdeDisk(each) || IsWholeScsiDisk(each));
  });
  if (line == lines->end()) return RECORD(kErrNoDisk);
  const std::string path = "/dev/" + line->name;
  const Fd disk = Open(path.c_str(), O_RDONLY);
  const auto bytes = disk ? ReadDiskSize(disk, path.c_str()) : std::nullopt;
  if (!bytes) return RECORD(kErrDevice);
  *info = static_cast<DISK_DEV_INFO *>(calloc(1, sizeof(DISK_DEV_INFO)));
  if (!*info) return RECORD(kErrFailure);
  (*info)->device = device;
  CopyText((*info)->name, sizeof(*info)->name, line->name);
  (*info)->kind = kKind;
  (*info)->mebibytes = *bytes >> 20;
  return 0;
}

int TEBOLnxDiskGetInfo(LNX_DISK_INFO *info) {
  const AsRoot root;
  constexpr double kGibibyte = 1 << 30;
  if (!info || !*info->path) return FAIL(kErrBadParameter, "Bad parameters.");
  char model[40];
  if (TEBOLnxDiskGetModel(info->path, model, sizeof model) < 0) return FAILED("Failed to get disk model.");
  CopyText(info->model, sizeof info->model, model);
  // Models with a single disk know their only one by another name.
  const bool isSingle = !TLIBCSupportRAID() && strcmp(info->path, "/dev/sda") == 0;
  struct statfs space {};
  const bool isMounted = FindMounted(isSingle ? "/dev/hda" : info->path, &space);
  const double block = static_cast<double>(space.f_bsize);
  const double total = isMounted ? static_cast<double>(space.f_blocks) * block : SizeOfAllDisks();
  const double available = static_cast<double>(space.f_bavail) * block;
  info->total = static_cast<float>(total / kGibibyte);
  info->used = static_cast<float>((total - available) / kGibibyte);
  info->temperature = TEBODiskTemperatureGet(info->path);
  return isMounted ? 0 : -1;
}

int TEBODiskMaxSSDCacheGet() { return 0; }
