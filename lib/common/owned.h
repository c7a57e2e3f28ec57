// Records of the public interface, given back with their scope.
#pragma once

#include <memory>

template <auto Free>
struct GiveBack {
  template <class T>
  void operator()(T *record) const {
    Free(record);
  }
};

// using RaidInfo = Owned<RAID_INFO, RAIDInfoFree>;
template <class T, auto Free>
using Owned = std::unique_ptr<T, GiveBack<Free>>;

// Receives what a function allocates, or hands over a list that it lengthens: RAIDInfoGet(path, Out(info))
template <class Owner>
class Out {
 public:
  explicit Out(Owner &owner) : owner_(owner), record_(owner.release()) {}
  ~Out() { owner_.reset(record_); }
  Out(const Out &) = delete;
  Out &operator=(const Out &) = delete;
  operator typename Owner::pointer *() { return &record_; }

 private:
  Owner &owner_;
  typename Owner::pointer record_;
};
