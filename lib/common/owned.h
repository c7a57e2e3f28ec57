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
//
// It is the owner's own pointer. A stand-in that fills the owner later, at the end of the whole expression, would leave it
// empty in "RAIDInfoGet(path, Out(info)) == 1 && info->level == RAID_5".
template <class T, class Release>
T **Out(std::unique_ptr<T, Release> &owner) {
  static_assert(sizeof owner == sizeof(T *), "the pointer is all that an owner holds");
  return reinterpret_cast<T **>(&owner);
}
