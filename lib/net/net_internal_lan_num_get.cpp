#include "common/common.h"

#include <tebosdk/net.h>

int TEBONetInternalLanNumGet() {
  const AsRoot root;
  const auto kernel = ParseNumber(ReadFirstLine("/proc/sys/kernel/tebo_internal_netif_num").value_or(""));
  if (kernel.value_or(0) > 0) return *kernel;
  return ParseNumber(KeyValue(kDefaults, "maxlanport").value_or("")).value_or(1);
}
