#include "common/common.h"

#include <tebosdk/serviceport.h>
#include <tebosdk/time.h>

int TEBONTPConfCreate() {
  const AsRoot root;
  TEBO_SERVICE_CONF_SET_INFO change = {.restart = 2,
                                       .targets = SERVICE_PORT_TELL_RELAY,
                                       .operation = SERVICE_PORT_ADD,
                                       .updates = SERVICE_PORT_FILE,
                                       .file = "tebo_ntp.sc",
                                       .section = "time",
                                       .folder = SERVICE_PORT_SYSTEM};
  if (TLIBCFileExist("/usr/tebo/etc/services.d/tebo_ntp.sc")) return 0;
  TEBO_SERVICE_CONF_PORT port = {.direction = SERVICE_PORT_DESTINATION, .protocol = SERVICE_PORT_UDP, .begin = 123};
  const TEBO_SERVICE_CONF_SECTION section = {.name = "ntp",
                                             .title = "NTP",
                                             .descSection = "time",
                                             .descKey = "ntp_service",
                                             .desc = "NTP",
                                             .portForward = 1,
                                             .dstPorts = &port};
  return TLIBServiceConfSectionSet(&change, &section) < 0 ? FAILED("set section fail! (%s)", change.file) : 0;
}
