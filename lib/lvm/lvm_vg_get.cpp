#include "common/common.h"

#include "lvm/lvm_internal.h"

namespace {

// One run tells everything about the groups: a row for each piece of a volume on a physical volume, or of free space.
constexpr char kFields[] = "vg_name,vg_uuid,vg_size,vg_free,vg_extent_size,pv_name,lv_name,lv_uuid,lv_size,lv_role";
enum Field { kVgName, kVgUuid, kVgSize, kVgFree, kExtentSize, kPvName, kLvName, kLvUuid, kLvSize, kRole, kFieldCount };

uint64_t Number(const std::string &text) { return ParseNumber<uint64_t>(text).value_or(0); }

bool HasLv(const LVM_LV *list, const std::string &name) {
  for (; list; list = list->next)
    if (name == list->name) return true;
  return false;
}

LVM_LV *NewLv(const LVM_VG_SB &vg, const std::vector<std::string> &row) {
  LVM_LV *lv = LVMLvAlloc();
  if (!lv) return nullptr;
  const std::string &name = row[kLvName];
  CopyText(lv->name, sizeof lv->name, name);
  CopyText(lv->path, sizeof lv->path, Format("%s/%s", vg.path, name.c_str()));
  CopyText(lv->uuid, sizeof lv->uuid, row[kLvUuid]);
  std::string mapped;  // the device mapper writes a hyphen of a name twice
  for (const char character : name) mapped.append(character == '-' ? 2 : 1, character);
  CopyText(lv->mapperPath, sizeof lv->mapperPath, Format("/dev/mapper/%s-%s", vg.name, mapped.c_str()));
  lv->size = Number(row[kLvSize]);
  return lv;
}

VgSb NewVg(const std::vector<std::string> &row) {
  VgSb vg(LVMVgSBAlloc());
  if (!vg) return nullptr;
  CopyText(vg->name, sizeof vg->name, row[kVgName]);
  CopyText(vg->path, sizeof vg->path, "/dev/" + row[kVgName]);
  CopyText(vg->uuid, sizeof vg->uuid, row[kVgUuid]);
  vg->size = Number(row[kVgSize]);
  vg->freeSize = Number(row[kVgFree]);
  vg->extentSize = Number(row[kExtentSize]);
  return vg;
}

std::optional<std::vector<VgSb>> Read(const char *vg) {
  const auto rows = LvmReport("/sbin/pvs", kFields);
  if (!rows) return std::nullopt;
  std::vector<VgSb> vgs;
  for (const auto &row : *rows) {
    if (row.size() != kFieldCount) {
      LOG(LOG_ERR, "Failed to get lv_name lv_uuid from '%s'", row.front().c_str());
      continue;
    }
    if (row[kVgName].empty() || (vg && row[kVgName] != BaseName(vg))) continue;
    auto found = std::find_if(vgs.begin(), vgs.end(), [&row](const VgSb &each) { return row[kVgUuid] == each->uuid; });
    if (found == vgs.end()) {
      vgs.push_back(NewVg(row));
      if (!vgs.back()) return std::nullopt;
      found = vgs.end() - 1;
    }
    LVM_VG_SB &sb = **found;
    const std::string &pv = row[kPvName];  // "[unknown]" for one that is missing
    if (pv.starts_with('/') && TLIBCSzListFind(sb.pvs, pv.c_str()) < 0 && TLIBCSzListPush(&sb.pvs, pv.c_str()) < 0)
      return std::nullopt;
    if (row[kLvName].empty() || HasLv(sb.lvs, row[kLvName])) continue;
    LVM_LV *lv = NewLv(sb, row);
    if (!lv) return std::nullopt;
    LVMLvListPush(&sb.lvs, lv);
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
