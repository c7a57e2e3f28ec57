/*
 * Keeps one section per LUN, named after its lid, in the file of kIscsiLuns. Adding and updating
 * are the same step: the name check, the choice of an id and the write happen under one hold of
 * the file's lock, so that two callers can't get the same id or name. A new LUN also takes the
 * mappings' lock while the LUNs' lock is held, which sets the order in which the two may nest.
 */
#include "common/common.h"

#include "iscsi/iscsi_internal.h"

namespace {

// Initiators know a disk by its serial number, which follows from the name: two LUNs of one name are one disk to them. 0, or
// the other LUN; one that has the name already keeps it. Those of backups count apart.
int OtherOfName(const IscsiSections &sections, const ISCSI_LUN_STRUCT &lun) {
  int other = 0;
  // The scan goes on after a match, because the LUN's own record may come later in the file and
  // then settles that it keeps its name.
  for (const Section &section : sections) {
    if (IscsiText(section, "name") != lun.name || (IscsiNumber(section, "bkp_obj") == 1) != (lun.bkp_obj == 1))
      continue;
    if (IscsiNumber(section, "lid") == lun.lid) return 0;
    other = IscsiNumber(section, "lid");
  }
  return other;
}

}  // namespace

int IscsiLunForgetMappings(int lid, Place caller) {
  const IscsiLock lock(kIscsiMappings, caller);
  return lock ? IscsiSectionsRemove(
                    kIscsiMappings.path, [lid](const Section &section) { return IscsiNumber(section, "lid") == lid; },
                    caller)
              : -1;
}

int TEBOiSCSIConfLunAdd(ISCSI_LUN_STRUCT *lun) {
  // Both texts must end within their arrays before the checks after them may read them as strings.
  if (!lun || !memchr(lun->name, '\0', sizeof lun->name) || !memchr(lun->rootpath, '\0', sizeof lun->rootpath) ||
      !IsIscsiLunName(lun->name) || !IscsiLunTypeAt(lun->rootpath))
    return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiLuns);
  if (!lock) return -1;
  const IscsiSections sections(kIscsiLuns.path);
  if (!sections) return -1;
  if (const int other = OtherOfName(sections, *lun))
    return FAIL(kErrExists, "Lun name:%s  exists already, lid:%d", lun->name, other);
  int lid = lun->lid;
  if (lid == 0) {
    lid = IscsiFreeId(sections, "lid");
    if (lid < 0) return -1;
    if (lid > ISCSI_MAX_LID) return FAIL(kErrListFull, "Failed to get unused lid");
    // Comes before the section is written, so a failure here leaves no record behind.
    if (IscsiLunForgetMappings(lid) < 0) return -1;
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
  // The caller learns the new id only once the record is stored; after a failure lid is still 0.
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

// Adds bits to *changes without clearing it, so the caller sets its start value. Bits may be set
// even when the call fails: a new name with a smaller size gives ISCSI_LUN_RENAMED and then the
// error. For a block LUN only the name counts.
int TEBOiSCSIConfLunStatusCheck(const ISCSI_LUN_STRUCT *wanted, const ISCSI_LUN_STRUCT *stored, uint32_t *changes) {
  if (!wanted || !stored || !changes) return FAIL(kErrBadParameter, "Bad parameters");
  if (strcmp(wanted->name, stored->name) != 0) *changes |= ISCSI_LUN_RENAMED;
  if (stored->type == ISCSI_LUN_BLOCK) return 0;
  if (strcmp(wanted->rootpath, stored->rootpath) != 0) *changes |= ISCSI_LUN_MOVED;
  if (wanted->bytes < stored->bytes) return RECORD(kErrBufferTooSmall);  // a LUN never shrinks
  if (wanted->bytes > stored->bytes) *changes |= ISCSI_LUN_GROWN;
  return 0;
}
