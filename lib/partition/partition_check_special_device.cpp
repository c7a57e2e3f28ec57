#include "common/common.h"

#include "partition/partition_internal.h"

namespace {

constexpr unsigned int kPlayers = 0x05AC;  // a vendor whose portable players have a layout of their own
constexpr struct {
  unsigned int product;
  int answer;
} kProducts[] = {{0x1201, 2}, {0x1203, 2}, {0x1204, 2}, {0x1209, 2}, {0x1202, 2},
                 {0x1205, 2}, {0x120A, 2}, {0x1260, 2}, {0x1300, 0}, {0x1301, 0}};

// An id of the USB device that a disk belongs to: one of the folders above the disk's own.
std::optional<unsigned int> UsbId(const char *name, const char *file) {
  const Heap<char> device(realpath(Format("/sys/block/%s/device", name).c_str(), nullptr));
  std::string folder = device ? device.get() : "";
  for (; folder.size() > strlen("/sys/devices"); folder.resize(folder.rfind('/')))
    if (const auto id = ReadFirstLine(folder + "/" + file)) return ParseNumber<unsigned int>(*id, 16);
  return std::nullopt;
}

}  // namespace

int TEBOCheckSpecialDevice(const char *name) {
  const AsRoot root;
  if (INVALID(!name)) return -1;
  const std::string path = Format("/sys/block/%s/ro", name);
  const auto isReadOnly = ReadFile(path);
  if (!isReadOnly) LOG(LOG_ERR, "Can't open %s", path.c_str());
  if (isReadOnly && isReadOnly->starts_with('1')) return 0;
  if (UsbId(name, "idVendor") != kPlayers) return -1;
  const auto id = UsbId(name, "idProduct");
  for (const auto &[product, answer] : kProducts)
    if (id == product) return answer;
  return -1;
}
