#include "common/common.h"

#include <sys/ioctl.h>
#include <tebosdk/ebox.h>
#include <tebosdk/external.h>

int SupportEBox() {
  const AsRoot root;
  static bool supported;
  if (supported) return 1;
  const KeepRecord keep;  // a machine without the device is no failure
  const Fd bios(OpenBiosDev());
  int32_t kind = 0;
  if (bios && ioctl(bios.Get(), _IOR('K', 41, int32_t), &kind) >= 0) supported = kind != 0 && kind != 3;
  return supported;
}
