// The mounted volumes with their sizes and file systems against findmnt and df. It runs in a throw-away copy.
#include <sys/mount.h>
#include <tebosdk/volume.h>

#include "bench/measure.h"

namespace {

// Mounts small tmpfs volumes, lists them in the volume table, and compares the library's
// enumeration with findmnt and df. Volumes stay mounted between rounds: the first mounts number 1,
// the second adds 2 to 100. The library's answer is checked for its count and size, the tools only
// for exit status 0.
void MountVolumes(int from, int to) {
  mkdir("/run/tebostorage", 0755);
  // Read before O_TRUNC empties the file below, so the rows of the earlier round are written back.
  std::string table = ReadFile("/run/tebostorage/volumetab").value_or("");
  for (int number = from; number <= to; number++) {
    const std::string path = Format("/volume%d", number);
    mkdir(path.c_str(), 0755);
    Require(mount("volume", path.c_str(), "tmpfs", 0, "size=1M") == 0, "mount");
    table += Format("/dev/md%d %s normal not-building loc-internal cnr-internal\n", number, path.c_str());
  }
  const Fd file = Open("/run/tebostorage/volumetab", O_WRONLY | O_CREAT | O_TRUNC);
  Require(WriteAll(file.Get(), table), "volume table");
}

}  // namespace

int main() {
  int mounted = 0;
  for (const int count : {1, 100}) {
    MountVolumes(mounted + 1, count);
    mounted = count;
    const auto ours = [count](int) {
      MOUNT_VOL_INFO *volumes = TEBOMountVolInfoEnum(0, 1);
      // The count is tested first, so total is read only from a list of the expected length. 1 <<
      // 20 is 1048576 bytes, the mount's size=1M.
      const bool isComplete = TEBOMountVolInfoCount(volumes, nullptr) == count && volumes->total == 1 << 20;
      TEBOMountVolInfoFree(volumes);
      return isComplete;
    };
    const std::string what = Format("list of %d volumes", count);
    Compare(99, what.c_str(), "findmnt -J", ours, [](int) {
      return TLIBCExec("/bin/findmnt", "-J", "-b", "-o", "TARGET,SOURCE,FSTYPE,SIZE,AVAIL", nullptr) == 0;
    });
    Compare(99, what.c_str(), "df", ours, [](int) { return TLIBCExec("/bin/df", nullptr) == 0; });
  }
}
