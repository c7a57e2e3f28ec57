#include "common/common.h"

#include "lvm/lvm_internal.h"

namespace {

// A row for each physical volume, and one for each logical volume: the tool can't tell of both at once.
constexpr char kVgFields[] = "vg_name,vg_uuid,vg_size,vg_free,vg_extent_size,pv_name";
enum VgField { kName, kUuid, kSize, kFree, kExtentSize, kPvName };
constexpr char kLvFields[] = "vg_uuid,lv_name,lv_uuid,lv_size";
enum LvField { kVgUuid, kLvName, kLvUuid, kLvSize };

uint64_t Number(const std::string &text) { return ParseNumber<uint64_t>(text).value_or(0); }

LVM_LV *NewLv(const LVM_VG_SB &vg, const std::vector<std::string> &row) {
  LVM_LV *lv = LVMLvAlloc();
  if (!lv) return nullptr;
  const std::string &name = row[kLvName];
  CopyText(lv->name, sizeof lv->name, name);
  CopyText(lv->path, sizeof lv->path, Format("%s/%s", vg.path, name.c_str()));
  CopyText(lv->uuid, sizeof lv->uuid, row[kLvUuid]);
  CopyText(lv->mapperPath, sizeof lv->mapperPath, MapperPath(vg.name, name));
  lv->size = Number(row[kLvSize]);
  return lv;
}

VgSb NewVg(const std::vector<std::string> &row) {
  VgSb vg(LVMVgSBAlloc());
  if (!vg) return nullptr;
  CopyText(vg->name, sizeof vg->name, row[kName]);
  CopyText(vg->path, sizeof vg->path, "/dev/" + row[kName]);
  CopyText(vg->uuid, sizeof vg->uuid, row[kUuid]);
  vg->size = Number(row[kSize]);
  vg->freeSize = Number(row[kFree]);
  vg->extentSize = Number(row[kExtentSize]);
  return vg;
}

// All groups, or one. A physical volume that is missing is in no list.
std::optional<std::vector<VgSb>> Read(const char *vg) {
  const auto groups = LvmReport("/sbin/vgs", kVgFields);
  if (!groups) return std::nullopt;
  std::vector<VgSb> vgs;
  for (const auto &row : *groups) {
    if (vg && row[kName] != BaseName(vg)) continue;
    // The rows of two groups of one name are mixed.
    auto owner = std::find_if(vgs.begin(), vgs.end(), [&row](const VgSb &each) { return row[kUuid] == each->uuid; });
    if (owner == vgs.end()) owner = vgs.insert(owner, NewVg(row));
    if (!*owner) return std::nullopt;
    const std::string &pv = row[kPvName];
    if (pv.starts_with('/') && TLIBCSzListPush(&(*owner)->pvs, pv.c_str()) < 0) return std::nullopt;
  }
  if (vgs.empty()) return vgs;
  const auto volumes = LvmReport("/sbin/vgs", kLvFields);
  if (!volumes) return std::nullopt;
  for (const auto &row : *volumes) {
    if (row[kLvName].empty()) continue;
    for (const VgSb &owner : vgs) {
      if (row[kVgUuid] != owner->uuid) continue;
      LVM_LV *lv = NewLv(*owner, row);
      if (!lv) return std::nullopt;
      LVMLvListPush(&owner->lvs, lv);
    }
  }
  return vgs;
}

}  // namespace

int LVMVgSBGet(const char *vg, LVM_VG_SB **sb) {
  if (!vg || !sb) return FAIL(kErrBadParameter, "Bad parameters");
  if (!LVMIsSupport()) return 0;
  auto vgs = Read(vg);
  if (!vgs) return -1;
  if (vgs->empty()) return 0;
  *sb = vgs->front().release();
  return 1;
}

int LVMVgSBEnum(LVM_VG_SB_LIST **list) {
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  *list = nullptr;
  if (!LVMIsSupport()) return 0;
  auto vgs = Read(nullptr);
  if (!vgs) return -1;
  for (VgSb &vg : *vgs) {
    auto *node = static_cast<LVM_VG_SB_LIST *>(malloc(sizeof(LVM_VG_SB_LIST)));
    if (!node) return LVMVgSBListFree(std::exchange(*list, nullptr)), RECORD(kErrNoMemory);
    *node = {vg.release(), *list};
    *list = node;
  }
  return static_cast<int>(vgs->size());
}
