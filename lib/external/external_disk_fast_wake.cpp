#include "common/common.h"

#include <tebosdk/external.h>

int TEBODiskFastWake() {
  const AsRoot root;
  const auto arrays = Glob("/sys/block/md?/md/active");
  if (!arrays || arrays->empty()) return -1;
  for (const std::string &path : *arrays) {
    const Fd active = Open(path.c_str(), O_WRONLY);
    if (!active)
      LOG(LOG_ERR, "open %s failed", path.c_str());
    else if (!WriteAll(active.Get(), "1"))
      LOG(LOG_ERR, "write 1 to %s failed", path.c_str());
  }
  return 0;
}
