#include <tebosdk/error.h>
#include <tebosdk/printer.h>
#include <tebosdk/usb.h>

#include "tests/test.h"

namespace {
constexpr char kConf[] = "/usr/tebo/etc/printer.conf", kUsb[] = "04b8:0001:S1";
}

TEST("a printer's settings have their defaults") {
  Put(kConf, "[04b8:0001:S1]\n\tmode = \n[04b8:0001:S2]\n\tmode = lpr\n\tautolock timer = 5\n\tdriver = a.ppd\n");
  PRINTER_DEV_INFO info{};
  EQUAL(TEBOPRINTERDevInfoGet(kUsb, USB_KIND_PRINTER, &info), 0);
  EQUAL(Format("%s|%s|%s|%s|%s", info.id, info.mode, info.manualLockTimer, info.autoLockTimer, info.driver),
        "04b8:0001:S1|usbip|300|60|");
  EQUAL(TEBOPRINTERDevInfoGet("04b8:0001:S2", USB_KIND_IP, &info), 0);
  EQUAL(Format("%s|%s|%s|%s", info.mode, info.manualLockTimer, info.autoLockTimer, info.driver), "lpr|300|5|a.ppd");
  EQUAL(TEBOPRINTERDevInfoGet("04b8:0001:S3", USB_KIND_PRINTER, &info), -1);
  EQUAL(TLIBCErrGet(), kErrSectionAbsent);
  EQUAL(TEBOPRINTERDevInfoGet(kUsb, USB_KIND_DISK, &info), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
}

TEST("a device id tells maker, model and languages of a printer") {
  const struct {
    const char *id, *vendor, *model, *detected;  // detected: where the case of the keys counts
    int postScript;
  } cases[] = {
      {"MFG:Maker;CMD:PCL,POSTSCRIPT;MDL:One;DES:Long One;", "Maker", "One", "Maker|One", 1},
      {"mfg:Maker;CMD:PCL;DES:A POSTSCRIPT printer", "Maker", "A POSTSCRIPT printer", "|", 0},
      {"MANUFACTURER:Maker;MFG:Other;MODEL:;MDL:Two", "Other", "Two", "Maker|Two", 0},
  };
  for (const auto &each : cases) {
    Put(kConf, Format("[%s]\n\tusblp string id = %s\n\tstring id = x\n[10.0.0.9-lp]\n\tstring id = %s\n", kUsb, each.id,
                      each.id));
    char text[64];
    EQUAL(TEBOPrinterConfStringIdGetVendor(each.id, text, sizeof text), 0);
    EQUAL(text, each.vendor);
    EQUAL(TEBOPrinterConfStringIdGetModel(each.id, text, sizeof text), 0);
    EQUAL(text, each.model);
    for (const char *printer : {kUsb, "10.0.0.9-lp"}) {
      PRINTER_DEV_INFO info{};
      CopyText(info.id, sizeof info.id, printer);
      EQUAL(TEBOPrinterModelDetect(&info), 0);
      EQUAL(Format("%s|%s", info.manufacturer, info.model), each.detected);
      EQUAL(TEBOPrinterSupportPostScript(printer), each.postScript);
    }
  }
  char small[4];
  EQUAL(TEBOPrinterConfStringIdGetCmd("CMD:PCL,PDF;", small, sizeof small), 0);
  EQUAL(small, "PCL");
  EQUAL(TEBOPrinterConfStringIdGetCmd("MFG:Maker;", small, sizeof small), -1);
  EQUAL(TEBOPrinterSupportPostScript("0000:0000:none"), -1);
}

TEST("the driver tool tells a printer's bus id") {
  Put("/usr/tebo/sbin/bind_driver", "#!/bin/sh\n[ \"$2\" = lp0 ] && echo \"$1 $2\" && echo more\n");
  char id[32];
  EQUAL(TEBOPrinterBusIDGet("lp0", id, sizeof id), 0);
  EQUAL(id, "--getid lp0\n");
  EQUAL(TEBOPrinterBusIDGet("lp1", id, sizeof id), -1);
}
