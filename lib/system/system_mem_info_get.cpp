#include "common/common.h"

#include <sys/sysinfo.h>
#include <tebosdk/system.h>

int TEBOSysMemInfoGet(TEBO_MEM_INFO *info) {
  const AsRoot root;
  if (!info) return FAIL(kErrBadParameter, "Bad parameters");
  const auto text = ReadFile("/proc/meminfo");
  if (!text) return FAIL(kErrOpen, "Fail to read meminfo");
  const struct {
    const char *format;
    unsigned long *value;
  } fields[] = {{"MemTotal: %lu", &info->total},
                {"MemFree: %lu", &info->free},
                {"Buffers: %lu", &info->buffers},
                {"Cached: %lu", &info->cached}};
  for (std::string_view line : Split(*text, "\n"))
    for (const auto &field : fields) sscanf(std::string(line).c_str(), field.format, field.value);
  return 0;
}

uint64_t TLIBSystemPhysMemSizeGet() {
  const AsRoot root;
  const std::string command = ReadFirstLine("/proc/cmdline").value_or("");
  const size_t told = command.find("phys_memsize=");
  unsigned int megabytes;
  if (told != std::string::npos && sscanf(command.c_str() + told, "phys_memsize=%u", &megabytes) == 1)
    return static_cast<uint64_t>(megabytes) << 10;
  // What the kernel keeps for itself is missing from its total: round up to what is sold.
  struct sysinfo system;
  if (sysinfo(&system) != 0) return 0;
  constexpr uint64_t kMegabyte = 1 << 20, kGigabyte = 1 << 30;
  const uint64_t total = static_cast<uint64_t>(system.totalram) * system.mem_unit;
  const uint64_t step = total <= kGigabyte ? 64 * kMegabyte : kGigabyte;
  return (total / step + 1) * step >> 10;
}
