// The kernel's tables of TCP and UDP sockets.
#pragma once

#include <tebosdk/error.h>

#include <string>
#include <string_view>

#include "base/system.h"
#include "common/failure.h"

struct SocketEntry {
  int port;               // our own
  std::string_view peer;  // for SocketAddress
  std::string_view state;
  uint64_t inode;
};
inline constexpr std::string_view kListening = "0A", kEstablished = "01";

// An address as the tables have it: words of four bytes, each a number of this machine.
std::string SocketAddress(std::string_view digits);

// Calls use(entry) for each line of a table, such as /proc/net/tcp; false, recorded, when it can't be read.
template <class Use>
bool ForEachSocket(const char *path, const Use &use, Place caller = Here()) {
  const auto table = ReadFile(path);
  if (!table) return FAIL_AT(caller, kErrOpen, "Fail to open [%s], errno=[%d/%m]", path, errno), false;
  for (const std::string_view line : Split(std::string_view(*table), "\n")) {
    const auto fields = Split(line);  // "0: 0100007F:0016 00000000:0000 0A ..."; the head has no such port
    const auto port = fields.size() < 10 ? std::nullopt : ParseNumber(fields[1].substr(fields[1].find(':') + 1), 16);
    if (port)
      use(SocketEntry{*port, fields[2].substr(0, fields[2].find(':')), fields[3],
                      ParseNumber<uint64_t>(fields[9]).value_or(0)});
  }
  return true;
}
