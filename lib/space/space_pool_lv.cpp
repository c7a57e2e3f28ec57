#include "common/common.h"

#include "common/run_logged.h"
#include "common/spaces/vg_lock.h"
#include "space/space_internal.h"

namespace {

constexpr std::string_view kVolumePrefix = "volume_", kLunPrefix = "iscsi_", kOnlyVolume = "lv", kMountPath = "/volume";

// Whether a volume fills its group.
bool IsOnlyVolume(std::string_view name, const char *vgPath) { return name == kOnlyVolume && !IsPoolPath(vgPath); }

// The name becomes part of paths.
bool IsLvName(std::string_view name) {
  constexpr char kAllowed[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789+_.-";
  return !name.empty() && name.size() < sizeof(LVM_LV::name) && name[0] != '-' && name[0] != '.' &&
         name.find_first_not_of(kAllowed) == std::string_view::npos;
}

std::optional<std::string> FreeLunName(const char *vgPath) {
  constexpr int kMost = 1000;
  Owned<LVM_VG_SB, LVMVgSBFree> vg;
  if (LVMVgSBGet(vgPath, Out(vg)) != 1) return FAIL(kErrNotFound, "No vg info: is it VG? '%s'", vgPath);
  for (int i = 0; i < kMost; i++) {
    const std::string name = std::string(kLunPrefix) + std::to_string(i);
    const LVM_LV *lv = vg->lvs;
    while (lv && name != lv->name) lv = lv->next;
    if (!lv) return name;
  }
  return RECORD(kErrListFull);
}

std::optional<std::string> NameFor(const SPACE_POOL_LV_NAME_IN &request) {
  const std::string_view reference = request.reference;
  if (reference.starts_with(kMountPath))
    return std::string(kVolumePrefix) + std::string(reference.substr(kMountPath.size()));
  if (IsOnlyVolume(reference, request.vgPath)) return std::string(kOnlyVolume);
  if (!request.vgPath) return FAIL(kErrBadParameter, "bad parameters");
  return request.lvName && *request.lvName ? std::string(request.lvName) : FreeLunName(request.vgPath);
}

const char *NameIn(const char *lvPath) { return BaseName(lvPath); }

// A group that has gone with its disks leaves the devices of its volumes behind.
bool RemoveLeftover(const char *vgPath, const char *name) {
  const std::string node = Format("%s/%s", vgPath, name);
  std::string mapped = std::string(BaseName(vgPath)) + '-';
  for (const char *letter = name; *letter; letter++) mapped.append(*letter == '-' ? 2 : 1, *letter);
  const Arguments command = {"/sbin/dmsetup", "remove", mapped};
  if (TLIBCFileExist(("/dev/mapper/" + mapped).c_str()) &&
      RunLogged(command, "/var/log/dmsetup_remove_log", O_APPEND) != 0)
    return false;
  return unlink(node.c_str()) == 0 || errno == ENOENT;
}

// What an earlier volume has left under the name of a new one would be taken for the new one's.
int ClearName(const char *vgPath, const char *name) {
  const int exists = LVMLvExist(vgPath, name);
  if (exists != 0) return exists < 0 ? -1 : FAIL(kErrExists, "%s/%s exists", vgPath, name);
  return ForgetVolumeKeys(vgPath, name);
}

}  // namespace

int TEBOSpacePoolLvNameGet(const SPACE_POOL_LV_NAME_IN *request, char *name, size_t size) {
  if (!request || !request->reference || !*request->reference || !name || size == 0)
    return FAIL(kErrBadParameter, "bad parameters");
  const auto found = NameFor(*request);
  if (!found) return FAILED("failed to get new lv name for %s", request->reference);
  if (!IsLvName(*found)) return FAIL(kErrBadParameter, "bad lv name for %s", request->reference);
  return CopyText(name, size, *found) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOSpacePoolLvNameParse(const SPACE_POOL_LV_PARSE_IN *request, char *reference, size_t size, int *referenceType) {
  if (!request || !request->lv || !reference || size == 0 || !referenceType)
    return FAIL(kErrBadParameter, "bad parameters");
  const std::string_view name = request->lv->name;
  if (IsOnlyVolume(name, request->vgPath)) {
    if (!request->block) return FAIL(kErrBadParameter, "bad parameters");
    *referenceType = request->block->referenceType;
    return CopyText(reference, size, request->block->reference) ? 0 : RECORD(kErrBufferTooSmall);
  }
  if (name.starts_with(kVolumePrefix)) {
    *referenceType = SPACE_REF_VOLUME;
    const std::string mountPath = "/volume" + std::string(name.substr(kVolumePrefix.size()));
    return CopyText(reference, size, mountPath) ? 0 : RECORD(kErrBufferTooSmall);
  }
  const bool isOldLun = name == kOnlyVolume;  // pools once gave this to a LUN of the same name
  if (name.starts_with(kLunPrefix) || isOldLun) {
    const SPACE_POOL_META_QUERY query = {request->lv->name, nullptr};
    const bool isRead = request->vgPath && TEBOSpacePoolMetaGet(request->vgPath, &query, reference, size) == 0;
    if (isRead && isOldLun && !*reference) CopyText(reference, size, kOnlyVolume);
    if (!isRead || !*reference)
      return FAILED("failed to get pool meta from '%s', key: '%s'", request->vgPath ? request->vgPath : "",
                    request->lv->name);
    *referenceType = SPACE_REF_ISCSI;
    return 0;
  }
  return name == kStoreVolume ? 0 : FAIL(kErrMalformed, "Unknown lv name '%s'", request->lv->name);
}

int TEBOSpacePoolLvAdd(const SPACE_POOL_LV_ADD_IN *request, char *lvPath, size_t size) {
  if (!request || !request->vgPath || !request->reference || !lvPath || size == 0)
    return FAIL(kErrBadParameter, "Bad parameters");
  const VgLock lock;
  if (!lock) return -1;
  char name[sizeof(LVM_LV::name)];
  const SPACE_POOL_LV_NAME_IN wanted = {request->reference, request->vgPath, request->lvName};
  if (TEBOSpacePoolLvNameGet(&wanted, name, sizeof name) < 0)
    return FAILED("failed to get lv name by %s", request->reference);
  const std::string_view kind = name;
  const bool isLun = kind.starts_with(kLunPrefix);
  const char *value = isLun ? request->reference : request->description;
  // The name tells what a volume carries: a LUN that asks for another one would be listed as something else.
  if (!value ||
      !(isLun || IsOnlyVolume(kind, request->vgPath) || std::string_view(request->reference).starts_with(kMountPath)))
    return FAIL(kErrBadParameter, "Create Lv but not iscsi, volume, lv?");
  if (!CopyText(lvPath, size, Format("%s/%s", request->vgPath, name))) return RECORD(kErrBufferTooSmall);
  if (kind != kOnlyVolume && ClearName(request->vgPath, name) < 0) return -1;
  if (LVMLvCreate(request->vgPath, name, request->mebibytes) < 0) {
    return FAILED("failed to create lv '%s'(%llu MB) into space: %s", name,
                  static_cast<unsigned long long>(request->mebibytes), request->vgPath);
  }
  // The only volume of a group has no store beside it: its names are in the super block.
  if (kind == kOnlyVolume || !*value || StorePoolMeta(request->vgPath, name, value) == 0) return 0;
  FAILED("failed to add pool meta (%s,%s) into space: %s", name, value, request->vgPath);
  const KeepRecord keep;
  LVMLvRemove(request->vgPath, name);
  return -1;
}

int TEBOSpacePoolLvDelete(const char *vgPath, const char *lv) {
  const AsRoot root;
  if (!vgPath || !lv || !IsLvName(NameIn(lv))) return FAIL(kErrBadParameter, "Bad parameters");
  const char *name = NameIn(lv);
  const VgLock lock;
  if (!lock) return -1;
  // One that is in use, or can't be removed for another reason, keeps its device and its name.
  if (LVMLvRemove(vgPath, name) < 0 && (LVMLvExist(vgPath, name) != 0 || !RemoveLeftover(vgPath, name)))
    return FAILED("failed to remove lv '%s' of space: %s", name, vgPath);
  if (!IsOnlyVolume(name, vgPath)) ForgetVolumeKeys(vgPath, name);  // what is left goes before the name is used again
  return 0;
}

int TEBOSpacePoolLvExpand(const char *vgPath, const char *lv, uint64_t mebibytes) {
  if (!vgPath || !lv || !IsLvName(NameIn(lv))) return FAIL(kErrBadParameter, "Bad parameters");
  const VgLock lock;
  if (!lock) return -1;
  if (LVMLvExpand(vgPath, NameIn(lv), mebibytes) == 0) return 0;
  return FAILED("failed to expand lv '%s' of space: %s", NameIn(lv), vgPath);
}
