/*
 * Only the presence of this file counts; its content isn't read.
 */
#include "common/common.h"

#include <tebosdk/ha.h>

int TEBOHAIsSafemode() {
  const AsRoot root;
  return TLIBCFileExist("/var/lib/ha/ha.safemode.info");
}
