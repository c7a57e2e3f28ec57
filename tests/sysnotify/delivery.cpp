#include <netinet/in.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <tebosdk/mail.h>
#include <tebosdk/sms.h>
#include <tebosdk/sysnotify.h>

#include "tests/pushservice/service.h"

namespace {

constexpr char kFilter[] = "/usr/tebo/etc/notification/notification_filter.settings";
constexpr char kMailSettings[] = "/usr/tebo/etc/tebosmtp.conf", kSmsSettings[] = "/usr/tebo/etc/tebosms.conf";

constexpr char kPaired[] =
    "smtp_mail_enabled=\"yes\"\npushservice_mobile_enabled=\"yes\"\npushservice_sbtoken=\"T\"\n"
    "pushservice_sbserial=\"1230ABC000001234567\"\npushservice_sb_info_updated=\"yes\"\n";

// An appliance that speaks German, with all ways switched on: mail.test, sms.test and push.test.
void SetUp() {
  StartPushService("200 {\"success\":true,\"interval\":0}\n", kPaired);
  StartMailServer();
  Put(kFilter, "DiskFailed=\"mail,sms,mobile\"\n");
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[DiskFailed]\nSubject: %WHAT% has failed\n\nDear user,\n");
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[DiskFailed]\nSubject: %WHAT% ist ausgefallen\n\nHallo,\n");
  Put("/usr/tebo/teboman/webman/texts/enu/strings", "[disk]\none=\"Disk 1\"\n");
  Put("/usr/tebo/teboman/webman/texts/ger/strings", "[disk]\none=\"Platte 1\"\n");
  Shell("mkdir -p /usr/tebo/bin && ln -s /usr/bin/wget /usr/tebo/bin");
  char server[] = "mail.test", user[] = "nas", password[] = "se:cret", recipient[] = "joe@home.test";
  TEBOMAIL mail = {};
  mail.server = server, mail.user = user, mail.password = password, mail.mail1 = recipient;
  mail.port = 465, mail.auth = 1, mail.ssl = 1;
  EQUAL(TEBOMailSet(&mail), 0);
  Put(kSmsSettings,
      "[tebosms]\nsms_enable=yes\nserver=Any\nuser=u\npasswd=\nphone1code=49\nphone1num=1\nphone2code=\nphone2num=\n"
      "interval=0\n[Any]\nport=443\nurl=x\nsepchar=+\nneedssl=yes\n"
      "template=https://sms.test/?to=@@PHONE@@&text=@@TEXT@@\n");
}

void Notify() {
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%WHAT%", "pxm:disk:one");
  EQUAL(seteuid(1000), 0);  // a program that acts for a user
  const int sent = TEBOSysNotifySendNotifiction("DiskFailed", &values);
  EQUAL(seteuid(0), 0);
  EQUAL(sent, 0);
  TLIBCSzHashFree(values);
}

bool HasMail(int number, const std::string &subject) {
  const std::string path = Format("/tmp/mails/%d", number);
  return Appears(path) && Text(path).find(Shell("printf '" + subject + "' | base64 -w0")) != std::string::npos;
}

// How many requests have a text in them, once there are so many requests in all.
int CountRequests(int all, const std::string &text) {
  CHECK(Appears(Format("/tmp/requests/%d", all)));
  return std::stoi(Shell("cat /tmp/requests/* | grep -cF '" + text + "' || true"));
}

// Reads the output of a program that notifies, to its end. What it leaves behind lives on without its group and folder.
void NotifyFromProgram() {
  int ends[2];
  CHECK(pipe(ends) == 0);
  const pid_t program = fork();
  if (program == 0) {
    if (setpgid(0, 0) != 0 || chdir("/mnt") != 0) _exit(1);
    dup2(ends[1], STDOUT_FILENO);
    Notify();
    _exit(0);
  }
  close(ends[1]);
  CHECK(ReadAll(ends[0]));
  close(ends[0]);
  int status;
  CHECK(waitpid(program, &status, 0) == program && status == 0);
  kill(-program, SIGKILL);
}

}  // namespace

TEST("a dying disk is heard of by mail, message and push service, in the language of each") {
  SetUp();
  Notify();
  CHECK(HasMail(1, "Platte 1 ist ausgefallen"));
  EQUAL(CountRequests(2, "GET /?to=%2B491&text=Disk+1+has+failed"), 1);
  EQUAL(CountRequests(2, "Platte+1+ist+ausgefallen"), 1);
  EQUAL(TEBOSysNotifySetNotificationContent("DiskFailed", "Hilfe", "%WHAT%"), 0);
  Notify();
  CHECK(HasMail(2, "Hilfe"));
  EQUAL(CountRequests(4, "text=Hilfe"), 1);
  EQUAL(CountRequests(4, "%22Hilfe%22"), 1);
}

TEST("who is told of an event is in the settings, unless its caller says it, or the central management tells them") {
  StartPushService("200 {\"interval\":0}\n", kPaired);
  Shell("echo 'pushservice_mail_enabled=\"yes\"' >> /etc/teboinfo.conf");
  Put(kFilter, "DiskFailed=\"mobile\"\n");
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[DiskFailed]\nSubject: x\n");
  Put("/usr/tebo/bin/tebonclient_send", "#!/bin/sh\necho \"$1\" >> /tmp/told\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  EQUAL(TEBOSysNotifySendNotifictionEx("DiskFailed", nullptr, 1), 0);
  CHECK(PushBody(1).find("target_filter=mobile&") != std::string::npos);
  TLIBCSzHashSetValue(&values, "FILTER_SETTING", "mail");
  EQUAL(TEBOSysNotifySendNotifictionEx("DiskFailed", &values, 1), 0);
  CHECK(PushBody(2).find("target_filter=%2Cmail&") != std::string::npos);
  EQUAL(access("/tmp/told", F_OK), -1);
  Shell("printf 'notification_krl_enable=yes\\njoin_pxm_krl=yes\\npxm_krl_self_join=yes\\n' >> /etc/teboinfo.conf");
  EQUAL(TEBOSysNotifySendNotifictionEx("DiskFailed", nullptr, 1), 0);
  EQUAL(Text("/tmp/told"), "tag=DiskFailed\n");
  CHECK(!IsSent(3));
  TLIBCSzHashFree(values);
}

TEST("one way that hangs, refuses or has no settings holds up neither the others nor the caller") {
  SetUp();
  constexpr char kSms[] = "GET /?to=%2B491&text=Disk+1+has+failed", kPush[] = "POST /event.php";
  const Fd silent(socket(AF_INET, SOCK_STREAM, 0));  // takes connections, but says nothing
  sockaddr_in address = {};
  address.sin_family = AF_INET, address.sin_port = htons(26), address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  CHECK(bind(silent.Get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
        listen(silent.Get(), 9) == 0);
  const std::string mail = Text(kMailSettings), sms = Text(kSmsSettings);
  Shell("sed -i s/465/26/ " + std::string(kMailSettings));
  Shell("mount -t tmpfs volume /mnt");
  NotifyFromProgram();
  const Fd waiting(accept(silent.Get(), nullptr, nullptr));
  Shell("umount /mnt");
  char none;
  CHECK(recv(waiting.Get(), &none, 1, MSG_DONTWAIT) < 0 && errno == EAGAIN);  // the program has ended, not the mail
  EQUAL(CountRequests(2, kSms), 1);
  EQUAL(CountRequests(2, kPush), 1);
  Shell("rm " + std::string(kMailSettings));  // and there are no defaults
  Notify();
  EQUAL(CountRequests(4, kSms), 2);
  EQUAL(CountRequests(4, kPush), 2);

  Put(kMailSettings, mail);
  Put("/tmp/answers.sms.test", "hang\n");
  Put("/tmp/answers.push.test", "drop\n");
  Notify();
  CHECK(HasMail(1, "Platte 1 ist ausgefallen"));
  EQUAL(CountRequests(6, kSms), 3);
  EQUAL(CountRequests(6, kPush), 3);
  Shell("rm " + std::string(kSmsSettings) + " " + kFilter);  // nobody knows who is to be told
  Notify();
  CHECK(HasMail(2, "Platte 1 ist ausgefallen"));
  EQUAL(CountRequests(7, kPush), 4);
  EQUAL(access("/tmp/requests/8", F_OK), -1);
}

TEST("an alert arrives though texts, settings and tools are not as they should be") {
  SetUp();
  Shell("sed -i 's/ger/fre/; s/.*_info_updated.*//' /etc/teboinfo.conf");  // French has no texts
  Shell(
      "printf 'ddns_update=yes\nnotification_krl_enable=yes\njoin_pxm_krl=yes\npxm_krl_self_join=yes\n' >> "
      "/etc/teboinfo.conf; mount --bind /etc/teboinfo.conf /etc/teboinfo.conf");  // now nobody can replace it
  Put("/usr/tebo/bin/tebonclient_send", "#!/bin/sh\nexit 1\n");
  Put("/usr/tebo/sbin/teboddnsinfo", "#!/bin/sh\nsleep 1000\n");
  Put(kFilter, "Fan=\"mail\"\nDiskFai");
  Shell("echo 'eventmail2=\"no address\"' >> " + std::string(kMailSettings));
  setenv("smtps_proxy", "http://127.0.0.1:1", 1);
  Notify();
  CHECK(HasMail(1, "Disk 1 has failed"));
  unsetenv("smtps_proxy");
  EQUAL(CountRequests(3, "GET /?to=%2B491&text=Disk+1+has+failed"), 1);
  EQUAL(CountRequests(3, "POST /event.php"), 1);
  // The rest of the line is lost, and the caller has used up all descriptors.
  Put(kFilter, "Fan=\"mail\"\nDiskFailed=\"mobi");
  rlimit limit;
  EQUAL(getrlimit(RLIMIT_NOFILE, &limit), 0);
  limit.rlim_cur = 64;
  EQUAL(setrlimit(RLIMIT_NOFILE, &limit), 0);
  std::vector<Fd> all;
  while (all.empty() || all.back()) all.push_back(Open("/dev/null", O_RDONLY));
  Notify();
  all.clear();
  CHECK(HasMail(2, "Disk 1 has failed"));
}
