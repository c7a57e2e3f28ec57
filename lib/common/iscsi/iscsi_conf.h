// The lists of iSCSI records, and the settings that a query selects.
#pragma once

#include <stdlib.h>
#include <string.h>
#include <tebosdk/iscsi.h>

#include <algorithm>
#include <string>
#include <string_view>

// The link of a ring's record and its type: for (ISCSI_LUN_STRUCT &lun : IscsiRing<ISCSI_LUN_STRUCT>(conf.luns)) ...
// The loop may take the record at hand out of the ring. A head that was only cleared is an empty ring.
template <class Record>
class IscsiRing {
 public:
  explicit IscsiRing(ISCSI_LINK &head) : head_(&head) {}
  struct Iterator {
    ISCSI_LINK *link, *next;
    Record &operator*() const { return *ISCSI_RECORD(link, Record); }
    Iterator &operator++() { return *this = {next, next->next}; }
    bool operator!=(const Iterator &other) const { return link != other.link; }
  };
  Iterator begin() const { return head_->next ? Iterator{head_->next, head_->next->next} : end(); }
  Iterator end() const { return {head_, nullptr}; }

 private:
  ISCSI_LINK *head_;
};

inline void IscsiRingAppend(ISCSI_LINK &head, ISCSI_LINK &link) {
  if (!head.next) head.next = head.prev = &head;
  link = {&head, head.prev};
  head.prev->next = &link;
  head.prev = &link;
}

// Releases a record of a ring.
template <class Record>
void IscsiRingFree(Record &record) {
  record.link.prev->next = record.link.next;
  record.link.next->prev = record.link.prev;
  free(&record);
}

// Names that are folders in the kernel, too. One of a LUN is also part of its files' names, and a comma would end it there.
inline bool IsIscsiName(std::string_view name) {  // a target's or an initiator's
  return !name.empty() && name.size() < sizeof ISCSI_ACL_STRUCT::initiator && name[0] != '.' &&
         std::none_of(name.begin(), name.end(),
                      [](unsigned char letter) { return letter <= ' ' || letter == 0x7F || strchr("/[]\"", letter); });
}
inline bool IsIscsiLunName(std::string_view name) {
  return !name.empty() && name.size() < sizeof ISCSI_LUN_STRUCT::name && name != "." && name != ".." &&
         std::none_of(name.begin(), name.end(),
                      [](unsigned char letter) { return letter < ' ' || letter == 0x7F || strchr("/,", letter); });
}

inline constexpr int kIscsiLoaded = 1, kIscsiOpen = 2;  // a target's state in the kernel

// The path for a LUN's ChangeLock: only one process at a time changes a LUN, or brings it into the kernel.
inline std::string IscsiLunLock(int lid) { return "/usr/tebo/etc/iscsi_lun." + std::to_string(lid); }

// The older target forgets what it closes. So the targets that are closed while a LUN changes are noted here, one file
// for each LUN: the next process opens them again when the one that closed them was killed with all that it had
// started. The notes are removed when all targets are stopped.
inline constexpr char kIscsiClosedTargets[] = "/run/iscsi_closed.";

// The settings that a query selects: IscsiConf conf({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = 3});
class IscsiConf : public ISCSI_TARGET {
 public:
  explicit IscsiConf(ISCSI_CONF_QUERY query) : ISCSI_TARGET{}, loaded_(TEBOiSCSIConfGet(&query, this) == 0) {}
  ~IscsiConf() { TEBOiSCSIConfFree(this); }
  IscsiConf(const IscsiConf &) = delete;
  IscsiConf &operator=(const IscsiConf &) = delete;
  explicit operator bool() const { return loaded_; }  // false: nobody knows; recorded

  IscsiRing<ISCSI_TARGET_STRUCT> Targets() { return IscsiRing<ISCSI_TARGET_STRUCT>(targets); }
  IscsiRing<ISCSI_LUN_STRUCT> Luns() { return IscsiRing<ISCSI_LUN_STRUCT>(luns); }
  IscsiRing<ISCSI_MAPPING_OBJECT> Mappings() { return IscsiRing<ISCSI_MAPPING_OBJECT>(mappings); }
  ISCSI_TARGET_STRUCT *Target() { return target_count ? &*Targets().begin() : nullptr; }  // the first
  ISCSI_LUN_STRUCT *Lun() { return lun_count ? &*Luns().begin() : nullptr; }

 private:
  bool loaded_;
};

// The initiators of a target, as its settings have them.
class IscsiMasking {
 public:
  explicit IscsiMasking(int tid) : loaded_(TEBOiSCSITargetMaskingGet(tid, &get) == 0) {}
  ~IscsiMasking() { TEBOiSCSITargetMaskingFree(&get); }
  IscsiMasking(const IscsiMasking &) = delete;
  IscsiMasking &operator=(const IscsiMasking &) = delete;
  explicit operator bool() const { return loaded_; }  // false: nobody knows; recorded

  ISCSI_TARGET_MASKING get{};

 private:
  bool loaded_;
};
