#include "common/common.h"

#include <tebosdk/time.h>

int TEBONTPConfCreate() {
  constexpr char kFolder[] = "/usr/tebo/etc/services.d";
  const std::string path = Format("%s/%s", kFolder, "tebo_ntp.sc");
  if (mkdir(kFolder, 0777) != 0 && errno != EEXIST) return FAIL(kErrOpen, "failed to mkdir %s", kFolder);
  if (TLIBCFileExist(path.c_str())) return 0;
  StringHash section;
  section.Set("port_forward", "\"yes\"");
  section.Set("desc", "\"NTP\"");
  section.Set("desc_key", "\"time:ntp_service\"");
  section.Set("title", "\"NTP\"");
  section.Set("dst.ports", "\"123/udp\"");
  if (TLIBCFileAddSection(path.c_str(), "ntp", section.get, nullptr) < 0)
    return FAILED("set section fail! (%s, %s)\n", "tebo_ntp.sc", strerror(errno));
  return 0;
}
