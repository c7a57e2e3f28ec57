/*
 * Finds the md arrays that run and reads each into a list. RAIDPathEnum takes the candidates from
 * /sys/block and keeps those that RAIDIsDetected confirms, then RAIDInfoEnum reads each path with
 * RAIDInfoGet. An array may stop between these steps, so one that has gone is skipped, while other
 * failures end the call with the caller's list still null.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

int RAIDIsDetected(const char *mdPath) {
  if (INVALID(!mdPath)) return -1;
  const AsRoot root;
  const Fd array = Open(mdPath, O_RDONLY);
  if (!array && (errno == ENOENT || errno == ENODEV || errno == ENXIO)) return 0;
  if (!array) return FAIL(kErrOpen, "Failed to open %s, errno=%m", mdPath);
  mdu_array_info_t info;
  if (RAIDIoctlInfo(array.Get(), &info) == 0) return 1;
  return TLIBCErrGet() == kErrNotFound ? 0 : FAILED("Failed to ioctl %s, errno=0X%X", mdPath, TLIBCErrGet());
}

int RAIDPathEnum(PTLIBSZLIST *paths) {
  if (INVALID(!paths || !*paths)) return -1;
  const auto folders = Glob("/sys/block/md*");
  if (!folders) return FAIL(kErrStep, "failed to glob '%s', errno=%m", "/sys/block/md*");
  for (const std::string &folder : *folders) {
    const std::string path = Format("/dev/%s", BaseName(folder));
    if (RaidNumber(path.c_str()) < 0)
      LOG(LOG_ERR, "Failed to parse raid path %s, errno=%m", folder.c_str());
    else if (RAIDIsDetected(path.c_str()) == 1 && TLIBCSzListPush(paths, path.c_str()) < 0)
      return -1;
  }
  return 0;
}

int RAIDInfoEnum(RAID_LIST **list) {
  if (INVALID(!list)) return -1;
  *list = nullptr;
  StringList paths;
  if (RAIDPathEnum(&paths.get) < 0) return -1;
  RaidList found;
  int count = 0;
  for (const char *path : paths) {
    RaidInfo info;
    const int result = RAIDInfoGet(path, Out(info));
    const int code = TLIBCErrGet();
    if (result < 0 && code != kErrTooSmall && code != kErrOpen && code != kErrNotFound)
      return FAILED("Failed to get RAID information %s, errno=0X%X", path, code);
    if (result < 0) LOG(LOG_ERR, "RAID not exist %s", path);  // it went while the list was made
    // A 0 means that the array no longer runs: it is neither listed nor counted.
    if (result != 1) continue;
    // Until the push has succeeded, info still owns the record, so a failure here frees it exactly
    // once.
    if (RAIDListPush(Out(found), info.get()) < 0) return -1;
    static_cast<void>(info.release());  // the list's now
    count++;
  }
  *list = found.release();
  return count;
}
