#include "common/common.h"

#include "iscsi/iscsi_internal.h"

namespace {

// The conditions of a query, on one section.
class Conditions {
 public:
  Conditions(const ISCSI_CONF_QUERY &query, const Section &section) : query_(query), section_(section) {}
  bool Has(uint32_t flag) const { return query_.flags & flag; }
  bool Text(uint32_t flag, const char *key, const char *wanted) const {
    return !Has(flag) || (wanted && IscsiText(section_, key) == wanted);
  }
  bool Number(uint32_t flag, const char *key, int wanted) const {
    return !Has(flag) || IscsiNumber(section_, key) == wanted;
  }
  bool IsOneOf(const char *key, const int32_t *wanted, int count) const {
    return std::find(wanted, wanted + count, IscsiNumber(section_, key)) != wanted + count;
  }
  bool IsOfBackup() const { return IscsiNumber(section_, "bkp_obj") == 1; }

 private:
  const ISCSI_CONF_QUERY &query_;
  const Section &section_;
};

bool IsWantedTarget(const ISCSI_CONF_QUERY &query, const Section &section) {
  const Conditions is(query, section);
  if (query.flags == ISCSI_LOAD_ALL) return !is.IsOfBackup();
  if (!is.Has(ISCSI_BY_TID) && is.Has(ISCSI_BY_TIDS) && query.tids && query.tid_count > 0 &&
      !is.IsOneOf("tid", query.tids, query.tid_count))
    return false;
  return is.Number(ISCSI_BY_TID, "tid", query.tid) && is.Text(ISCSI_BY_TARGET_NAME, "name", query.target_name) &&
         is.Text(ISCSI_BY_IQN, "iqn", query.iqn);
}

bool IsWantedLun(const ISCSI_CONF_QUERY &query, const Section &section) {
  const Conditions is(query, section);
  if (query.flags == ISCSI_LOAD_ALL) return !is.IsOfBackup();
  if (!is.Has(ISCSI_BY_LID) && is.Has(ISCSI_BY_LIDS) && query.lids && query.lid_count > 0)
    return is.IsOneOf("lid", query.lids, query.lid_count);
  return is.Text(ISCSI_BY_ROOTPATH, "rootpath", query.rootpath) && is.Text(ISCSI_BY_LUN_NAME, "name", query.lun_name) &&
         is.Number(ISCSI_BY_LID, "lid", query.lid);
}

bool IsWantedMapping(const ISCSI_CONF_QUERY &query, const Section &section) {
  const Conditions is(query, section);
  return is.Number(ISCSI_BY_TID, "tid", query.tid) && is.Number(ISCSI_BY_LID, "lid", query.lid) &&
         is.Number(ISCSI_BY_LUN, "lun", query.lun);
}

template <class Record>
void FreeAll(ISCSI_LINK &ring, int32_t &count) {
  if (count == 0) return;
  for (Record &record : IscsiRing<Record>(ring)) IscsiRingFree(record);
  count = 0;
}

template <class Record, class IsUseless>
void FreeUseless(ISCSI_LINK &ring, int32_t &count, IsUseless isUseless) {
  for (Record &record : IscsiRing<Record>(ring)) {
    if (!isUseless(record)) continue;
    IscsiRingFree(record);
    count--;
  }
}

template <class Record>
auto CreateWith(int (*create)(PTLIBSZHASH, Record **)) {
  return [create](const Section &, PTLIBSZHASH keys, Record **record) { return create(keys, record); };
}

}  // namespace

int TEBOiSCSIConfTargetLoad(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf) {
  if (!query || !conf) return FAIL(kErrBadParameter, "Bad parameters");
  return IscsiLoad<ISCSI_TARGET_STRUCT>(
      kIscsiTargets, conf->targets, conf->target_count,
      [query](const Section &section) { return IsWantedTarget(*query, section); },
      CreateWith(TEBOiSCSITargetStructCreate));
}

int TEBOiSCSIConfLunLoad(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf) {
  if (!query || !conf) return FAIL(kErrBadParameter, "Bad parameters");
  return IscsiLoad<ISCSI_LUN_STRUCT>(
      kIscsiLuns, conf->luns, conf->lun_count, [query](const Section &section) { return IsWantedLun(*query, section); },
      CreateWith(TEBOiSCSILunStructCreate));
}

int TEBOiSCSIConfMappingLoad(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf) {
  if (!query || !conf) return FAIL(kErrBadParameter, "Bad parameters");
  return IscsiLoad<ISCSI_MAPPING_OBJECT>(
      kIscsiMappings, conf->mappings, conf->mapping_count,
      [query](const Section &section) { return IsWantedMapping(*query, section); },
      CreateWith(TEBOiSCSIMappingObjectCreate));
}

int TEBOiSCSIConfMappingMake(ISCSI_TARGET *conf) {
  if (!conf) return FAIL(kErrBadParameter, "Bad parameters");
  for (ISCSI_MAPPING_OBJECT &mapping : IscsiRing<ISCSI_MAPPING_OBJECT>(conf->mappings)) {
    mapping.target_record = nullptr;
    mapping.lun_record = nullptr;
    for (ISCSI_TARGET_STRUCT &target : IscsiRing<ISCSI_TARGET_STRUCT>(conf->targets))
      if (!mapping.target_record && target.tid == mapping.tid) mapping.target_record = &target;
    for (ISCSI_LUN_STRUCT &lun : IscsiRing<ISCSI_LUN_STRUCT>(conf->luns))
      if (!mapping.lun_record && lun.lid == mapping.lid) mapping.lun_record = &lun;
  }
  return 0;
}

int TEBOiSCSIConfFilter(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf) {
  if (!query || !conf) return FAIL(kErrBadParameter, "Bad parameters");
  if (!(query->flags & ISCSI_ONLY_MAPPED)) return 0;
  const auto isUnmapped = [conf](const auto &record) {
    for (const ISCSI_MAPPING_OBJECT &mapping : IscsiRing<ISCSI_MAPPING_OBJECT>(conf->mappings))
      if (static_cast<const void *>(mapping.lun_record) == &record ||
          static_cast<const void *>(mapping.target_record) == &record)
        return false;
    return true;
  };
  FreeUseless<ISCSI_LUN_STRUCT>(conf->luns, conf->lun_count, isUnmapped);
  FreeUseless<ISCSI_TARGET_STRUCT>(conf->targets, conf->target_count, isUnmapped);
  FreeUseless<ISCSI_MAPPING_OBJECT>(conf->mappings, conf->mapping_count, [](const ISCSI_MAPPING_OBJECT &mapping) {
    return !mapping.lun_record || !mapping.target_record;
  });
  return 0;
}

int TEBOiSCSIConfGet(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf) {
  const auto load = [&]() -> int {
    if (!query || !conf) return FAIL(kErrBadParameter, "Bad parameters");
    for (ISCSI_LINK *ring : {&conf->luns, &conf->targets, &conf->mappings}) *ring = {ring, ring};
    if ((query->flags & ISCSI_LOAD_TARGETS) && TEBOiSCSIConfTargetLoad(query, conf) < 0)
      return FAILED("Failed to load target configuration");
    if ((query->flags & ISCSI_LOAD_LUNS) && TEBOiSCSIConfLunLoad(query, conf) < 0)
      return FAILED("Failed to load lun configuration");
    if ((query->flags & ISCSI_LOAD_MAPPINGS) && TEBOiSCSIConfMappingLoad(query, conf) < 0)
      return FAILED("Failed to load mapping configuration");
    return TEBOiSCSIConfMappingMake(conf) < 0 || TEBOiSCSIConfFilter(query, conf) < 0 ? -1 : 0;
  };
  if (load() == 0) return 0;
  if (conf) TEBOiSCSIConfFree(conf);
  return -1;
}

void TEBOiSCSIConfFree(ISCSI_TARGET *conf) {
  if (!conf) {
    FAIL(kErrBadParameter, "Bad parameters");
    return;
  }
  FreeAll<ISCSI_TARGET_STRUCT>(conf->targets, conf->target_count);
  FreeAll<ISCSI_LUN_STRUCT>(conf->luns, conf->lun_count);
  FreeAll<ISCSI_MAPPING_OBJECT>(conf->mappings, conf->mapping_count);
}

int TEBOiSCSISectionAccept(const ISCSI_CONF_QUERY *query, PTLIBSZHASH section) {
  if (!query || !section) return FAIL(kErrBadParameter, "Bad parameters"), 1;
  if (query->flags == ISCSI_LOAD_ALL) return 1;
  const auto is = [&](uint32_t flags, const char *key, const std::string &wanted) {
    const char *value = TLIBCSzHashGetValue(section, key);
    return !(query->flags & flags) || (value && wanted == value);
  };
  const auto isNumber = [&](uint32_t flags, const char *key, int wanted) {
    const char *value = TLIBCSzHashGetValue(section, key);
    return !(query->flags & flags) || (value && ParseNumber(value).value_or(0) == wanted);
  };
  const auto text = [](const char *wanted) { return std::string(wanted ? wanted : ""); };
  return isNumber(ISCSI_LOAD_TARGETS | ISCSI_BY_TID, "tid", query->tid) &&
         is(ISCSI_LOAD_TARGETS | ISCSI_BY_TARGET_NAME, "name", text(query->target_name)) &&
         is(ISCSI_LOAD_TARGETS | ISCSI_BY_IQN, "iqn", text(query->iqn)) &&
         is(ISCSI_LOAD_LUNS | ISCSI_BY_ROOTPATH, "rootpath", text(query->rootpath)) &&
         is(ISCSI_LOAD_LUNS | ISCSI_BY_LUN_NAME, "name", text(query->lun_name)) &&
         isNumber(ISCSI_LOAD_LUNS | ISCSI_BY_LID, "lid", query->lid) &&
         isNumber(ISCSI_LOAD_MAPPINGS | ISCSI_BY_LUN, "lun", query->lun);
}

int TEBOiSCSIConfSectionEnum(const char *path, PTLIBSZLIST *names) {
  if (!path || !names) return FAILED("Bad parameters");
  const AsRoot root;
  if (access(path, F_OK) != 0 && errno == ENOENT) return 0;
  StringList list;
  const int count = list ? TLIBCFileEnumSection(path, &list.get) : -1;
  if (count < 0)
    return FAILED("Failed to TLIBCFileEnumSection %s, errno=0X%X", path, static_cast<unsigned>(TLIBCErrGet()));
  *names = std::exchange(list.get, nullptr);
  return count;
}
