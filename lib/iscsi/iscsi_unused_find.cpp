#include "common/common.h"

#include "iscsi/iscsi_internal.h"

namespace {

int FindUnusedId(const IscsiFile &file, const char *key, Place caller = Here()) {
  const IscsiLock lock(file, caller);
  if (!lock) return -1;
  const IscsiSections sections(file.path, caller);
  return sections ? IscsiFreeId(sections, key, caller) : -1;
}

int FindUnusedName(const char *base, char *name, int size, int (*countOf)(const char *), Place caller = Here()) {
  constexpr int kLast = 1001;
  if (!base || !name || size < 1) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  for (int number = 1; number <= kLast; number++) {
    const std::string candidate = Format("%.250s-%d", base, number);
    const int count = countOf(candidate.c_str());
    if (count < 0) {
      LogLine(LOG_ERR, caller.file, caller.line, "Failed to check whether target name: %s exist", candidate.c_str());
      return -1;
    }
    if (count == 0)
      return CopyText(name, static_cast<size_t>(size), candidate)
                 ? 0
                 : FAIL_AT(caller, kErrBufferTooSmall, "No room for the name %s", candidate.c_str());
  }
  return FAIL_AT(caller, kErrExists, "too much loop, break: %s", base);
}

// The numbers that a target's LUNs have; nothing, recorded, when nobody knows.
std::optional<std::vector<bool>> LunsOf(int tid, Place caller = Here()) {
  const IscsiLock lock(kIscsiMappings, caller);
  if (!lock) return std::nullopt;
  const IscsiSections sections(kIscsiMappings.path, caller);
  if (!sections) return std::nullopt;
  std::vector<bool> taken(ISCSI_MAX_LUN + 1);
  for (const Section &section : sections) {
    const int lun = IscsiNumber(section, "lun");
    if (IscsiNumber(section, "tid") == tid && lun >= 0 && lun <= ISCSI_MAX_LUN) taken[static_cast<size_t>(lun)] = true;
  }
  return taken;
}

}  // namespace

int TEBOiSCSIUnusedTIDFind() { return FindUnusedId(kIscsiTargets, "tid"); }

int TEBOiSCSIUnusedLIDFind() { return FindUnusedId(kIscsiLuns, "lid"); }

int TEBOiSCSIUnusedNameFind(const char *base, char *name, int size) {
  return FindUnusedName(base, name, size, TEBOiSCSIIsTargetNameExist);
}

int TEBOiSCSIUnusedLunNameFind(const char *base, char *name, int size) {
  return FindUnusedName(base, name, size, TEBOiSCSIIsLunNameExist);
}

int TEBOiSCSIIsTidExist(const ISCSI_CONF_QUERY *query, int tid) {
  if (!query) return RECORD(kErrBadParameter), 0;
  return query->tids && std::find(query->tids, query->tids + query->tid_count, tid) != query->tids + query->tid_count;
}

int TEBOiSCSIIsTargetNameExist(const char *name) {
  if (!name) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiConf conf({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TARGET_NAME, .target_name = name});
  return conf ? conf.target_count : FAILED("Failed to get config");
}

int TEBOiSCSIIsLunNameExist(const char *name) {
  if (!name) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LUN_NAME, .lun_name = name});
  return conf ? conf.lun_count : FAILED("Failed to get config");
}

int TEBOiSCSIIsTargetLunMapped(int tid, int lun) {
  if (!IsIscsiTid(tid) || lun < 0 || lun > ISCSI_MAX_LUN) return FAIL(kErrBadParameter, "Bad parameters");
  const auto taken = LunsOf(tid);
  return taken ? (*taken)[static_cast<size_t>(lun)] : -1;
}

int TEBOiSCSIUnMappedLun(int tid) {
  if (!IsIscsiTid(tid)) return FAIL(kErrBadParameter, "Bad parameters");
  const auto taken = LunsOf(tid);
  if (!taken) return -1;
  const auto lun = std::find(taken->begin(), taken->end(), false);
  return lun == taken->end() ? RECORD(kErrListFull) : static_cast<int>(lun - taken->begin());
}
