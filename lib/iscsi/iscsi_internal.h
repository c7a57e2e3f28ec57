// The files of the iSCSI settings: sections, which are read and written here alone.
#pragma once

#include <functional>

#include "common/common.h"
#include "common/iscsi/iscsi_conf.h"
#include "common/sections.h"

inline bool IsIscsiTid(int tid) { return tid >= 1 && tid <= ISCSI_MAX_TID; }
inline bool IsIscsiLid(int lid) { return lid >= 1 && lid <= ISCSI_MAX_LID; }
inline bool IscsiAreIds(const int32_t *ids, int count, int last) {
  return ids && count > 0 && std::all_of(ids, ids + count, [last](int32_t id) { return id >= 1 && id <= last; });
}
// What a LUN is by its place; 0 when it can't be one's.
inline int IscsiLunTypeAt(std::string_view place) {
  return place.empty() || place.starts_with("/dev") ? ISCSI_LUN_BLOCK
         : place.starts_with("/volume")             ? ISCSI_LUN_FILE
                                                    : 0;
}
inline const char *IscsiYesNo(bool value) { return value ? "yes" : "no"; }

struct IscsiFile {
  const char *path;
  int lock;  // of the storage actions
  mode_t mode;
};

inline constexpr IscsiFile kIscsiTargets = {"/usr/tebo/etc/iscsi_target.conf", SPACE_LOCK_ISCSI_TARGET, 0600};
inline constexpr IscsiFile kIscsiLuns = {"/usr/tebo/etc/iscsi_lun.conf", SPACE_LOCK_ISCSI_LUN, 0644};
inline constexpr IscsiFile kIscsiMappings = {"/usr/tebo/etc/iscsi_mapping.conf", SPACE_LOCK_ISCSI_MAPPING, 0644};
inline constexpr IscsiFile kIscsiAcls = {"/usr/tebo/etc/iscsi_acl.conf", SPACE_LOCK_ISCSI_ACL, 0644};

// Holds a file. A process that takes it twice waits for itself.
class IscsiLock {
 public:
  explicit IscsiLock(const IscsiFile &file, Place caller = Here()) : lock_(TEBOSpaceLock(file.lock, 10)) {
    if (lock_ < 0) LogLineWithRecord(LOG_ERR, caller.file, caller.line, "failed to lock %s", file.path);
  }
  ~IscsiLock() {
    if (lock_ >= 0) TEBOSpaceUnLock(lock_);
  }
  IscsiLock(const IscsiLock &) = delete;
  IscsiLock &operator=(const IscsiLock &) = delete;
  explicit operator bool() const { return lock_ >= 0; }

 private:
  int lock_;
};

// All sections of a file, as they are when it is read; none when it is missing. Callers that act on them hold the
// file's lock.
class IscsiSections {
 public:
  explicit IscsiSections(const char *path, Place caller = Here());
  explicit operator bool() const { return text_.has_value(); }  // false: nobody knows; recorded
  auto begin() const { return sections_.begin(); }
  auto end() const { return sections_.end(); }

 private:
  std::optional<std::string> text_;
  std::vector<Section> sections_;
};

// Takes a file that has passwords away from all but root: older releases let everybody read it.
void IscsiHide(const char *path);

inline std::string_view IscsiText(const Section &section, std::string_view key) {
  const std::string_view *value = section.Find(key);
  return value ? *value : std::string_view();
}
inline int IscsiNumber(const Section &section, std::string_view key) {
  return ParseNumber(IscsiText(section, key)).value_or(0);
}

// The target and the initiator that an entry of the initiators' file is for.
struct IscsiAclName {
  int tid;
  std::string_view initiator;
};
std::optional<IscsiAclName> IscsiAclNameOf(std::string_view section);

// Appends the records of the wanted sections of a file to a ring: how many it has then. On a failure it is empty.
template <class Record, class IsWanted, class Create>
int IscsiLoad(const IscsiFile &file, ISCSI_LINK &ring, int32_t &count, IsWanted isWanted, Create create,
              Place caller = Here()) {
  const auto load = [&]() -> int {
    const IscsiLock lock(file, caller);
    if (!lock) return -1;
    if (file.mode == 0600) IscsiHide(file.path);
    const IscsiSections sections(file.path, caller);
    if (!sections) return -1;
    for (const Section &section : sections) {
      const std::string name(section.name);
      if (section.keys.empty())
        return FAIL_AT(caller, kErrMalformed, "Failed to get section '%s' of %s", name.c_str(), file.path);
      if (!isWanted(section)) continue;
      StringHash keys;  // one of its own for each: no record gets another's password
      for (const auto &[key, value] : section.keys)
        if (!keys.Set(std::string(key), std::string(value))) return -1;
      Record *record = nullptr;
      if (create(section, keys.get, &record) < 0) {
        LogLine(LOG_ERR, caller.file, caller.line, "Failed to read section '%s' of %s", name.c_str(), file.path);
        return -1;
      }
      IscsiRingAppend(ring, record->link);
      count++;
    }
    return 0;
  };
  if (load() == 0) return count;
  for (Record &record : IscsiRing<Record>(ring)) IscsiRingFree(record);
  count = 0;
  return -1;
}

// Writes these keys of a section, which is made when it is missing; its other keys stay. The caller holds the file.
using IscsiKeys = std::vector<std::pair<const char *, std::string>>;
int IscsiSectionWrite(const char *path, mode_t mode, const std::string &name, const IscsiKeys &keys,
                      Place caller = Here());
// Removes the sections that are chosen; the caller holds the file.
int IscsiSectionsRemove(const char *path, const std::function<bool(const Section &)> &isChosen, Place caller = Here());

// The lowest id from 1 upward that no section has under the key; -1 when a section doesn't tell its own.
int IscsiFreeId(const IscsiSections &sections, const char *key, Place caller = Here());

// Writes a mapping of a LUN that the target doesn't show yet, under the wanted number or the lowest free one; the number.
int IscsiMappingReserve(int tid, int lid, std::optional<int> wanted, Place caller = Here());

// Removes leftover mappings of an older LUN of this id, whose removal was interrupted: they would show the new one.
int IscsiLunForgetMappings(int lid, Place caller = Here());

// Removes the mappings and initiators that a target of this id had.
int IscsiTargetForget(int tid, std::initializer_list<IscsiFile> files = {kIscsiMappings, kIscsiAcls},
                      Place caller = Here());

// Takes a target out of the kernel, by the name that it has there. The settings stay.
int IscsiTargetClose(ISCSI_TARGET_STRUCT &target);

// The kernel has iSCSI names in small letters.
std::string IscsiLower(std::string name);
inline std::string IscsiGroup(const char *iqn) {  // a target's folder
  return "/sys/kernel/config/target/iscsi/" + IscsiLower(iqn) + "/tpgt_0";
}
