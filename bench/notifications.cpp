// How long a program that tells of an event is held up, while no way of telling answers. It writes settings: run it in a copy
// of the machine.
#include <netinet/in.h>
#include <sys/socket.h>
#include <tebosdk/sysnotify.h>

#include "bench/measure.h"

namespace {

void Write(const std::string &path, const std::string &text) {
  const Fd file = Open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC);
  Require(file && WriteAll(file.Get(), text), path.c_str());
}

}  // namespace

int main() {
  Require(system("mkdir -p /usr/tebo/etc/notification /usr/tebo/teboman/webman/texts/enu") == 0, "mkdir");
  std::string texts;  // as many as a system has
  for (int i = 0; i < 300; i++) texts += Format("[Event%d]\nSubject: %%DISK%% has failed\n\n%0500d\n", i, 0);
  Write("/usr/tebo/teboman/webman/texts/enu/mails", texts);
  Write("/etc/teboinfo.conf", "smtp_mail_enabled=\"yes\"\n");
  Write("/usr/tebo/etc/notification/notification_filter.settings", "Event299=\"mail,sms,mobile\"\n");
  Write("/usr/tebo/etc/tebosmtp.conf", "eventsmtp=\"127.0.0.1\"\neventport=\"26\"\neventmail1=\"a@b\"\n");
  const Fd silent(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address = {};
  address.sin_family = AF_INET, address.sin_port = htons(26), address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  Require(
      bind(silent.Get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 && listen(silent.Get(), 99) == 0,
      "listen");

  const std::string memory(size_t{1} << 20, 'x');  // which a back-end has, too
  PTLIBSZHASH values = TLIBCSzHashAlloc(1);
  Require(TLIBCSzHashSetValue(&values, "%DISK%", "Disk 1") >= 0, "values");
  PrintHeading();
  Compare(
      51, "tell of a failed disk", "curl &",
      [&](int) { return TEBOSysNotifySendNotifiction("Event299", &values) == 0; },
      [](int) { return system("curl -s -m 60 smtp://127.0.0.1:26 > /dev/null 2>&1 &") == 0; });
  TLIBCSzHashFree(values);
}
