#include "common/common.h"

#include <tebosdk/usb.h>

#include "common/external_disks.h"
#include "common/tmp_files.h"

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

int KindOfName(std::string_view name) {
  if (name.starts_with("lp")) return USB_KIND_PRINTER;
  if (name.starts_with("ip")) return USB_KIND_IP;
  return name.starts_with("sd") || name.starts_with("usb") ? USB_KIND_DISK : USB_KIND_OTHER;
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

}  // namespace

int TEBOUSBIDevGetInfo(const char *name, USB_DEV_INFO *info, int bus, int device) {
  if (!name || !info) return RECORD(kErrBadParameter);
  *info = {};
  const Dir devices(opendir(kDevices));
  if (!devices) return RECORD(kErrOpen);
  while (const dirent *entry = readdir(devices.get())) {
    const std::string path = std::string(kDevices) + entry->d_name;  // an interface has no number
    if (entry->d_name[0] == '.' || Decimal(path, "devnum") != device || Decimal(path, "busnum") != bus) continue;
    const bool isRootHub = strncmp(entry->d_name, "usb", 3) == 0;  // "usb1" has the interface "1-0:1.0"
    const std::string interface = isRootHub ? Format("%s-0:", entry->d_name + 3) : std::string(entry->d_name) + ":";
    *info = ReadDevice(path, kDevices + interface + Attribute(path, "bConfigurationValue") + ".0");
    info->kind = KindOfName(name);
    return 0;
  }
  return -1;
}

int TEBOUSBDevBusnoGetInfo(const char *busAndDevice, USB_DEV_INFO *info) {
  if (!busAndDevice || !info) return RECORD(kErrBadParameter);
  int bus, device;
  if (!ParseBusAndDevice(busAndDevice, &bus, &device))
    return FAIL(kErrBadParameter, "format error, szDeviceBusno = [%s]", busAndDevice);
  return TEBOUSBIDevGetInfo("", info, bus, device);
}

int TEBOUSBIGetNumByName(const char *name, int *bus, int *device) {
  if (!name || !bus || !device) return FAIL(kErrBadParameter, "parameter error");
  const auto value = OwnKeyValue(kUsbTables.devices, name);
  if (!value) return -1;
  if (!ParseBusAndDevice(*value, bus, device))
    return FAIL(kErrMalformed, "format error, szValue = [%s]", value->c_str());
  return 0;
}

int TEBOUSBDevGetInfo(const char *name, USB_DEV_INFO *info) {
  if (!name || !info) return RECORD(kErrBadParameter);
  if (!Open(Format("/dev/%s", name).c_str(), O_RDONLY) && errno == ENOMEDIUM) return -1;
  int bus, device;
  if (TEBOUSBIGetNumByName(name, &bus, &device) < 0) return RECORD(kErrBadParameter);
  return TEBOUSBIDevGetInfo(name, info, bus, device);
}

int TEBOUsbIsCardreader(const char *disk) {
  if (!disk) return 0;
  const std::string device = Format("/sys/block/%s/device", disk);
  if (const auto flag = ReadFirstLine(device + "/tebo_cardreader")) return flag->starts_with('1');
  constexpr char kReader[] = "/tmp/cardreader";  // where in /sys a reader of an older kernel is
  const auto reader = IsOwnFile(kReader) ? ReadFirstLine(kReader) : std::nullopt;
  const Heap<char> path(realpath(device.c_str(), nullptr));
  return reader && !reader->empty() && path && std::string_view(path.get()).substr(strlen("/sys")).starts_with(*reader);
}
