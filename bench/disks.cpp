// Temperature and attributes of 24 disks against "smartctl -A" of each. It runs in the emulated machine.
#include <tebocore.h>
#include <tebosdk/smart.h>

#include "bench/measure.h"

int main() {
  constexpr int kDisks = 24;  // two that are there, in turn
  const auto path = [](int disk) { return disk % 2 ? "/dev/sdb" : "/dev/sda"; };
  Compare(
      9, "attributes of 24 disks", "smartctl -A",
      [&](int) {
        for (int disk = 0; disk < kDisks; disk++) {
          uint8_t values[512], thresholds[512];
          if (SmartDataRead(path(disk), values, thresholds) < 0 || SmartAirflowTempGet(values) < 0) return false;
        }
        return true;
      },
      [&](int) {
        for (int disk = 0; disk < kDisks; disk++)
          if (TLIBCExec("/usr/sbin/smartctl", "-A", path(disk), nullptr) < 0) return false;
        return true;
      });
}
