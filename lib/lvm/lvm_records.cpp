/*
 * Allocates, copies, links, searches and frees the records that describe groups and volumes, and
 * takes group paths apart. Records and nodes come zeroed from calloc and are released with free,
 * so each structure has its own function that also frees what hangs on it. Half-built groups are
 * held by owning pointers, which clean up when a later step fails.
 */
#include "common/common.h"

#include "common/numbers.h"
#include "lvm/lvm_internal.h"

template <class Record>
static Record *Alloc() {
  auto *record = static_cast<Record *>(calloc(1, sizeof(Record)));
  if (!record) FAIL(kErrNoMemory, "Failed to calloc, errno=%m");
  return record;
}

LVM_VG_SB *LVMVgSBAlloc() {
  VgSb vg(Alloc<LVM_VG_SB>());
  // Ownership passes to the caller only once the list exists; otherwise the record is freed on
  // return.
  return vg && (vg->pvs = TLIBCSzListAlloc(0)) ? vg.release() : nullptr;
}

void LVMVgSBFree(LVM_VG_SB *vg) {
  if (!vg) return;
  TLIBCSzListFree(vg->pvs);
  LVMLvFree(vg->lvs);
  free(vg);
}

LVM_VG_INFO *LVMVgInfoAlloc() {
  VgInfo vg(Alloc<LVM_VG_INFO>());
  return vg && (vg->pvs = TLIBCSzListAlloc(0)) ? vg.release() : nullptr;
}

void LVMVgInfoFree(LVM_VG_INFO *vg) {
  if (!vg) return;
  // A shared record only loses a reference: 3 becomes 2 and nothing is freed. A fresh one has 0
  // and goes at the first call.
  if (vg->references > 1) {
    vg->references--;
    return;
  }
  TLIBCSzListFree(vg->pvs);
  LVMLvFree(vg->lvs);
  free(vg);
}

LVM_LV *LVMLvAlloc() { return Alloc<LVM_LV>(); }

// Each step moves on to the next node before the current one is freed.
void LVMLvFree(LVM_LV *list) {
  while (list) free(std::exchange(list, list->next));
}

// Appends at the end and so keeps the order, whereas LVMPvSBListPush puts its node in front.
void LVMLvListPush(LVM_LV **list, LVM_LV *lv) {
  if (!list || !lv) return;
  while (*list) list = &(*list)->next;
  *list = lv;
}

// NULL comes back for an empty list as well as for lack of memory, so callers must look at the
// source to tell them apart.
LVM_LV *LVMLvDup(const LVM_LV *list) {
  LVM_LV *head = nullptr;
  for (LVM_LV **end = &head; list; list = list->next, end = &(*end)->next) {
    *end = LVMLvAlloc();
    // The copies so far form a properly ended list, which can be freed as a whole.
    if (!*end) return LVMLvFree(head), nullptr;
    **end = *list;
    (*end)->next = nullptr;
  }
  return head;
}

// The list takes over the record only when this gives 0; on a failure it stays with the caller.
int LVMPvSBListPush(LVM_PV_SB_LIST **list, LVM_PV_SB *pv) {
  if (!list || !pv) return FAIL(kErrBadParameter, "Bad parameters");
  auto *node = Alloc<LVM_PV_SB_LIST>();
  if (!node) return -1;
  *node = {pv, *list};
  *list = node;
  return 0;
}

void LVMPvSBListFree(LVM_PV_SB_LIST *list) {
  while (list) {
    free(list->pv);
    free(std::exchange(list, list->next));
  }
}

void LVMVgSBListFree(LVM_VG_SB_LIST *list) {
  while (list) {
    LVMVgSBFree(list->vg);
    free(std::exchange(list, list->next));
  }
}

// Gives 1 or 0, and -1 for bad parameters. What is found still belongs to the list and must not be
// freed or outlive it.
int LVMVgSBListSearch(const LVM_VG_SB_LIST *list, const LVM_VG_SEARCH_COND *condition, LVM_VG_SB **found) {
  if (!condition || !found) {
    LOG(LOG_DEBUG, "Bad parameters");
    return RECORD(kErrBadParameter);
  }
  *found = nullptr;
  for (; list && !*found; list = list->next) {
    // Either condition is enough, and the first group that meets one wins; a NULL condition
    // matches nothing.
    const bool hasUuid = condition->vgUuid && strcmp(list->vg->uuid, condition->vgUuid) == 0;
    if (hasUuid || (condition->pvPath && TLIBCSzListFind(list->vg->pvs, condition->pvPath) >= 0)) *found = list->vg;
  }
  return *found != nullptr;
}

int LVMVgSB2Info(const LVM_VG_SB *vg, LVM_VG_INFO **info) {
  if (!vg || !info) return FAIL(kErrBadParameter, "Bad parameters");
  VgInfo copy(LVMVgInfoAlloc());
  if (!copy) return -1;
  CopyText(copy->name, sizeof copy->name, vg->name);
  CopyText(copy->path, sizeof copy->path, vg->path);
  CopyText(copy->uuid, sizeof copy->uuid, vg->uuid);
  copy->pvCount = vg->pvs->count;
  copy->status = 1;
  if (!TLIBCSzListOr(&copy->pvs, vg->pvs)) return -1;
  copy->lvs = LVMLvDup(vg->lvs);
  // No copy is an error only if there were volumes to copy.
  if (vg->lvs && !copy->lvs) return -1;
  *info = copy.release();
  return 0;
}

// Takes /dev/vg3/data apart into number 3, path /dev/vg3, group vg3 and volume data. For /dev/vg3
// alone the volume name stays empty.
int LVMPathParse(const char *path, LVM_PATH *parsed) {
  if (!path || !parsed) return FAIL(kErrBadParameter, "Bad parameters");
  const auto parts = Split(path, "/");
  const auto number = parts.size() >= 2 ? NumberAfter("vg", parts[1]) : std::nullopt;
  // Splitting doesn't show the leading slash, so it is checked by itself; otherwise dev/vg3 would
  // pass.
  if (!number || parts[0] != "dev" || *path != '/' || parts.size() > 3)
    return FAIL(kErrBadParameter, "Unsupported vg path: %s", path);
  *parsed = {};
  parsed->number = *number;
  CopyText(parsed->vgPath, sizeof parsed->vgPath, Format("/dev/vg%d", *number));
  CopyText(parsed->vgName, sizeof parsed->vgName, Format("vg%d", *number));
  if (parts.size() == 3) CopyText(parsed->lvName, sizeof parsed->lvName, parts[2]);
  return 0;
}
