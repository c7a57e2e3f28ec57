#include "common/common.h"

#include <regex.h>
#include <tebosdk/disk.h>

namespace {

// SATA disks have no vendor of their own: "ATA" stands in its place, and their model begins in the maker's way.
constexpr struct {
  const char *model, *vendor;
} kVendors[] = {
    {"^ST.+", "Seagate"},        {"^D...-.+", "IBM"},       {"^IBM.+", "IBM"},         {"^HITACHI.+", "Hitachi"},
    {"^IC.+", "Hitachi"},        {"^HTS.+", "Hitachi"},     {"^FUJITSU.+", "Fujitsu"}, {"^MP.+", "Fujitsu"},
    {"^TOSHIBA.+", "Toshiba"},   {"^MK.+", "Toshiba"},      {"^MAXTOR.+", "Maxtor"},   {"^Pioneer.+", "Pioneer"},
    {"^PHILIPS.+", "Philips"},   {"^QUANTUM.+", "Quantum"}, {"FIREBALL.+", "Quantum"}, {"^WDC.+", "Western Digital"},
    {"WD.+", "Western Digital"},
};

bool Matches(const char *pattern, const char *text) {
  regex_t expression;
  if (regcomp(&expression, pattern, REG_EXTENDED | REG_ICASE | REG_NOSUB) != 0) return RECORD(kErrBadParameter), false;
  const bool matches = regexec(&expression, text, 0, nullptr, 0) == 0;
  regfree(&expression);
  return matches;
}

const char *VendorOfModel(const char *model) {
  for (const auto &each : kVendors)
    if (Matches(each.model, model)) return each.vendor;
  return nullptr;
}

}  // namespace

int TEBOLnxDiskGetVendor(const char *path, char *vendor, size_t size) {
  if (INVALID(!path || !vendor || size == 0)) return -1;
  const AsRoot root;
  if (!Open(path, O_RDONLY | O_NONBLOCK)) return RECORD(kErrOpen);
  const auto text = ReadFile(Format("/sys/block/%s/device/vendor", BaseName(path)));
  if (!text) return RECORD(kErrVanished);
  if (text->empty()) return RECORD(kErrRead);
  std::string name = text->substr(0, text->find('\n'));
  char model[128];
  if (name.starts_with("ATA") && TEBOLnxDiskGetModel(path, model, sizeof model) == 0) {
    if (const char *maker = VendorOfModel(model)) name = maker;
  }
  return CopyText(vendor, size, name) ? 0 : RECORD(kErrFailure);
}
