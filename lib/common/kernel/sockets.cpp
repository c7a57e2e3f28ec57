#include "common/common.h"

#include <arpa/inet.h>

#include "common/kernel/sockets.h"

std::string SocketAddress(std::string_view digits) {
  uint32_t words[4] = {};
  const size_t count = digits.size() / 8;
  for (size_t i = 0; i < std::min<size_t>(count, 4); i++)
    words[i] = ParseNumber<uint32_t>(digits.substr(i * 8, 8), 16).value_or(0);
  char text[INET6_ADDRSTRLEN] = "";
  inet_ntop(count > 1 ? AF_INET6 : AF_INET, words, text, sizeof text);
  return text;
}
