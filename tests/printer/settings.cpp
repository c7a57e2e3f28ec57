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

TEST("what is stored of a printer stays, also while it is away") {
  Put(kConf, Format("[%s]\n\tdriver = a.ppd\n\tcups printer name = usbprinter2\n[b]\n\tx = y\n", kUsb));
  PRINTER_DEV_INFO info{};
  CopyText(info.id, sizeof info.id, kUsb);
  CopyText(info.product, sizeof info.product, "Laser");
  EQUAL(TEBOPrinterConfSetup(&info, 0), 0);
  EQUAL(Text(kConf), Format("[%s]\n\tdriver = a.ppd\n\tcups printer name = usbprinter2\n\tproduct name = Laser\n"
                            "[b]\n\tx = y\n",
                            kUsb));
  EQUAL(TEBOPrinterConfSetup(&info, 1), 0);
  char driver[8];
  EQUAL(TLIBCFileGetSectionValue(kConf, kUsb, "driver", driver, sizeof driver), 0);
  EQUAL(driver, "");
  const struct {
    const char *backend, *remoteQueue, *stored;
  } cases[] = {{"ipp", "ipp/print", "ipp/print"}, {"ipp", "", "ipp/print"}, {"socket", "", ""}};
  for (const auto &each : cases) {
    NP_CONF network{};
    CopyText(network.id, sizeof network.id, "b");
    CopyText(network.backend, sizeof network.backend, each.backend);
    CopyText(network.remoteQueue, sizeof network.remoteQueue, each.remoteQueue);
    EQUAL(TEBOPrinterNetConfSetup(&network, 0), 0);
    EQUAL(TEBOPrinterNetConfGet("b", &network), 0);
    EQUAL(network.remoteQueue, each.stored);
  }
  const std::string before = Text(kConf);
  CopyText(info.product, sizeof info.product, "Laser\n[b]\nx = z");
  EQUAL(TEBOPrinterConfSetup(&info, 0), -1);
  EQUAL(Text(kConf), before);
}

TEST("a printer that is unplugged leaves the list, and no other device does") {
  const struct {
    const char *port, *busId, *left;
    int result;
  } cases[] = {{"lp0", nullptr, "lp1=\"/usb/1/20\"\nsda=\"/usb/1/2\"\n", 0},
               {"lp7", nullptr, "lp0=\"/usb/1/2\"\nlp1=\"/usb/1/20\"\nsda=\"/usb/1/2\"\n", 0},
               {nullptr, "/USB/1/2", "lp1=\"/usb/1/20\"\nsda=\"/usb/1/2\"\n", 0},
               {"lp1", "/usb/1", "sda=\"/usb/1/2\"\n", 0},
               {nullptr, nullptr, "lp0=\"/usb/1/2\"\nlp1=\"/usb/1/20\"\nsda=\"/usb/1/2\"\n", -1}};
  for (const auto &each : cases) {
    Put("/tmp/usbtab", cases[1].left);
    EQUAL(TEBOPrinterEnableExt(0, each.port, each.busId), each.result);
    EQUAL(Text("/tmp/usbtab"), each.left);
  }
  EQUAL(TEBOPrinterEnableExt(1, "lp2", "/usb/1/3"), 0);  // two are served
  EQUAL(TEBOPrinterEnableExt(1, "lp1", ""), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  EQUAL(TEBOPrinterEnableExt(1, "lp1", "/usb/99/99"), -1);  // gone again
  EQUAL(Text("/tmp/usbtab"), cases[4].left);
  EQUAL(access(kConf, F_OK), -1);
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
