#include "common/common.h"

#include <tebosdk/sysevent.h>

int TEBOFTPDefaultPassivePortGet(int range[2]) {
  if (INVALID(!range)) return -1;
  const int model = TLIBCMaxConnectionGet(), connections = model < 1 ? 32 : model;
  range[0] = 55536;
  range[1] = std::min(55535 + 2 * std::max(connections / 32, 1), 55664);
  return 0;
}
