#include "common/common.h"

#include <tebosdk/swap.h>
#include <tebosdk/system.h>

#include "common/fields.h"
#include "volume/volume_external.h"

// A machine that goes on with swapped pages on a disk that is gone would crash at some later time: better now, in order.
static void Reboot() { TLIBSysInit(1); }

void TakeSwapOff(const std::string &volume) {
  const std::string file = volume + "/@sharebin/@tmp/swapfile", swaps = ReadFile("/proc/swaps").value_or("");
  bool isUsed = false;
  for (const std::string_view line : Fields(swaps, '\n')) {
    if (line.find("/proc/invalidfile") != std::string_view::npos) {
      LOG(LOG_ERR, "Invalid swapfile existed");
      return Reboot();
    }
    isUsed = isUsed || line.substr(0, line.find_first_of(" \t")) == file;
  }
  if (!isUsed || Run({"/sbin/swapoff", file}) == 0) return;
  LOG(LOG_ERR, "Failed to swapoff [%s]", file.c_str());
  Reboot();
}

void PutSwapElsewhere() {
  constexpr char kEjectButton[] = "/tmp/NORMAL_EJECT", kSwapAction[] = "/usr/tebo/bin/swapaction";
  if (access(kEjectButton, F_OK) == 0) return LOG(LOG_INFO, "Eject Button is pressed. No need to switch swap.");
  if (TLIBCBlProcessIsAlive("swapaction") > 0 || TEBOIsSwapEnable("swapfile") == 1) return;
  if (TLIBCProcForkChildNoWait() != 0) return;
  TLIBCFileCloseLock();
  if (Run({kSwapAction, "on"}) != 0) LOG(LOG_ERR, "Fail to swap on");
  _exit(0);
}
