#include "common/common.h"

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "usb/usb_internal.h"

std::vector<std::string> UsbNames(int kinds) {
  const bool isEsata = kinds & USB_KIND_ESATA;
  const char *table = (isEsata ? kEsataTables : kUsbTables).devices;
  const std::string text = (IsOwnFile(table) ? ReadFile(table) : std::nullopt).value_or("");
  std::vector<std::string> names;
  for (const std::string_view line : Split(std::string_view(text), "\n")) {
    const auto words = Split(line, " =\t");
    if (words.empty() || words[0].size() < 2) continue;
    const std::string name(words[0]);
    const int kind = KindOfUsbName(name);
    const bool isDisk = kind == USB_KIND_DISK;
    if (isEsata && isDisk ? !name.starts_with("sd") && !(kinds & USB_KIND_DISK) : !(kind & kinds)) continue;
    if (isDisk && !Open(("/dev/" + name).c_str(), O_RDONLY)) continue;  // gone, or a card reader's empty slot
    names.push_back(name);
  }
  return names;
}

int TEBOUSBDevEnum(int kinds, char **area, int size, int *needed) {
  const AsRoot root;
  constexpr int kKinds = USB_KIND_DISK | USB_KIND_PRINTER | USB_KIND_IP | USB_KIND_ESATA;
  if (INVALID(!needed || !(kinds & kKinds) || (!area && size > 0))) return -1;
  const auto names = UsbNames(kinds & kKinds);
  size_t all = 0;
  for (const std::string &name : names) all += sizeof(char *) + name.size() + 1;
  *needed = static_cast<int>(all);
  if (!area) return static_cast<int>(names.size());
  if (size < *needed) return FAIL(kErrFailure, "not enough memory");
  char *text = reinterpret_cast<char *>(area) + size;
  for (size_t i = 0; i < names.size(); i++) {
    text -= names[i].size() + 1;
    area[i] = static_cast<char *>(memcpy(text, names[i].c_str(), names[i].size() + 1));
  }
  return static_cast<int>(names.size());
}
