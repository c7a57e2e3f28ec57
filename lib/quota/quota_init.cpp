// Switching the quotas of a mounted volume.
#include "common/common.h"

#include <sys/quota.h>
#include <tebosdk/fs.h>

#include "common/kernel/mounts.h"
#include "common/run.h"
#include "common/volumes/mount_users.h"
#include "quota/quota_internal.h"

namespace {

// What the tools say with their exit status is no help: ask the kernel.
enum State { kOff, kOn, kUnknown };

// A volume as quotas see it. Other file systems share the numbers of ext's type: its name alone is sure.
struct QuotaVolume {
  explicit QuotaVolume(const char *volumePath) : type(TEBOGetFSType(volumePath, 0)) {
    const KeepRecord keep;
    const auto mounts = ReadMounts();
    const Heap<char> folder(realpath(volumePath, nullptr));
    if (!mounts || !folder) return;
    const auto mount = std::find_if(mounts->rbegin(), mounts->rend(),
                                    [&folder](const Mount &each) { return each.path == folder.get(); });
    if (mount == mounts->rend()) return;
    isExt = mount->type.starts_with("ext");
    device = mount->source;
  }
  State GetState() const {
    const KeepRecord keep;
    if (device.empty()) return kUnknown;
    if (TEBOQuotaFmtGet(device.c_str()) >= 0) return kOn;
    return TLIBCErrGet() == kErrQuotaOff ? kOff : kUnknown;
  }
  int type;
  bool isExt = false;
  std::string device;
};

// The tools go no further with a file that a power cut has left without its data.
bool IsBlank(const std::string &path) {
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW);
  char block[1024];
  const ssize_t size = file ? read(file.Get(), block, sizeof block) : -1;
  return size >= 0 && std::all_of(block, block + size, [](char byte) { return byte == '\0'; });
}

// With files open for writing the volume can't be held still meanwhile, which -m does without.
int Count(const char *volumePath, Arguments options, Place caller = Here()) {
  options.insert(options.begin(), "/sbin/quotacheck");
  options.insert(options.end(), {"-F", "vfsv0", volumePath});
  if (Run(options, caller) == 0) return 0;
  options.insert(options.begin() + 1, "-m");
  return Run(options, caller) == 0 ? 0 : FAIL_AT(caller, kErrCommand, "Failed to quotacheck %s. %m", volumePath);
}

}  // namespace

int QuotaCheck(const char *volumePath) {
  const AsRoot root;
  if (!volumePath) return FAIL(kErrBadParameter, "bad parameter");
  const QuotaVolume volume(volumePath);
  if (volume.type == FS_BTRFS || volume.type == FS_ZFS) return 0;
  if (!volume.isExt)
    return FAIL(kErrFsNotSupported, "Mount point %s(fsType:%d) can't quota check.", volumePath, volume.type);
  if (volume.GetState() == kOn) return 0;  // the kernel counts itself, and the tool refuses
  for (const char *draft :
       {"/aquota.user.new", "/aquota.group.new"})  // left by an interrupted check, it stops all others
    unlink((std::string(volumePath) + draft).c_str());
  uint32_t format;
  if (!volume.device.empty() && quotactl(QCMD(Q_GETFMT, GRPQUOTA), volume.device.c_str(), 0,
                                         reinterpret_cast<char *>(&format)) == 0)  // a try that failed halfway
    Run({"/sbin/quotaoff", "-g", volumePath});
  // The option -c begins with a new file, without anybody's limits: only for one that has none.
  for (const auto &[name, option] : {std::pair("/aquota.user", "-u"), std::pair("/aquota.group", "-g")})
    if (IsBlank(std::string(volumePath) + name) && Count(volumePath, {"-c", option}) < 0) return -1;
  return Count(volumePath, {"-g", "-u"});
}

int QuotaOn(const char *volumePath) {
  const AsRoot root;
  if (!volumePath) return FAIL(kErrBadParameter, "bad parameter");
  const QuotaVolume volume(volumePath);
  if (!volume.isExt)
    return FAIL(kErrFsNotSupported, "Mount point %s(fsType:%d) can't quotaon.", volumePath, volume.type);
  Run({"/sbin/quotaon", "-F", "vfsv0", volumePath});
  return volume.GetState() == kOn ? 0 : FAIL(kErrCommand, "Failed to quotaon %s. %m", volumePath);
}

int TEBOQuotaInit(const char *volumePath) {
  if (!volumePath) return FAIL(kErrBadParameter, "Bad mount path ''");
  if (QuotaCheck(volumePath) < 0) return FAILED_BY("Failed to quotacheck '%s'", volumePath);
  if (QuotaOn(volumePath) < 0) return FAILED_BY("Failed to quotaon '%s'", volumePath);
  return 0;
}

int TEBOQuotaOff(const char *volumePath) {
  const AsRoot root;
  if (!volumePath) return FAIL(kErrBadParameter, "bad parameter");
  int result = 0;
  const QuotaVolume volume(volumePath);
  if (volume.isExt) Run({"/sbin/quotaoff", volumePath});
  if (volume.isExt && volume.GetState() != kOff)
    result = FAIL(kErrCommand, "Failed to quotaoff %s. %m", volumePath);
  else if (!volume.isExt && volume.type != FS_BTRFS && volume.type != FS_ZFS)
    result = FAIL(kErrFsNotSupported, "Mount point %s(fsType:%d) can't quotaoff.", volumePath, volume.type);
  const KeepRecord keep;
  const Heap<char> folder(realpath(volumePath, nullptr));  // as the mount table has it
  if (!folder || IsHeldForGood(folder.get()) || EndMountUsers(folder.get()) != 0)
    LOG(LOG_ERR, "Failed to kill processes in %s", volumePath);
  return result;
}

int TEBOSupportQUOTA() {
  const AsRoot root;
  return TLIBCFileCheckKeyValue(kDefaults, "supportquota", "yes", 0) == 1;
}
