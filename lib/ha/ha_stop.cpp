#include "common/common.h"

#include <tebosdk/ha.h>

int TEBOHAStop() { return TEBOHAIsRunning() ? Run({"/usr/tebo/teboha/etc.defaults/rc.ha", "stop"}) : -1; }
