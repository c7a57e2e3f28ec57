/*
 * Keeps which LUN a target shows and under what number, in one section for each pair of target and
 * LUN. TEBOiSCSIConfMappingAdd writes the number that it is given without looking at the others,
 * while IscsiMappingReserve searches and writes under one hold of the lock, so that two callers
 * can't reserve the same number.
 */
#include "common/common.h"

#include "iscsi/iscsi_internal.h"

namespace {

int Write(int tid, int lid, int lun, Place caller) {
  return IscsiSectionWrite(kIscsiMappings.path, kIscsiMappings.mode, Format("iSCSI_MAP_T%d_L%d", tid, lid),
                           {{"tid", std::to_string(tid)}, {"lid", std::to_string(lid)}, {"lun", std::to_string(lun)}},
                           caller);
}

}  // namespace

int TEBOiSCSIConfMappingAdd(int tid, int lid, int lun) {
  if (!IsIscsiTid(tid) || !IsIscsiLid(lid) || lun < 0 || lun > ISCSI_MAX_LUN)
    return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiMappings);
  // The section's name has no lun in it, so adding a pair again changes its number instead of
  // making a second mapping.
  return lock ? Write(tid, lid, lun, Here()) : -1;
}

int IscsiMappingReserve(int tid, int lid, std::optional<int> wanted, Place caller) {
  const IscsiLock lock(kIscsiMappings, caller);
  if (!lock) return -1;
  const IscsiSections sections(kIscsiMappings.path, caller);
  if (!sections) return -1;
  std::vector<bool> taken(ISCSI_MAX_LUN + 2);  // the last one stays free: the end
  for (const Section &section : sections) {
    if (IscsiNumber(section, "tid") != tid) continue;
    const int lun = IscsiNumber(section, "lun");
    if (IscsiNumber(section, "lid") == lid)
      return FAIL_AT(caller, kErrExists, "Failed to map lid:%d to tid:%d: it is mapped as lun:%d", lid, tid, lun);
    // A stored number outside the range would index past the vector, so it takes no place.
    if (lun >= 0 && lun <= ISCSI_MAX_LUN) taken[static_cast<size_t>(lun)] = true;
  }
  // Used as an index without a check: a wanted number must be from 0 to ISCSI_MAX_LUN.
  if (wanted && taken[static_cast<size_t>(*wanted)])
    return FAIL_AT(caller, kErrExists, "Failed to map lid:%d to tid:%d in mapLun%d which used already", lid, tid,
                   *wanted);
  // With 0, 1 and 3 taken this gives 2; with all taken it gives ISCSI_MAX_LUN + 1, which the next
  // check turns into an error.
  const int lun = wanted.value_or(static_cast<int>(std::find(taken.begin(), taken.end(), false) - taken.begin()));
  if (lun > ISCSI_MAX_LUN)
    return FAIL_AT(caller, kErrListFull, "Failed to find a valid lun without mapped in tid:%d for lid:%d", tid, lid);
  return Write(tid, lid, lun, caller) == 0 ? lun : -1;
}

int TEBOiSCSIConfMappingRemove(int tid, int lid) {
  if (!IsIscsiTid(tid) || !IsIscsiLid(lid)) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiMappings);
  if (!lock) return -1;
  const std::string name = Format("iSCSI_MAP_T%d_L%d", tid, lid);
  return IscsiSectionsRemove(kIscsiMappings.path, [&](const Section &section) { return section.name == name; });
}
