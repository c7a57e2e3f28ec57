// Changes of several accounts at once: each succeeds or fails by itself, and those that succeed are written together.
#pragma once

#include "common/common.h"

class AccountBatch {
 public:
  // The caller's record gets one code for each item: 0x2A00 until it is done, then 0 or why it failed.
  AccountBatch(PTLIBCMRESULT *record, int count) : record_(record), left_(static_cast<size_t>(count), true) {
    PTLIBCMRESULT fresh = TLIBCMResultInit(*record, count, kErrCommand);
    if (fresh) *record = fresh;
    ready_ = fresh != nullptr;
  }
  explicit operator bool() const { return ready_; }  // false: recorded

  int Count() const { return static_cast<int>(left_.size()); }
  const int *Codes() const { return TLIBCMResultCoreErrorsGet(*record_); }
  // Whether an item was neither refused nor has failed. Its code doesn't tell: a failure may leave none.
  bool Has(int item) const { return left_[static_cast<size_t>(item)]; }
  bool IsEmpty() const { return std::find(left_.begin(), left_.end(), true) == left_.end(); }

  // What was to follow the changes has failed; they are made.
  void NoteFailure() { TLIBCMResultSetPluginError(*record_); }
  // Whether everything was done that was asked for.
  bool Succeeded() const { return TLIBCMResultCoreSuccess(*record_) && TLIBCMResultPluginSuccess(*record_); }

  void Refuse(int item, int code) {
    left_[static_cast<size_t>(item)] = false;
    TLIBCMResultSetCoreError(*record_, item, code ? code : kErrCommand);
  }

  // Calls change(item) for each that is left, then write() for all that could be changed. Both give 0, or -1 recorded.
  // 0 when at least one is written, or -1.
  template <class Change, class Write>
  int Run(const Change &change, const Write &write) {
    for (int i = 0; i < Count(); i++)
      if (Has(i) && change(i) < 0) Refuse(i, TLIBCErrGet());
    if (IsEmpty()) return -1;
    const int result = write();
    for (int i = 0; i < Count(); i++) {
      if (!Has(i)) continue;
      if (result < 0)
        Refuse(i, kErrCommand);
      else
        TLIBCMResultSetCoreError(*record_, i, 0);
    }
    return result < 0 ? -1 : 0;
  }

 private:
  PTLIBCMRESULT *record_;
  std::vector<bool> left_;
  bool ready_;
};
