#include "common/common.h"

#include <tebosdk/hardware.h>

int OpenBiosDev() { return Open("/dev/tebobios", O_RDWR).Release(); }
