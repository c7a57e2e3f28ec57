// Handing a pool to the kernel, which has a folder with attributes for each.
#include "common/common.h"

#include "base/change.h"
#include "iscsipool/iscsipool_internal.h"

namespace {

std::string Attribute(int volume, const char *name) { return Format("%s/EP_%d/%s", kKernelPools, volume, name); }

int Write(const std::string &attribute, const std::string &value, Place caller = Here()) {
  return WriteInto(attribute, value + "\n")
             ? 0
             : FAIL_AT(caller, kErrWrite, "Failed to write '%s' into %s, errno=%m", value.c_str(), attribute.c_str());
}

}  // namespace

bool IsPoolSwitchOn(const std::string &attribute) {
  const AsRoot root;
  return ReadFirstLine(attribute).value_or("").starts_with('1');
}

// One that is switched off was left half-way.
bool IsPoolInKernel(int volume) {
  const std::string folder = Format("%s/EP_%d", kKernelPools, volume);
  const AsRoot root;
  return TEBOiSCSIIsDirectory(folder.c_str(), nullptr) && ReadFirstLine(folder + "/enable") != "0";
}

int TEBOiSCSIVAAIIsModuleAlive() { return TEBOiSCSIIsDirectory(kKernelPools, nullptr); }

int TEBOiSCSIExtentPoolFilesEnable(const char * /*unused*/, int volume) {
  const std::string folder = Format("%s/EP_%d", kKernelPools, volume), files = Format("/volume%d", volume);
  const AsRoot root;
  if (IsPoolInKernel(volume)) return 0;
  if (!TEBOiSCSIVAAIIsModuleAlive()) return FAIL(kErrNotInKernel, "EP module do not exist");
  // The kernel makes files that are missing, and serves blank disks from them.
  if (!IsPoolWhole(files)) return FAIL(kErrMalformed, "The extent pool of %s has lost a file", files.c_str());
  if (mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "failed to mkdir %s, errno=%m", folder.c_str());
  const std::pair<const char *, std::string> values[] = {{"ext_tbl_path", PoolFile(files, "EP_TBL")},
                                                         {"ext_fri_path", PoolFile(files, "EP_FRI")},
                                                         {"ext_dat_path", PoolFile(files, "EP_DAT")},
                                                         {"vol_num", std::to_string(volume)},
                                                         {"enable", "1"}};
  for (const auto &[name, value] : values)
    if (Write(Attribute(volume, name), value) < 0) {
      const KeepRecord record;
      rmdir(folder.c_str());
      return -1;
    }
  return 0;
}

int TEBOiSCSIExtentPoolUnmapBufferEnable(const char *path, int volume) {
  if (!path) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string buffer = PoolFile(path, "EP_BUF");
  const AsRoot root;
  if (IsPoolSwitchOn(Attribute(volume, "unmap_enable")) || !IsPoolFile(buffer, ISCSI_POOL_MAP)) return 0;
  return Write(Attribute(volume, "unmap_path"), buffer);
}

int TEBOiSCSIExtentPoolRodEnable(const char *path, int volume) {
  if (!path) return FAIL(kErrBadParameter, "Bad parameters");
  if (IsPoolSwitchOn(Attribute(volume, "rod_enable")) || TEBOiSCSIVAAICreateExtentPoolRod(path) < 0) return 0;
  const AsRoot root;
  return Write(Attribute(volume, "rod_path"), PoolFile(path, "EP_ROD"));
}

int TEBOiSCSIVolumeVAAIEnable(const char *volume) {
  uint32_t size, shift;
  if (!volume) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string folder = std::string(volume) + "/@EP";
  const int number = IscsiPoolNumber(volume);
  if (number <= 0) return FAIL(kErrBadPath, "The kernel knows no extent pool on %s", volume);
  if (TEBOiSCSIVAAIExtentSizeAndShiftGet(volume, &size, &shift) < 0) return -1;
  const AsRoot root;
  const ChangeLock lock(folder, 60);
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock %s, errno=%m", folder.c_str());
  if (TEBOiSCSIExtentPoolFilesEnable(nullptr, number) < 0) return FAILED("Fail to enable EP module");
  if (TEBOiSCSIVAAIJournalFileCreate(volume) < 0)
    return FAILED("Journal is not consistent, can not enable vaai on this volume (%s)", volume);
  if (TEBOiSCSIVAAICreateExtentPoolUnmapBuffer(volume) == 0 && TEBOiSCSIExtentPoolUnmapBufferEnable(volume, number) < 0)
    return FAILED("Fail to enable EP Unmap Buffer of %s", volume);
  return TEBOiSCSIExtentPoolRodEnable(volume, number) < 0 ? FAILED("Fail to enable EP-ROD of %s", volume) : 0;
}

int TEBOiSCSIVolumeHasUnmappedBuffer(const char *volume) {
  constexpr off_t kCountAt = kPoolCountersAt + 4;
  if (!volume) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  const AsRoot root;
  return ReadPoolNumber(PoolFile(volume, "EP_BUF"), kCountAt, sizeof(uint64_t)).value_or(0) != 0;
}
