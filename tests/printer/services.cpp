#include <signal.h>
#include <tebosdk/printer.h>

#include "tests/printer/print_server.h"

TEST("the account of the print service is stored as a secret") {
  Shell("mkdir -p /usr/tebo/etc; touch " + std::string(kSettingsOfPrinters));
  PRINTER_GOOGLE_INFO account{}, read;
  EQUAL(TEBOPrinterGoogleInfoGet(&read), -1);
  CopyText(account.account, sizeof account.account, "joe");
  EQUAL(TEBOPrinterGoogleInfoSet(&account), -1);  // no secret
  const std::string token(255, 't'), password = "pass \"word\" = 1";
  CopyText(account.refreshToken, sizeof account.refreshToken, token);
  EQUAL(TEBOPrinterGoogleInfoSet(&account), 0);
  EQUAL(TEBOPrinterGoogleInfoGet(&read), 0);
  EQUAL(Format("%s|%s|%s", read.account, read.password, read.refreshToken), "joe||" + token);
  CopyText(account.password, sizeof account.password, password);
  EQUAL(TEBOPrinterGoogleInfoSet(&account), 0);
  EQUAL(TEBOPrinterGoogleInfoGet(&read), 0);
  EQUAL(Format("%s|%s|%s", read.account, read.password, read.refreshToken), "joe|" + password + "|");
  *account.password = '\0';
  EQUAL(TEBOPrinterGoogleInfoSet(&account), 0);
  EQUAL(TEBOPrinterGoogleInfoGet(&read), 0);
  EQUAL(read.refreshToken, token);
  const std::string text = Text(kSettingsOfPrinters);
  CHECK(text.find("ttt") == std::string::npos && text.find("pass") == std::string::npos);
  EQUAL(Shell(Format("stat -c %%a %s", kSettingsOfPrinters)), "600\n");
}

TEST("AppleTalk prints when it is there and the printer speaks PostScript") {
  Put(kSettingsOfPrinters, "[a]\n\tstring id = CMD:PCL;\n[b]\n\tstring id = CMD:POSTSCRIPT;\n");
  Put("/usr/tebo/sbin/papd", "#!/bin/sh\necho \"$@\" >> /tmp/started\n");
  TEBOStartupPapd("a");
  EQUAL(access("/tmp/start_papd", F_OK), -1);
  Put("/etc/victim", "x");
  Shell("ln -s /etc/victim /tmp/start_papd");
  TEBOStartupPapd("b");
  EQUAL(Shell("stat -c %F%s /tmp/start_papd; cat /etc/victim"), "regular empty file0\nx");
  EQUAL(access("/tmp/started", F_OK), -1);
  Put("/var/run/atalkd.pid", std::to_string(getpid()));
  Put("/var/tmp/startapple", "");
  Shell("(sleep 1; rm /var/tmp/startapple) > /dev/null 2>&1 &");
  TEBOStartupPapd("b");
  EQUAL(access("/var/tmp/startapple", F_OK), -1);
  EQUAL(Text("/tmp/started"), "-f /usr/tebo/etc/papd.conf -p /usr/tebo/etc/printcap\n");
}

TEST("who waits for a printer that is shared as a USB device is told, with this system's jobs by name") {
  const struct {
    const char *stored, *told;
  } cases[] = {{"joe", "joe"}, {"lp(1234567) ann(7)", "lp(CUPS Jobs) ann(7)"}, {"lp(12", "lp(12"}};
  for (const auto &each : cases) {
    Put("/tmp/usbip_a", Format("QUEUE=\"%s\"\n", each.stored));
    char queue[64];
    EQUAL(TEBOPrinterQueueGet("a", queue, sizeof queue), 0);
    EQUAL(queue, each.told);
  }
  static volatile sig_atomic_t told = 0;
  signal(SIGUSR2, [](int) { told = 1; });
  Put("/var/run/usbipd.pid", std::to_string(getpid()));
  EQUAL(TEBOPrinterMFPDaemonSocketClose(), 0);
  EQUAL(static_cast<int>(told), 1);
}
