// The controllers that the last join found.
#include "common/common.h"

#include "common/directory/domain_tools.h"
#include "wins/wins_internal.h"

int TLIBWinIGetPDCIP(char *address) {
  if (INVALID(!address)) return -1;
  *address = '\0';
  constexpr size_t kSize = 16;
  const AsRoot root;
  const auto text = ReadFile(kControllerFile);
  if (!text) return RECORD(kErrOpen);
  const std::string_view found = Trim(std::string_view(*text).substr(0, text->find_first_of(":\r\n")));
  if (found.empty()) return RECORD(kErrRead);
  return found.size() < kSize ? (CopyText(address, kSize, found), 1) : RECORD(kErrHostDown);
}

int TEBOWinIGetKDCIP(char *addresses, int size) {
  if (INVALID(!addresses || size <= 0)) return -1;
  *addresses = '\0';
  const AsRoot root;
  const auto text = ReadFile(kControllersFile);
  if (!text) return FAIL(kErrOpen, "open %s failed, errno=%m", kControllersFile);
  std::string joined;
  for (const std::string_view line : Split(std::string_view(*text), "\r\n")) {
    if (joined.size() + line.size() + 2 > static_cast<size_t>(size)) break;
    joined.append(joined.empty() ? "" : ",").append(line);
  }
  CopyText(addresses, static_cast<size_t>(size), joined);
  return text->empty() ? RECORD(kErrRead) : 1;
}
