#include "common/common.h"

#include <tebosdk/disk.h>

#include "common/tmp_files.h"

// The task that erases disks keeps a line for each: its device path, '=' and the process at work.
static constexpr char kErasing[] = "/tmp/diskerasingpid";

static bool IsAlive(std::string_view process) {
  const auto pid = ParseNumber<pid_t>(process);
  return pid && TLIBCProcAlive(*pid);
}

int TLIBDiskIsSecureErasing(const char *path) {
  if (INVALID(!path)) return 0;
  const AsRoot root;
  return IsAlive(OwnKeyValue(kErasing, path).value_or(""));
}

int TLIBDiskSecureEraseNumGet() {
  const AsRoot root;
  const auto text = ReadFile(kErasing);
  if (text && !IsOwnFile(kErasing)) return 0;  // anybody may make files there
  if (!text) return errno == ENOENT ? 0 : RECORD(kErrOpen);
  int count = 0;
  for (const std::string_view line : Split(*text, "\n")) {
    const size_t end = line.find('=');
    if (end != std::string_view::npos && IsAlive(line.substr(end + 1))) count++;
  }
  return count;
}
