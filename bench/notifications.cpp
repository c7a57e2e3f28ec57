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

  const std::string memory(size_t{16} << 20, 'x');  // which a back-end has, too
  PTLIBSZHASH values = TLIBCSzHashAlloc(1);
  Require(TLIBCSzHashSetValue(&values, "%DISK%", "Disk 1") >= 0, "values");
  std::vector<double> times;
  for (int round = 0; round < 51; round++) {
    const double start = Now();
    Require(TEBOSysNotifySendNotifiction("Event299", &values) == 0, "notification");
    times.push_back(Now() - start);
    usleep(100000);  // events are rare: the processes that it has begun are at rest by then
  }
  constexpr double kMost = 5;
  const double held = Median(times);
  PrintHeading();
  printf("%-28s %8.3f ms   %-16s %8.3f ms %7.1f x\n", "tell of a failed disk", held, "allowed", kMost, kMost / held);
  TLIBCSzHashFree(values);
}
