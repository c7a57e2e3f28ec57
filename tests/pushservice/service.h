// An appliance that knows its push service, at https://push.test/, and the requests that this gets.
#pragma once

#include <tebosdk/pushservice.h>

#include "tests/servers.h"

inline void StartPushService(const char *answers, const char *settings = "") {
  MakeCertificate();
  TrustCertificate();
  Shell("mount -t tmpfs kernel /proc/sys/kernel; hostname store1.home.test");
  Put("/proc/sys/kernel/tebo_serial", "1230ABC000001234567\n");
  Put("/proc/sys/kernel/tebo_mac_address1", "021A0BC3004D\n");
  Put("/etc.defaults/teboinfo.conf",
      "pushservice_server=\"https://push.test/\"\nunique=\"box\"\nupnpmodelname=\"Box\"\n");
  Put("/etc.defaults/VERSION", "buildnumber=\"7\"\n");
  Put("/etc/teboinfo.conf", std::string("unique=\"box\"\nmaillang=\"ger\"\n") + settings);
  Put("/usr/tebo/sbin/tebocloudserviceauth", "#!/bin/sh\necho \"$*\" >> /tmp/auth\necho key\n");
  StartWebServer(answers);
}

inline std::string PushRequest(int number) { return Text(Format("/tmp/requests/%d", number)); }
inline std::string PushPage(int number) {
  const std::string text = PushRequest(number);
  return text.substr(0, text.find(" HTTP"));
}
inline std::string PushBody(int number) {
  const std::string text = PushRequest(number);
  return text.substr(text.find("\n\n") + 2);
}
inline bool IsSent(int number) { return access(Format("/tmp/requests/%d", number).c_str(), F_OK) == 0; }
