#include <sys/wait.h>
#include <tebosdk/printer.h>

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
  PrepareUsbPrinters();
  Put(kSettingsOfPrinters,
      Format("[%s]\n\tmode = lpr\n\tusblp string id = CMD:PCL;\n[%s]\n\tmode = lpr\n[new]\n\ta = b\n", kOne, kTwo));
  EQUAL(TEBOPrinterCupsAdd(kOne, nullptr), 0);
  EQUAL(TEBOPrinterCupsAdd(kTwo, nullptr), 0);
  EQUAL(TEBOPrinterCupsAdd(kOne, nullptr), 0);  // again: it keeps its own
  EQUAL(TEBOPrinterCupsAdd("new", nullptr), -1);
  EQUAL(ListQueues(),
        "usbprinter: usb:/dev/usb/04b8:0001:S1\nusbprinter1: usb:/dev/usb/04b8:0001:S1\n"
        "usbprinter2: usb:/dev/usb/04b8:0001:S%2012/%25\n");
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
  constexpr char kTitle[] = "A title; of `more` than \"thirty\" ünd one letters";
  EQUAL(TEBOPrinterCupsPrintFile(kOne, "/tmp/file", kTitle, 2), 0);
  EQUAL(access("/tmp/file", F_OK), 0);
  EQUAL(access(kPage, F_OK), -1);
  const pid_t waiter = fork();
  if (waiter == 0) _exit(TEBOPrinterCupsJobWaitComplete(kOne, kTitle) == 0 && access(kPage, F_OK) == 0 ? 0 : 1);
  EQUAL(Shell(Format("sleep 1.5; kill -0 %d; echo $?", waiter)), "0\n");
  EQUAL(TEBOPrinterCupsPrinterEnable("usbprinter1", 1), 0);
  int status;
  waitpid(waiter, &status, 0);
  EQUAL(status, 0);
  EQUAL(TakePage(), Format("usb:/dev/usb/%s root %s\na page\n", kOne, kTitle));
  EQUAL(TEBOPrinterCupsPrinterEnable("usbprinter3", 1), -1);
  EQUAL(TEBOPrinterCupsPrintFile("new", "/tmp/file", nullptr, 1), -1);
  EQUAL(access("/tmp/file", F_OK), 0);
  EQUAL(TEBOPrinterCupsPrintFile(kOne, "/tmp/file", nullptr, 1), 0);
  TakePage();
  EQUAL(access("/tmp/file", F_OK), -1);

  // A stopped print server says nothing about names.
  StopPrintServer();
  EQUAL(TEBOPrinterCupsRm(kOne), -1);
  Shell("/usr/tebo/etc/rc.d/S55cupsd.sh start");
  EQUAL(TEBOPrinterCupsRm(kOne), 0);
  EQUAL(ListQueues(), "usbprinter2: usb:/dev/usb/04b8:0001:S%2012/%25\n");
  EQUAL(TEBOPrinterCupsRmByName("usbprinter2"), 0);
  EQUAL(TEBOPrinterCupsRmByName("usbprinter2"), 0);
  StopPrintServer();
}
