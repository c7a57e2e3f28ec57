#include "common/common.h"

#include <tebosdk/external.h>

int OpenBiosDev() {
  const AsRoot root;
  return Open("/dev/tebobios", O_RDWR).Release();
}
