/*
 * Decides from the text of a path alone, without touching the disk, which volume it lies on. The
 * prefix gives the kind, and the part after it the number. One parser is strict and yields the
 * root folder, which for USB and SATA includes the share; the other accepts a volume folder
 * without share or number and yields number and type. They also differ in what they return: 0 for
 * success in the strict one, 1 in the other. Both refuse paths that climb out of the volume.
 */
#include "common/common.h"

#include <tebosdk/volume.h>

namespace {

struct Kind {
  std::string_view prefix;
  int type;
};
// The first match wins, so "/volume" must stay last: it is the beginning of all the others.
constexpr Kind kKinds[] = {{"/volumeGluster", VOLUME_GLUSTER},
                           {"/volumeUSB", VOLUME_USB},
                           {"/volumeSATA", VOLUME_SATA},
                           {"/volumeX", VOLUME_X},
                           {"/volume", VOLUME_INTERNAL}};

const Kind *KindOfVolume(std::string_view path) {
  for (const Kind &kind : kKinds)
    if (path.starts_with(kind.prefix)) return &kind;
  return nullptr;
}

// A number as the system writes it: "01" and "+1" name other folders.
std::optional<int> Number(std::string_view text) {
  // Signs, leading zeros and empty text are refused before parsing; a plain "0" passes.
  if (text.empty() || text[0] < '0' || text[0] > '9' || (text[0] == '0' && text.size() > 1)) return std::nullopt;
  return ParseNumber(text);
}

bool IsPair(std::string_view text, std::string_view separator) {  // "1-2"
  const size_t at = text.find(separator);
  return at != std::string_view::npos && Number(text.substr(0, at)) && Number(text.substr(at + separator.size()));
}

std::string_view FirstPart(std::string_view path) { return path.substr(0, path.find('/')); }

// Whether a path goes on below its volume, and never back above it.
bool StaysBelow(std::string_view path) {
  int depth = 0;
  for (std::string_view part : Split(path, "/")) {
    if (part == "..") depth--;
    if (part != ".." && part != ".") depth++;
    // Tested after each part, so a path whose depth falls below zero is refused even if later
    // parts lead down again.
    if (depth < 0) return false;
  }
  return true;
}

// How much of the path below an external volume's folder belongs to its root.
size_t ShareLength(int type, std::string_view number, std::string_view share) {
  const bool isUsb = type == VOLUME_USB;
  const std::string_view prefix = isUsb ? "usbshare" : "satashare";
  if (!share.starts_with(prefix)) return 0;
  const std::string_view rest = share.substr(prefix.size());
  // A USB volume needs a number, and whatever follows "usbshare" in that part is taken into the
  // root.
  if (isUsb) return Number(number) ? share.size() : 0;
  // For SATA the number may be missing, but one that is there must be valid: "satashare" and
  // "satashare1-2" both count in full.
  if (rest.empty() || IsPair(rest, "-")) return number.empty() || Number(number) ? share.size() : 0;
  if (!Number(rest)) return 0;
  // Without a volume number the digits are left out: "/volumeSATA/satashare3" has the root
  // "/volumeSATA/satashare".
  return number.empty() ? prefix.size() : Number(number) ? share.size() : 0;  // a whole disk on one of several ports
}

// The length of the root that a path begins with; 0 when it is on no volume.
size_t RootLength(std::string_view path, const Kind &kind) {
  const std::string_view first = FirstPart(path.substr(kind.prefix.size()));
  const size_t length = kind.prefix.size() + first.size();
  if (kind.type == VOLUME_USB || kind.type == VOLUME_SATA) {
    // The folder of an external volume is no root by itself: "/volumeUSB1" gives 0,
    // "/volumeUSB1/usbshare/a" gives 11 + 1 + 8 = 20.
    if (length == path.size()) return 0;
    const size_t share = ShareLength(kind.type, first, FirstPart(path.substr(length + 1)));
    return share ? length + 1 + share : 0;
  }
  return Number(first) || (kind.type == VOLUME_INTERNAL && IsPair(first, ".snap_")) ? length : 0;
}

}  // namespace

int VolumePathParseEx(const char *path, VOLUME_PATH_INFO *info) {
  if (!path || !info) return RECORD(kErrBadParameter);
  const std::string_view text = path;
  const Kind *kind = KindOfVolume(text);
  const size_t length = kind ? RootLength(text, *kind) : 0;
  // The check starts at the next slash, not right at the root's end, because digits left out of a
  // SATA root may still follow there.
  if (length == 0 || !StaysBelow(text.substr(std::min(text.find('/', length), text.size())))) return -1;
  CopyText(info->root, sizeof info->root, text.substr(0, length));
  info->type = kind->type;
  return 0;
}

int VolumePathParse(const char *path, int numberAndType[2]) {
  if (!path || !numberAndType) return RECORD(kErrBadParameter);
  const std::string_view text = path;
  if (const Kind *kind = KindOfVolume(text)) {
    const std::string_view number = FirstPart(text.substr(kind->prefix.size()));
    if ((number.empty() || Number(number)) && StaysBelow(text.substr(kind->prefix.size() + number.size()))) {
      // A missing number becomes 0, so "/volumeUSB" is accepted as number 0.
      numberAndType[0] = Number(number).value_or(0);
      numberAndType[1] = kind->type;
      return 1;
    }
  }
  LOG(LOG_DEBUG, "NOT supported volume path: %s", path);
  return 0;
}

int TEBOVolIDParse(const char *path) {
  if (!path) return RECORD(kErrBadParameter);
  VOLUME_PATH_INFO info;
  // atoi stops at the first character that is no digit, so "/volume1.snap_2" gives 1.
  if (VolumePathParseEx(path, &info) == 0 && info.type == VOLUME_INTERNAL)  // a snapshot, too
    return atoi(info.root + strlen("/volume"));
  int numberAndType[2];
  return VolumePathParse(path, numberAndType) == 1 ? numberAndType[0] : 0;
}
