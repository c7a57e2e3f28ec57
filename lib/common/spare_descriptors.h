#pragma once

#include <sys/resource.h>

#include "base/system.h"

// A caller that has no descriptors left gets some more in this object's life, while it acts as root.
class SpareDescriptors {
 public:
  SpareDescriptors() {
    constexpr rlim_t kSpare = 64;
    Fd probes[16];
    for (Fd &probe : probes) probe = Open("/dev/null", O_RDONLY);
    if (probes[15] || getrlimit(RLIMIT_NOFILE, &own_) != 0) return;
    const rlim_t more = own_.rlim_cur + kSpare;
    const rlimit raised = {more, std::max(more, own_.rlim_max)};
    isRaised_ = setrlimit(RLIMIT_NOFILE, &raised) == 0;
  }
  ~SpareDescriptors() {
    if (isRaised_) setrlimit(RLIMIT_NOFILE, &own_);
  }
  SpareDescriptors(const SpareDescriptors &) = delete;
  SpareDescriptors &operator=(const SpareDescriptors &) = delete;

 private:
  rlimit own_{};
  bool isRaised_ = false;
};
