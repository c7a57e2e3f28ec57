#include <sys/wait.h>
#include <tebosdk/printer.h>
#include <tebosdk/usb.h>

#include "common/containers.h"
#include "tests/printer/print_server.h"

static const char kGadget[] = "/sys/kernel/config/usb_gadget/printer";

// Pulls the printer out, and plugs it in again after a change.
static void Replug(const char *change) {
  Shell(
      Format("cd %s && echo > UDC && until [ ! -e /dev/usb/lp0 ]; do sleep 0.1; done && %s && "
             "echo dummy_udc.0 > UDC && until [ -e /dev/usb/lp0 ]; do sleep 0.1; done",
             kGadget, change));
}

static std::string BusId() {
  return std::string(
      Trim(Shell("cd -P /sys/class/usbmisc/lp0/device/..; echo /proc/bus/usb/$(cat busnum)/$(cat devnum)")));
}

KERNEL_TEST("a USB printer that is plugged in tells what it is, is remembered, and prints") {
  // Its other end is /dev/g_printer0. The gadget driver counts the device id two bytes short, hence the two blanks.
  Shell(Format(R"(modprobe dummy_hcd && modprobe -a usblp libcomposite usb_f_printer
mountpoint -q /sys/kernel/config || mount -t configfs configfs /sys/kernel/config
mkdir %s && cd %s
echo 0x1209 > idVendor; echo 0xa000 > idProduct
mkdir -p strings/0x409 configs/c.1 functions/printer.0
echo 'PRN 0  ' > strings/0x409/serialnumber; echo Maker > strings/0x409/manufacturer
printf 'MFG:ACME;MDL:Laser\n[global];CMD:PCL;  ' > functions/printer.0/pnp_string
ln -s functions/printer.0 configs/c.1/
echo dummy_udc.0 > UDC
for i in $(seq 600); do [ -e /dev/usb/lp0 ] && exit; sleep 0.1; done; exit 1)",
               kGadget, kGadget));
  char id[100], small[10];
  EQUAL(TEBOPrinterGetStringId("lp0", id, sizeof id), 0);
  EQUAL(std::string_view(id).substr(0, 36), "MFG:ACME;MDL:Laser\n[global];CMD:PCL;");
  CHECK(TEBOPrinterGetStringId("/dev/usb/lp0", small, sizeof small) >= 38);
  EQUAL(small, "MFG:ACME;");
  EQUAL(TEBOResetPrinter("lp0"), 0);
  EQUAL(TEBOResetPrinter("lp7"), -1);

  // Another program has the port. Meanwhile the device map stays free for other devices.
  const pid_t other = fork();
  if (other == 0) {
    const Fd port(TEBOPrinterDevOpen("lp0", 0));
    Put("/tmp/has", "");
    sleep(2);
    _exit(port && TLIBCFileLock(LOCK_USBIDMAP | TLIBC_LOCK_EXCLUSIVE, 0) == 0 ? 0 : 1);
  }
  Shell("until [ -e /tmp/has ]; do sleep 0.1; done");
  EQUAL(TEBOPrinterDevOpen("lp0", 0), -1);
  EQUAL(errno, EBUSY);
  Put("/usr/tebo/etc/smb.conf", "[global]\n\ta = b\n");
  Put(kSettingsOfPrinters, "[1209:a000:PRN 0]\n\tmode = lpr\n\tdriver = own\n");
  std::string busId = BusId();
  EQUAL(TEBOPrinterEnableExt(1, "lp0", busId.c_str()), 0);
  int status;
  waitpid(other, &status, 0);
  EQUAL(status, 0);
  StringList ids;
  EQUAL(TEBOPrinterProcUsbtabIdEnum(&ids.get), 0);
  EQUAL(ids.size(), 1);
  EQUAL(ids[0], "1209:a000:PRN 0");
  PRINTER_DEV_INFO info{};
  EQUAL(TEBOPRINTERDevInfoGet(ids[0], USB_KIND_PRINTER, &info), 0);
  EQUAL(Format("%s|%s|%s|%s", info.mode, info.producer, info.product, info.driver), "usbip|Maker|Laser [global]|own");
  EQUAL(TEBOPrinterIsActive(), 1);

  EQUAL(TEBOPrinterUSBIPCheck("lp0", busId.c_str()), -1);  // not every model shares devices
  Put("/etc.defaults/teboinfo.conf", "supportMFP=\"yes\"\n");
  Put("/usr/tebo/etc/rc.d/S90usbip.sh", "#!/bin/sh\nprintf '%s|' \"$@\" > /tmp/shared\n");
  EQUAL(TEBOPrinterUSBIPCheck("lp0", busId.c_str()), 0);
  EQUAL(Text("/tmp/shared"), "bindbyprinterid|1209:a000:PRN 0|");

  PreparePrintServer();
  Shell("install platform/tools/usb-backend /usr/lib/cups/backend/usb; echo 'a page' > /tmp/file");
  EQUAL(TEBOPrinterCupsAdd(ids[0], nullptr), 0);
  EQUAL(TEBOPrinterCupsPrinterEnable("usbprinter1", 1), 0);
  EQUAL(TEBOPrinterCupsPrintFile(ids[0], "/tmp/file", nullptr, 0), 0);
  EQUAL(Shell("timeout 60 head -n 1 /dev/g_printer0"), "a page\n");
  EQUAL(TEBOPrinterEnableExt(0, nullptr, busId.c_str()), 0);
  EQUAL(Text("/tmp/usbtab"), "");

  // One without a serial number is known by its port.
  Replug("echo > strings/0x409/serialnumber");
  busId = BusId();
  EQUAL(TEBOPrinterEnableExt(1, "lp0", busId.c_str()), 0);
  EQUAL(TEBOPrinterProcUsbtabIdEnum(&ids.get), 0);
  EQUAL(ids.size(), 2);
  EQUAL(ids[1], "1209:a000:port-" + std::string(Trim(Shell("cd -P /sys/class/usbmisc/lp0/device/..; basename $PWD"))));
  EQUAL(TEBOPRINTERDevInfoGet(ids[1], USB_KIND_PRINTER, &info), 0);
  EQUAL(info.product, "Laser [global]");
  EQUAL(TEBOPrinterCupsAdd(ids[1], nullptr), 0);
  EQUAL(TEBOPrinterCupsPrinterEnable("usbprinter2", 1), 0);
  // It is pulled out while it prints, and gets the whole page when it is back.
  Shell("seq 30000 > /tmp/file");
  EQUAL(TEBOPrinterCupsPrintFile(ids[1], "/tmp/file", nullptr, 0), 0);
  Shell("timeout 60 grep -xm 1 100 /dev/g_printer0");
  Replug(":");
  Shell("timeout 60 grep -xm 1 1 /dev/g_printer0 && cancel -a");
  StopPrintServer();
  Shell(Format(
      "cd %s && echo > UDC && rm configs/c.1/printer.0 && rmdir functions/printer.0 configs/c.1 strings/0x409 && "
      "cd .. && rmdir printer",
      kGadget));
}
