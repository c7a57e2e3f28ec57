/*
 * Runs the package's own script to stop it, but only while it answers that it runs; otherwise the
 * result is -1.
 */
#include "common/common.h"

#include <tebosdk/ha.h>

int TEBOHAStop() {
  const AsRoot root;
  return TEBOHAIsRunning() ? Run({"/usr/tebo/teboha/etc.defaults/rc.ha", "stop"}) : -1;
}
