// The appliance's kernel knows more than others: attributes of files, and calls under numbers that other kernels have
// given to something else since.
#pragma once

#include <unistd.h>

inline bool IsApplianceKernel() {
  static const bool is = access("/proc/sys/kernel/tebo_hw_version", F_OK) == 0;
  return is;
}
