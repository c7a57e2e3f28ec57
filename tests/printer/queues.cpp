#include <sys/wait.h>
#include <tebosdk/printer.h>

#include "tests/caller.h"
#include "tests/printer/print_server.h"

namespace {

constexpr char kOne[] = "04b8:0001:S1", kTwo[] = "04b8:0001:S 12/%";

// A print server whose USB printers are the file kPage: who prints where, and the page.
void PrepareUsbPrinters() {
  PreparePrintServer();
  Put("/usr/lib/cups/backend/usb",
      "#!/bin/sh\n[ $# != 0 ] || exit 0\n{ echo \"$DEVICE_URI $2 $3\"; cat \"${6:--}\"; } > /tmp/part\n"
      "mv /tmp/part /tmp/page\n");
  Shell("chmod 700 /usr/lib/cups/backend/usb");
}

}  // namespace

TEST("each USB printer has a queue of its own, which prints once it is enabled") {
  CallAsItself();
  PrepareUsbPrinters();
  Put(kSettingsOfPrinters,
      Format(
          "[%s]\n\tmode = lpr\n\tusblp string id = CMD:PCL;\n[%s]\n\tcups printer name = usbprinter1\n[new]\n\ta = b\n",
          kOne, kTwo));
  // Two at once start one print server.
  const pid_t adder = fork();
  if (adder == 0) _exit(TEBOPrinterCupsAdd(kOne, nullptr) == 0 ? 0 : 1);
  NP_CONF office{};
  CopyText(office.backend, sizeof office.backend, "socket");
  CopyText(office.address, sizeof office.address, "127.0.0.1");
  CopyText(office.queue, sizeof office.queue, "office");
  EQUAL(TEBOPrinterNetCupsAdd(&office, nullptr), 0);
  int status;
  waitpid(adder, &status, 0);
  EQUAL(status, 0);
  Shell("for i in $(seq 50); do [ $(pgrep -xc cupsd) != 1 ] || exit 0; sleep 0.1; done; exit 1");
  EQUAL(TEBOPrinterCupsRmByName("office"), 0);
  EQUAL(TEBOPrinterCupsAdd(kTwo, nullptr), 0);
  // Also when its settings are lost, each keeps its own.
  Put(kSettingsOfPrinters, "[new]\n\ta = b\n[old]\n\tcups printer name = usbprinter1\n");
  for (const char *printer : {kTwo, kOne}) EQUAL(TEBOPrinterCupsAdd(printer, nullptr), 0);
  EQUAL(TEBOPrinterCupsRm("old"), -1);  // another one has it now
  EQUAL(TEBOPrinterCupsAdd("new", nullptr), -1);
  EQUAL(ListQueues(),
        "usbprinter: usb:/dev/usb/04b8:0001:S1\nusbprinter1: usb:/dev/usb/04b8:0001:S1\n"
        "usbprinter2: usb:/dev/usb/04b8:0001:S%2012/%25\n");
  EQUAL(Shell("LC_ALL=C lpstat -p | grep -c disabled"), "3\n");
  char text[64];
  EQUAL(TEBOPrinterCupsNameGet(kTwo, text, sizeof text), 0);
  EQUAL(text, "usbprinter2");
  EQUAL(TEBOPrinterCupsNameToPrinterId("usbprinter2", text, sizeof text), 1);
  EQUAL(text, kTwo);
  EQUAL(TEBOPrinterCupsNameToPrinterId("usbprinter3", text, sizeof text), 0);
  EQUAL(TEBOPrinterCupsNameCheck(kOne, "usbprinter1"), 1);
  EQUAL(TEBOPrinterCupsNameCheck("04b8:0001:S", "usbprinter1"), 2);
  EQUAL(TEBOPrinterCupsNameCheck(kOne, "usbprinter3"), 0);

  Put("/tmp/file", "a page\n");
  constexpr char kTitle[] = "A title;\nof `more` than \"thirty\" ünd one letters",
                 kPrinted[] = "A title; of `more` than \"thirty\" ünd one letters";
  EQUAL(TEBOPrinterCupsPrintFile(kOne, "/tmp/file", kTitle, 2), 0);
  EQUAL(access("/tmp/file", F_OK), 0);
  EQUAL(access(kPage, F_OK), -1);
  const pid_t waiter = fork();
  if (waiter == 0) _exit(TEBOPrinterCupsJobWaitComplete(kOne, kTitle) == 0 && access(kPage, F_OK) == 0 ? 0 : 1);
  Shell("sleep 1.5");
  EQUAL(waitpid(waiter, &status, WNOHANG), 0);
  EQUAL(TEBOPrinterCupsPrinterEnable("usbprinter1", 1), 0);
  waitpid(waiter, &status, 0);
  EQUAL(status, 0);
  EQUAL(TakePage(), Format("usb:/dev/usb/%s root %s\na page\n", kOne, kPrinted));
  EQUAL(TEBOPrinterCupsPrinterEnable("usbprinter3", 1), -1);
  EQUAL(TEBOPrinterCupsPrintFile("new", "/tmp/file", nullptr, 1), -1);
  EQUAL(TEBOPrinterCupsPrintFile(kOne, "/tmp/missing", nullptr, 0), -1);
  EQUAL(access("/tmp/file", F_OK), 0);
  EQUAL(TEBOPrinterCupsPrintFile(kOne, "/tmp/file", nullptr, 1), 0);
  TakePage();
  EQUAL(access("/tmp/file", F_OK), -1);

  // A print server that hangs, or is stopped, says nothing about names.
  Shell("mv /usr/bin/timeout /tmp && kill -STOP $(pgrep -x cupsd)");
  Put("/usr/bin/timeout", "#!/bin/sh\nshift 2\nexec /tmp/timeout -k 1 1 \"$@\"\n");  // less patient
  EQUAL(TEBOPrinterCupsNameCheck(kOne, "usbprinter1"), -1);
  EQUAL(TEBOPrinterCupsPrinterEnable("usbprinter1", 0), -1);
  Shell("mv /tmp/timeout /usr/bin && kill -CONT $(pgrep -x cupsd)");
  StopPrintServer();
  EQUAL(TEBOPrinterCupsNameCheck(kOne, "usbprinter1"), -1);
  Shell("/usr/tebo/etc/rc.d/S55cupsd.sh start");
  EQUAL(TEBOPrinterCupsRm(kOne), 0);
  EQUAL(ListQueues(), "usbprinter2: usb:/dev/usb/04b8:0001:S%2012/%25\n");
  EQUAL(TEBOPrinterCupsRmByName("usbprinter2"), 0);
  EQUAL(TEBOPrinterCupsRmByName("usbprinter2"), 0);
  StopPrintServer();
}

TEST("a queue uses the driver that its printer had before, and the test page is one that the printer understands") {
  PrepareUsbPrinters();
  Put(kSettingsOfPrinters,
      Format("[%s]\n\tusblp string id = CMD:PCL;\n[%s]\n\tusblp string id = CMD:PCL,PDF;\n", kOne, kTwo));
  EQUAL(TEBOPrinterCupsAdd(kOne, "/tmp/missing.ppd"), -1);
  for (const char *printer : {kOne, kTwo}) EQUAL(TEBOPrinterCupsAdd(printer, nullptr), 0);
  for (const char *queue : {"usbprinter1", "usbprinter2"}) EQUAL(TEBOPrinterCupsPrinterEnable(queue, 1), 0);
  EQUAL(TEBOPrinterCupsPrintTestPage(kOne), 0);
  CHECK(TakePage().find("Test page\r\n") != std::string::npos);
  EQUAL(TEBOPrinterCupsPrintTestPage(kTwo), 0);
  CHECK(TakePage().find("%PDF") != std::string::npos);
  EQUAL(TEBOCupsGetPPD(kTwo), nullptr);

  Put("/tmp/a.ppd",
      "*PPD-Adobe: \"4.3\"\n*FormatVersion: \"4.3\"\n*FileVersion: \"1\"\n*LanguageVersion: English\n"
      "*LanguageEncoding: ISOLatin1\n*PCFileName: \"A.PPD\"\n*Product: \"(A)\"\n*Manufacturer: \"A\"\n"
      "*ModelName: \"A\"\n*ShortNickName: \"A\"\n*NickName: \"A\"\n*PSVersion: \"(3010.000) 0\"\n"
      "*cupsFilter: \"application/vnd.cups-pdf 0 -\"\n*DefaultPageSize: A4\n*PageSize A4: \"\"\n"
      "*DefaultPageRegion: A4\n*PageRegion A4: \"\"\n*DefaultImageableArea: A4\n"
      "*ImageableArea A4: \"0 0 595 842\"\n*DefaultPaperDimension: A4\n*PaperDimension A4: \"595 842\"\n");
  EQUAL(TEBOPrinterCupsAdd(kTwo, "/tmp/a.ppd"), 0);
  char *ppd = TEBOCupsGetPPD(kTwo);
  EQUAL(ppd, Text("/tmp/a.ppd"));
  free(ppd);
  EQUAL(TEBOPrinterCupsRm(kTwo), 0);
  NP_CONF office{};
  CopyText(office.backend, sizeof office.backend, "socket");
  CopyText(office.address, sizeof office.address, "127.0.0.1");
  CopyText(office.queue, sizeof office.queue, "office");
  CopyText(office.id, sizeof office.id, "127.0.0.1-office");
  for (const char *driver : {"/tmp/a.ppd", static_cast<const char *>(nullptr)}) {
    EQUAL(TEBOPrinterNetCupsAdd(&office, driver), 0);
    EQUAL(access("/etc/cups/ppd/office.ppd", F_OK), 0);
    EQUAL(TEBOPrinterCupsRmByName("office"), 0);
  }
  Put("/tmp/bad.ppd", "no driver\n");
  EQUAL(TEBOPrinterCupsAdd(kTwo, "/tmp/bad.ppd"), -1);
  EQUAL(TEBOPrinterCupsAdd(kTwo, nullptr), 0);
  EQUAL(access("/etc/cups/ppd/usbprinter2.ppd", F_OK), 0);

  // A stopped print server forgets them, and finds no copy of its list when it starts again.
  Put("/tmp/file", "a page\n");
  EQUAL(TEBOPrinterCupsPrintFile(kTwo, "/tmp/file", nullptr, 0), 0);
  Shell(
      "lpadmin -p office -E -v socket://127.0.0.1/; lpadmin -d usbprinter2; lpr -U joe -P usbprinter2 /tmp/file; "
      "mkdir -p /var/services/printer/a.b/c; touch /var/services/printer/smbprn.1 /var/services/printer/.x");
  EQUAL(TEBOPrinterCleanSpool(), 0);
  EQUAL(Shell("lpstat -o; ls -A /var/services/printer"), ".x\n");
  EQUAL(TEBOPrinterCupsUsbConfRmAll(), -1);
  StopPrintServer();
  EQUAL(TEBOPrinterCupsUsbConfRmAll(), 0);
  Shell("/usr/tebo/etc/rc.d/S55cupsd.sh start");
  EQUAL(ListQueues(), "office: socket://127.0.0.1/\n");
  EQUAL(TEBOPrinterCupsAdd(kOne, nullptr), 0);
  EQUAL(TEBOPrinterCupsAdd("04b8:0001:new", nullptr), 0);
  EQUAL(TEBOPrinterCupsNameCheck("04b8:0001:new", "usbprinter2"), 1);
  EQUAL(access("/etc/cups/ppd/usbprinter2.ppd", F_OK), -1);  // the driver was another printer's
  EQUAL(TEBOPrinterCupsRmAll(), -1);
  StopPrintServer();
  EQUAL(TEBOPrinterCupsRmAll(), 0);
  Shell("/usr/tebo/etc/rc.d/S55cupsd.sh start");
  EQUAL(ListQueues(), "");
  EQUAL(TEBOPrinterCupsAdd(kTwo, nullptr), 0);
  EQUAL(TEBOPrinterCupsNameCheck(kTwo, "usbprinter2"), 1);  // clients know it by that name
}
