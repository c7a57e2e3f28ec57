// Names of network interfaces. They go into paths, into files that shells read, and among the arguments of tools.
#pragma once

#include <net/if.h>

#include <algorithm>
#include <string_view>

inline bool IsInterfaceName(std::string_view name) {
  return !name.empty() && name.size() < IFNAMSIZ && name[0] != '.' && name[0] != '-' &&
         std::all_of(name.begin(), name.end(), [](char each) {
           return (each >= 'a' && each <= 'z') || (each >= 'A' && each <= 'Z') || (each >= '0' && each <= '9') ||
                  std::string_view("._-:@").find(each) != std::string_view::npos;
         });
}
inline bool IsInterfaceName(const char *name) { return name && IsInterfaceName(std::string_view(name)); }
