// All facts of all arrays against "mdadm --detail" of each. It runs in the emulated machine.
#include <tebosdk/raid.h>

#include "bench/measure.h"

int main() {
  RAID_LIST *list = nullptr;
  const int count = RAIDInfoEnum(&list);
  std::vector<std::string> paths;
  for (const RAID_LIST *node = list; node; node = node->next) paths.emplace_back(node->info->path);
  RAIDListFree(list);
  Require(count > 0, "no arrays");

  Compare(
      9, Format("facts of %d arrays", count).c_str(), "mdadm --detail",
      [count](int) {
        RAID_LIST *arrays = nullptr;
        const bool success = RAIDInfoEnum(&arrays) == count;
        RAIDListFree(arrays);
        return success;
      },
      [&paths](int) {
        return std::all_of(paths.begin(), paths.end(), [](const std::string &path) {
          return TLIBCExec("/sbin/mdadm", "--detail", path.c_str(), nullptr) == 0;
        });
      });
}
