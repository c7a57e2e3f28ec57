#include <tebosdk/external.h>
#include <tebosdk/usb.h>

#include "tests/test.h"

namespace {

constexpr int kUsb = EXTERNAL_USB_DEVICE;
constexpr char kMap[] = "/usr/tebo/etc/usbno_guid.map", kState[] = "/tmp/usbdiskapplying";

int Register(const char *disk, int wanted = 0) {
  int number = -1;
  return TEBOExternalRegisterPostFixNumber(disk, &number, nullptr, 0, wanted, kUsb) == 0 ? number : -1;
}

std::string Value(const char *path, const char *key) {
  char value[256] = "";
  TLIBCFileGetKeyValue(path, key, value, sizeof value, 0);
  return value;
}

}  // namespace

TEST("an external disk keeps its number while others come and go") {
  Put("/tmp/usbguidtab", "sdq=\"A\"\nsdr=\"B\"\nsds=\"C\"\nsdt=\"D\"\n");
  Put(kMap, "");
  EQUAL(Register("sdq"), 1);
  EQUAL(Register("sdr"), 2);
  EQUAL(Register("sdx"), -1);  // without an identifier
  EQUAL(Value(kState, "used"), "1,2");
  EQUAL(TEBOIModifyExternalUsedList(1, 1, kUsb), 0);  // A is pulled out, C comes
  char previous[256];
  int number;
  EQUAL(TEBOUSBRegisterPostFixNumber("sds", &number, previous, sizeof previous), 0);
  EQUAL(number, 1);
  EQUAL(previous, "A");
  EQUAL(TEBOUSBRollBackPostFixNumberMap(number, previous), 0);  // C is gone before it was mounted
  EQUAL(Value(kState, "used"), "2");
  EQUAL(Register("sdq"), 1);
  EQUAL(Register("sds", 7), 7);
  EQUAL(TEBOIDevGetPostfixNumber("sds", &number, kUsb), 0);
  EQUAL(number, 7);
  EQUAL(TEBOIDevGetPostfixNumber("sds", &number, INTERNAL_DEVICE), -1);
  for (const int each : {1, 2, 7}) EQUAL(TEBOIModifyExternalUsedList(each, 1, kUsb), 0);
  EQUAL(Text(kState), "used=\"\"\n");

  Put(kState, "used=\"1,2,70,0,4,x\"\n");
  EQUAL(Register("sdt"), 3);
  Put(kMap, "");
  Put(kState, "used=\"1,2,3,4,5,6,7,8,9,10,11,12,13,14,15\"\n");
  EQUAL(Register("sdt"), -1);
}

TEST("where disks are all that there is, numbers go round only when each has been given") {
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\n");
  Put("/tmp/usbguidtab", "sdq=\"new\"\n");
  const auto full = [](const char *last) {
    std::string map = last;
    for (int number = 1; number <= 15; number++) map += Format("%d=\"guid%d\"\n", number, number);
    return map;
  };
  const struct {
    std::string map;
    const char *used;
    int number;
    const char *last;
  } cases[] = {{"", "1,2", 1, ""},
               {"1=\"a\"\n2=\"\"\n3=\"b\"\n", "2", 2, ""},  // a known disk's number stays its own
               {full("last_rotate=\"15\"\n"), "1,2", 3, "3"},
               {full("last_rotate=\"3\"\n"), "4", 5, "5"},
               {full("last_rotate=\"20\"\n"), "", 1, "1"},
               {full(""), "1,2,3,4,5,6,7,8,9,10,11,12,13,14,15", -1, ""}};
  for (const auto &each : cases) {
    Put(kMap, each.map);
    Put(kState, Format("used=\"%s\"\n", each.used));
    EQUAL(TEBOIGenPostfixNumber("sdq", kUsb), each.number);
    EQUAL(Value(kMap, "last_rotate"), each.last);
  }
}

TEST("a file that somebody else put in /tmp is not believed") {
  Put("/tmp/usbguidtab", "sdq=\"A\"\n");
  Put(kMap, "");
  Put("/etc/precious", "used=\"15\"\n");
  Shell("ln -s /etc/precious /tmp/usbdiskapplying; chown nobody /tmp/usbguidtab");
  EQUAL(Register("sdq"), -1);
  Shell("chown root /tmp/usbguidtab");
  EQUAL(Register("sdq"), 1);
  EQUAL(Text("/etc/precious"), "used=\"15\"\n");
  EQUAL(Value(kState, "used"), "1");
}
