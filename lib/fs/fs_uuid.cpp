// The identifiers of external volumes and of the disks below them.
#include "common/common.h"

#include <sys/statvfs.h>
#include <tebosdk/share.h>
#include <tebosdk/volume.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "fs/fs_internal.h"

namespace {

constexpr char kMap[] = "/usr/tebo/etc/volume_uuid.map";

bool IsUuid(std::string_view text) {
  return text.size() == 36 && text.find_first_not_of("0123456789abcdefABCDEF-") == std::string_view::npos;
}

struct DiskPart {
  std::string disk;  // "sdq"
  int partition;     // 0 for the whole disk
};

std::optional<DiskPart> ParseDevice(std::string_view device) {
  if (!device.starts_with("/dev/")) return std::nullopt;
  device.remove_prefix(strlen("/dev/"));
  const size_t end = std::min(device.find_first_not_of("abcdefghijklmnopqrstuvwxyz"), device.size());
  const auto number = ParseNumber(device.substr(end));
  if (end == 0 || (end < device.size() && !number)) return std::nullopt;
  return DiskPart{std::string(device.substr(0, end)), number.value_or(0)};
}

int WriteGuid(const char *table, const std::string &disk, char *guid, size_t size, Place caller = Here()) {
  const auto value = OwnKeyValue(table, disk.c_str());
  if (!value) return FAIL_AT(caller, kErrKeyAbsent, "Failed to get GUID of %s from %s", disk.c_str(), table);
  return CopyText(guid, size, *value) ? 0 : RECORD(kErrBufferTooSmall);
}

// The identifier that a file of somebody's disk holds, whatever the file really is; empty when there is none.
std::string ReadUuid(const std::string &path) {
  constexpr off_t kLongest = 4096;
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size > kLongest) return {};
  const std::string uuid = KeyValue(Format("/proc/self/fd/%d", file.Get()).c_str(), "uuid").value_or("");
  return IsUuid(uuid) ? uuid : "";
}

// The identifier that a volume keeps in a file of its own, which is made when it is missing.
std::optional<std::string> KeptUuid(const char *volumePath, Place caller = Here()) {
  char bin[PATH_MAX];
  if (TEBOShareBinPathGet(volumePath, bin, sizeof bin) < 0)
    return FAIL_AT(caller, TLIBCErrGet(), "Fail to get sharebin path from [%s]", volumePath);
  const Fd folder = Open(bin, O_PATH | O_DIRECTORY | O_NOFOLLOW);  // the disk may come from anywhere
  if (!folder) return FAIL_AT(caller, kErrOpen, "Failed to open %s, errno=%m", bin);
  const std::string file = Format("/proc/self/fd/%d/.fsuuid", folder.Get());
  std::string uuid = ReadUuid(file);
  if (!uuid.empty()) return uuid;
  uuid = ReadFirstLine("/proc/sys/kernel/random/uuid").value_or("");
  if (!IsUuid(uuid)) return FAIL_AT(caller, kErrRead, "Fail to make a uuid, errno=%m");
  const int code = ReplaceFile(file, "uuid=\"" + uuid + "\"\n", 0644, Links::kReplace);
  return code ? FAIL_AT(caller, code, "Fail to set uuid=%s to [%s/.fsuuid], errno=%m", uuid.c_str(), bin)
              : std::optional(uuid);
}

// That of the file system itself, for a volume that can't be written to.
std::optional<std::string> UuidOfReadOnly(const char *root) {
  struct statvfs volume;
  char device[PATH_MAX];
  if (statvfs(root, &volume) != 0 || !(volume.f_flag & ST_RDONLY) ||
      TEBOVolPathToDevPath(root, device, sizeof device) < 0)
    return std::nullopt;
  std::string uuid(
      Trim(RunForOutput({"/sbin/blkid", "-p", "-u", "filesystem", "-o", "value", "-s", "UUID", device}).text));
  return IsUuid(uuid) ? std::optional(std::move(uuid)) : std::nullopt;
}

}  // namespace

int TEBOUSBPartsUuidGen(const char *volumePath) {
  const AsRoot asRoot;
  if (!volumePath) return RECORD(kErrBadParameter);
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(volumePath, &volume) < 0) return FAILED("Fail to parse volume path from [%s]", volumePath);
  auto uuid = KeptUuid(volumePath);
  if (!uuid) uuid = UuidOfReadOnly(volume.root);
  if (!uuid) return -1;
  if (TLIBCFileSetKeyValue(kMap, volume.root, uuid->c_str(), "%s=\"%s\"\n") < 1)
    return FAILED("Fail to set [%s=%s] to [%s]", volume.root, uuid->c_str(), kMap);
  return 0;
}

int TEBOFSUuidGet(const char *volumePath, char *uuid, size_t size) {
  const AsRoot asRoot;
  if (!volumePath || !uuid || size == 0) return RECORD(kErrBadParameter);
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(volumePath, &volume) < 0) return FAILED("Fail to parse volume path from [%s]", volumePath);
  const auto value = KeyValue(kMap, volume.root);
  if (!value) return FAIL(kErrKeyAbsent, "key [%s] not found in [%s]", volume.root, kMap);
  return CopyText(uuid, size, *value) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOUSBGuidGet(const char *volumePath, char *guid, size_t size) {
  const AsRoot root;
  if (!volumePath || !guid || size == 0) return RECORD(kErrBadParameter);
  MOUNT_VOL_INFO info{};
  if (TEBOMountVolInfoGet(volumePath, &info) < 0) return FAILED("Fail to get mount volume info of [%s]", volumePath);
  const auto part = ParseDevice(info.device);
  if (!part || part->partition == 0) return FAIL(kErrMalformed, "Fail to parse dev name from [%s]", info.device);
  return WriteGuid(kUsbTables.guids, part->disk, guid, size);
}

int TLIBExtDevGuidPartNumGet(const char *volumePath, char *guid, int size, int *partition) {
  const AsRoot root;
  if (!volumePath || !guid || !partition || size < 1) return RECORD(kErrBadParameter);
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(volumePath, &volume) < 0) return FAILED("Fail to parse volume path of [%s]", volumePath);
  if (!(volume.type & (VOLUME_USB | VOLUME_SATA))) return 0;
  MOUNT_VOL_INFO info{};
  if (TEBOMountVolInfoGet(volumePath, &info) < 0) return FAILED("Fail to get mount volume info of [%s]", volumePath);
  const ExternalTables *tables = TablesOfPort(TEBODiskPortCheck(info.device));
  if (!tables) return 0;
  const auto part = ParseDevice(info.device);
  if (!part) return FAIL(kErrMalformed, "Fail to parse dev name and partition number from [%s]", info.device);
  if (WriteGuid(tables->guids, part->disk, guid, static_cast<size_t>(size)) < 0) return -1;
  *partition = part->partition;
  return 1;
}
