#include <tebosdk/printer.h>

#include <thread>

#include "tests/test.h"

KERNEL_TEST("a USB printer tells its device id, also when another program has just had it") {
  Shell(R"(modprobe dummy_hcd && modprobe -a usblp libcomposite usb_f_printer
mountpoint -q /sys/kernel/config || mount -t configfs configfs /sys/kernel/config
mkdir /sys/kernel/config/usb_gadget/printer && cd /sys/kernel/config/usb_gadget/printer
echo 0x1209 > idVendor; echo 0xa000 > idProduct
mkdir -p strings/0x409 configs/c.1 functions/printer.0
echo PRN0 > strings/0x409/serialnumber
# The gadget driver counts the id two bytes short, hence the two blanks.
printf 'MFG:ACME;MDL:Laser;CMD:PCL;  ' > functions/printer.0/pnp_string
ln -s functions/printer.0 configs/c.1/
echo dummy_udc.0 > UDC
for i in $(seq 50); do [ -e /dev/usb/lp0 ] && exit; sleep 0.1; done; exit 1)");
  char id[100], small[10];
  EQUAL(TEBOPrinterGetStringId("lp0", id, sizeof id), 0);
  EQUAL(std::string_view(id).substr(0, 27), "MFG:ACME;MDL:Laser;CMD:PCL;");
  CHECK(TEBOPrinterGetStringId("/dev/usb/lp0", small, sizeof small) >= 29);
  EQUAL(small, "MFG:ACME;");
  EQUAL(TEBOResetPrinter("lp0"), 0);

  Fd other(TEBOPrinterDevOpen("lp0", 0));
  CHECK(other);
  EQUAL(TEBOPrinterDevOpen("lp0", 0), -1);
  EQUAL(errno, EBUSY);
  std::thread printing([&] {
    usleep(1500000);
    other.Reset();
  });
  EQUAL(TEBOPrinterGetStringId("lp0", id, sizeof id), 0);
  printing.join();
  EQUAL(TEBOResetPrinter("lp7"), -1);
}
