#include "common/common.h"

#include <tebosdk/usb.h>

namespace {

// A line of the list of vendors, where their products are indented, that begins with a number of four digits.
bool HasId(std::string_view line, int id) { return ParseNumber(line.substr(0, 4), 16) == id; }

bool CopyName(std::string_view line, char *name, int size) {
  return CopyText(name, static_cast<size_t>(size), Trim(line.substr(std::min<size_t>(line.size(), 4))));
}

}  // namespace

int TEBOUSBIDevLookup(int vendorId, char *vendor, int vendorSize, int productId, char *product, int productSize) {
  const AsRoot root;
  constexpr int kRootHub = 0x1D6B;
  if (!vendor || !product || vendorSize < 0 || productSize < 0) return RECORD(kErrBadParameter);
  CopyText(vendor, static_cast<size_t>(vendorSize), "");
  CopyText(product, static_cast<size_t>(productSize), "");
  if (vendorId == kRootHub) return 0;
  const File map(fopen("/usr/tebo/etc.defaults/usb.map", "re"));
  if (!map) return RECORD(kErrOpen);
  char line[512];
  bool isFound = false;
  while (fgets(line, sizeof line, map.get())) {
    const bool isProduct = line[0] == '\t';
    if (isFound && !isProduct) return 0;
    if (!isFound && !isProduct && HasId(line, vendorId)) {
      isFound = true;
      CopyName(line, vendor, vendorSize);
    } else if (isFound && HasId(line + 1, productId)) {
      return CopyName(line + 1, product, productSize), 0;
    }
  }
  return RECORD(kErrNotFound);
}

const char *SzTEBOUSBIGetValue(PTLIBSZLIST words, const char *key) {
  const int place = words && key ? TLIBCSzListFind(words, key) : -1;
  return place >= 0 && place + 1 < words->count ? words->items[place + 1] : nullptr;
}
