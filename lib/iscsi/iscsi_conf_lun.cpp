#include "iscsi/iscsi_internal.h"

namespace {

// A new LUN isn't shown to those who saw an older one of its id.
int ForgetMappings(int lid, Place caller = Here()) {
  const IscsiLock lock(kIscsiMappings, caller);
  return lock ? IscsiSectionsRemove(
                    kIscsiMappings.path, [lid](const Section &section) { return IscsiNumber(section, "lid") == lid; },
                    caller)
              : -1;
}

}  // namespace

int TEBOiSCSIConfLunAdd(ISCSI_LUN_STRUCT *lun) {
  if (!lun || !memchr(lun->name, '\0', sizeof lun->name) || !memchr(lun->rootpath, '\0', sizeof lun->rootpath) ||
      !IsIscsiLunName(lun->name))
    return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiLuns);
  if (!lock) return -1;
  int lid = lun->lid;
  if (lid == 0) {
    const IscsiSections sections(kIscsiLuns.path);
    if (!sections) return -1;
    lid = IscsiFreeId(sections, "lid");
    if (lid < 0) return -1;
    if (lid > ISCSI_MAX_LID) return FAIL(kErrListFull, "Failed to get unused lid");
    if (ForgetMappings(lid) < 0) return -1;
  }
  IscsiKeys keys = {{"lid", std::to_string(lid)},
                    {"name", lun->name},
                    {"rootpath", lun->rootpath},
                    {"bytes", std::to_string(lun->bytes)},
                    {"pre_alloc", IscsiYesNo(lun->pre_alloc)},
                    {"bkp_obj", lun->bkp_obj == 1 ? "1" : "0"},
                    {"vaai_support", IscsiYesNo(lun->vaai)}};
  if (lun->blocksize == 4096) keys.emplace_back("blocksize", "4096");
  if (IscsiSectionWrite(kIscsiLuns.path, kIscsiLuns.mode, Format("iSCSI_L%d", lid), keys) < 0) return -1;
  lun->lid = lid;
  return 0;
}

int TEBOiSCSIConfLunUpdate(ISCSI_LUN_STRUCT *lun) { return TEBOiSCSIConfLunAdd(lun); }

int TEBOiSCSIConfLunRemove(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiLuns);
  if (!lock) return -1;
  const std::string name = Format("iSCSI_L%d", lun->lid);
  return IscsiSectionsRemove(kIscsiLuns.path, [&](const Section &section) { return section.name == name; });
}

int TEBOiSCSIConfLunStatusCheck(const ISCSI_LUN_STRUCT *wanted, const ISCSI_LUN_STRUCT *stored, uint32_t *changes) {
  if (!wanted || !stored || !changes) return FAIL(kErrBadParameter, "Bad parameters");
  if (strcmp(wanted->name, stored->name) != 0) *changes |= ISCSI_LUN_RENAMED;
  if (stored->type == ISCSI_LUN_BLOCK) return 0;
  if (strcmp(wanted->rootpath, stored->rootpath) != 0) *changes |= ISCSI_LUN_MOVED;
  if (wanted->bytes < stored->bytes) return RECORD(kErrBufferTooSmall);  // a LUN never shrinks
  if (wanted->bytes > stored->bytes) *changes |= ISCSI_LUN_GROWN;
  return 0;
}
