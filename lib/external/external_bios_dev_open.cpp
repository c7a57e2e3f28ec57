#include "common/common.h"

#include <tebosdk/external.h>

int OpenBiosDev() { return Open("/dev/tebobios", O_RDWR).Release(); }
