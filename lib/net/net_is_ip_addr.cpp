#include "common/common.h"

#include <tebosdk/net.h>

int BlTLIBIsIpAddr(const char *text) {
  if (!text) return 0;
  const std::string_view address = text;
  const auto parts = Split(address, ".");
  // The dots are counted too, so "1.2.3.4." fails.
  if (parts.size() != 4 || std::count(address.begin(), address.end(), '.') != 3) return 0;
  for (const std::string_view part : parts) {
    const auto number = ParseNumber<unsigned>(part);
    if (!isdigit(static_cast<unsigned char>(part.front())) || !number || *number > 255) return 0;
  }
  const unsigned first = *ParseNumber<unsigned>(parts[0]);
  return first > 0 && first < 224 && first != 127;
}
