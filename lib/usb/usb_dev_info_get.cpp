#include "common/common.h"

#include <sys/ioctl.h>
#include <tebosdk/usb.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "usb/usb_internal.h"

namespace {

constexpr char kDevices[] = "/sys/bus/usb/devices/";

std::string Attribute(const std::string &device, const char *name) {
  return std::string(Trim(ReadFirstLine(device + "/" + name).value_or("")));
}
int Decimal(const std::string &device, const char *name) {
  return atoi(Attribute(device, name).c_str());  // a speed may be "1.5"
}
int Hexadecimal(const std::string &device, const char *name) {
  return ParseNumber(Attribute(device, name), 16).value_or(0);
}

USB_DEV_INFO ReadDevice(const std::string &device, const std::string &interface) {
  USB_DEV_INFO info{};
  info.bus = Decimal(device, "busnum");
  info.device = Decimal(device, "devnum");
  const std::string ports = Attribute(device, "devpath");  // "1.4": port 4 of the hub on port 1; "0" for a root hub
  if (ports != "0") {
    info.level = 1 + static_cast<int>(std::count(ports.begin(), ports.end(), '.'));
    info.port = atoi(ports.c_str() + ports.rfind('.') + 1) - 1;
  }
  info.speed = Decimal(device, "speed");
  info.deviceClass = Hexadecimal(interface, "bInterfaceClass");
  info.subclass = Hexadecimal(interface, "bInterfaceSubClass");
  info.vendorId = Hexadecimal(device, "idVendor");
  info.productId = Hexadecimal(device, "idProduct");
  info.interfaces = Decimal(device, "bNumInterfaces");
  const Heap<char> driver(realpath((interface + "/driver").c_str(), nullptr));
  CopyText(info.driver, sizeof info.driver, driver ? BaseName(driver.get()) : "(none)");
  CopyText(info.manufacturer, sizeof info.manufacturer, Attribute(device, "manufacturer"));
  CopyText(info.product, sizeof info.product, Attribute(device, "product"));
  CopyText(info.serial, sizeof info.serial, Attribute(device, "serial"));
  char vendor[sizeof info.manufacturer], product[sizeof info.product];
  const KeepRecord keep;  // most devices tell their names themselves
  TEBOUSBIDevLookup(info.vendorId, vendor, sizeof vendor, info.productId, product, sizeof product);
  if (*vendor) CopyText(info.manufacturer, sizeof info.manufacturer, vendor);
  if (*product) CopyText(info.product, sizeof info.product, product);
  if (info.vendorId && info.productId && *info.serial)
    CopyText(info.id, sizeof info.id, Format("%04x:%04x:%s", info.vendorId, info.productId, info.serial));
  return info;
}

// The two last parts of ".../bus/device".
bool ParseBusAndDevice(std::string_view text, int *bus, int *device) {
  const auto parts = Split(text, "/");
  if (parts.size() < 2 || text.find('/') == std::string_view::npos) return false;
  const auto first = ParseNumber(parts[parts.size() - 2]), second = ParseNumber(parts.back());
  if (!first || !second) return false;
  *bus = *first;
  *device = *second;
  return true;
}

std::vector<std::string> Matches(const std::string &pattern) {
  auto paths = Glob(pattern);
  return paths ? *std::move(paths) : std::vector<std::string>();
}

// The devices among what the kernel lists, in the order of their numbers; the others are interfaces.
std::vector<std::string> DevicePaths() {
  std::vector<std::pair<int, std::string>> found;
  for (const std::string &path : Matches(Format("%s*", kDevices)))
    if (const int number = Decimal(path, "devnum")) found.emplace_back(Decimal(path, "busnum") << 8 | number, path);
  std::sort(found.begin(), found.end());
  std::vector<std::string> paths;
  paths.reserve(found.size());
  for (const auto &[number, path] : found) paths.push_back(path);
  return paths;
}

std::string FirstInterface(const std::string &device) {
  const std::string name = BaseName(device);  // "usb1" has the interface "1-0:1.0"
  const std::string prefix = name.starts_with("usb") ? name.substr(3) + "-0" : name;
  return kDevices + prefix + ":" + Attribute(device, "bConfigurationValue") + ".0";
}

}  // namespace

int KindOfUsbName(std::string_view name) {
  if (name.starts_with("lp")) return USB_KIND_PRINTER;
  if (name.starts_with("ip")) return USB_KIND_IP;
  return name.starts_with("sd") || name.starts_with("usb") ? USB_KIND_DISK : USB_KIND_OTHER;
}

int TEBOUSBIDevGetInfo(const char *name, USB_DEV_INFO *info, int bus, int device) {
  const AsRoot root;
  if (!name || !info) return RECORD(kErrBadParameter);
  *info = {};
  if (access(kDevices, R_OK) != 0) return RECORD(kErrOpen);
  for (const std::string &path : DevicePaths()) {
    if (Decimal(path, "devnum") != device || Decimal(path, "busnum") != bus) continue;
    *info = ReadDevice(path, FirstInterface(path));
    info->kind = KindOfUsbName(name);
    return 0;
  }
  return -1;
}

int TEBOUSBDevListGetInfo(USB_DEV_INFO **list) {
  const AsRoot root;
  if (INVALID(!list)) return 0;
  struct Named {
    int kind, bus, device;
  };
  std::vector<Named> names;
  for (const std::string &name : UsbNames(USB_KIND_DISK | USB_KIND_PRINTER)) {
    Named each{KindOfUsbName(name) | USB_KIND_NAMED, 0, 0};
    if (TEBOUSBIGetNumByName(name.c_str(), &each.bus, &each.device) == 0) names.push_back(each);
  }
  std::vector<USB_DEV_INFO> records;
  for (const std::string &path : DevicePaths()) {
    const std::string first = FirstInterface(path);
    const size_t start = records.size();
    for (const std::string &interface : Matches(first.substr(0, first.size() - 1) + "*")) {
      USB_DEV_INFO info = ReadDevice(path, interface);
      // Devices of the appliance itself.
      if (info.vendorId == info.productId && (info.vendorId == 0xF400 || info.vendorId == 0xF401)) continue;
      info.interfaces = 0;
      for (const Named &each : names)
        if (each.bus == info.bus && each.device == info.device) info.kind = each.kind;
      records.push_back(info);
      // A device is what its first interface is, unless that is the maker's own kind or another one prints.
      constexpr int kMakersOwn = 0xFF, kPrinter = 7;
      int &kind = records[start].deviceClass;
      if (kind == kMakersOwn || info.deviceClass == kPrinter) kind = info.deviceClass;
    }
  }
  *list = static_cast<USB_DEV_INFO *>(calloc(records.size() + 1, sizeof(USB_DEV_INFO)));
  if (!*list) return RECORD(kErrNoMemory), 0;
  std::copy(records.begin(), records.end(), *list);
  return static_cast<int>(records.size());
}

int TEBOUSBDevBusnoGetInfo(const char *busAndDevice, USB_DEV_INFO *info) {
  if (!busAndDevice || !info) return RECORD(kErrBadParameter);
  int bus, device;
  if (!ParseBusAndDevice(busAndDevice, &bus, &device))
    return FAIL(kErrBadParameter, "format error, szDeviceBusno = [%s]", busAndDevice);
  return TEBOUSBIDevGetInfo("", info, bus, device);
}

int TEBOUSBIGetNumByName(const char *name, int *bus, int *device) {
  const AsRoot root;
  if (!name || !bus || !device) return FAIL(kErrBadParameter, "parameter error");
  const auto value = OwnKeyValue(kUsbTables.devices, name);
  if (!value) return -1;
  if (!ParseBusAndDevice(*value, bus, device))
    return FAIL(kErrMalformed, "format error, szValue = [%s]", value->c_str());
  return 0;
}

int TEBOUSBDevGetInfo(const char *name, USB_DEV_INFO *info) {
  const AsRoot root;
  if (!name || !info) return RECORD(kErrBadParameter);
  if (!Open(Format("/dev/%s", name).c_str(), O_RDONLY) && errno == ENOMEDIUM) return -1;
  int bus, device;
  if (TEBOUSBIGetNumByName(name, &bus, &device) < 0) return RECORD(kErrBadParameter);
  return TEBOUSBIDevGetInfo(name, info, bus, device);
}

int TEBOUSBGetLocation(const USB_DEV_INFO *info) { return info ? info->port : -1; }

int TEBOUSBGetDeviceId(const char *busAndDevice, char *id, int size) {
  if (INVALID(!busAndDevice || !*busAndDevice || !id || size < 1)) return -1;
  USB_DEV_INFO info;
  if (TEBOUSBDevBusnoGetInfo(busAndDevice, &info) < 0) return FAILED("Get usb info failed, DEVICE=%s", busAndDevice);
  if (!*info.id)
    return FAIL(kErrNotFound, "failed get usb id Vendor=%04x, ProdID=%04x, SN=%s", info.vendorId, info.productId,
                info.serial);
  return CopyText(id, static_cast<size_t>(size), info.id) ? 0 : RECORD(kErrTooSmall);
}

uint32_t TEBOUsbDiskCanSleep(const char *disk) {
  const AsRoot root;
  constexpr unsigned long kCanSleep = 0x128B;  // the appliance's own request
  uint32_t answer = 0;
  const Fd device = INVALID(!disk) ? Fd() : Open(Format("/dev/%s", disk).c_str(), O_RDONLY);
  return !device || ioctl(device.Get(), kCanSleep, &answer) == 0 ? 0 : answer;
}

int TEBOUsbIsCardreader(const char *disk) {
  const AsRoot root;
  if (!disk) return 0;
  const std::string device = Format("/sys/block/%s/device", disk);
  if (const auto flag = ReadFirstLine(device + "/tebo_cardreader")) return flag->starts_with('1');
  constexpr char kReader[] = "/tmp/cardreader";  // where in /sys a reader of an older kernel is
  const auto reader = IsOwnFile(kReader) ? ReadFirstLine(kReader) : std::nullopt;
  const Heap<char> path(realpath(device.c_str(), nullptr));
  return reader && !reader->empty() && path && std::string_view(path.get()).substr(strlen("/sys")).starts_with(*reader);
}
