// Measures two ways to the same end side by side.
#pragma once

#include <time.h>

#include "base/system.h"

inline double Now() {  // in milliseconds
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
}

inline void Require(bool success, const char *what) {
  if (success) return;
  printf("%s: failed\n", what);
  exit(1);
}

inline double Median(std::vector<double> times) {
  const auto middle = times.begin() + static_cast<ptrdiff_t>(times.size() / 2);
  std::nth_element(times.begin(), middle, times.end());
  return *middle;
}

inline void PrintHeading() { printf("%-28s %11s   %-16s %11s %9s\n", "", "ours", "", "theirs", "faster"); }

// Both are given the round and tell whether they succeeded. They take turns, so that whatever else the machine does
// meets both; or theirs come last, where they would spoil what ours builds on. `idle` is run after each, and its time is
// taken off.
enum class Order { kInTurn, kOursFirst };
template <class Ours, class Theirs>
void Compare(int rounds, const char *what, const char *rival, const Ours &ours, const Theirs &theirs,
             bool (*idle)() = nullptr, Order order = Order::kInTurn) {
  std::vector<double> our, their;
  const auto time = [&](const auto &work, const char *name, int round) {
    const double start = Now();
    Require(work(round), name);
    const double end = Now();
    if (idle) Require(idle(), "idle");
    return end - start - (idle ? Now() - end : 0);
  };
  for (int round = 0; round < rounds; round++) {
    our.push_back(time(ours, what, round));
    if (order == Order::kInTurn) their.push_back(time(theirs, rival, round));
  }
  for (int round = static_cast<int>(their.size()); round < rounds; round++) their.push_back(time(theirs, rival, round));
  const double a = Median(our), b = Median(their);
  printf("%-28s %8.3f ms   %-16s %8.3f ms %7.1f x\n", what, a, rival, b, b / a);
}
