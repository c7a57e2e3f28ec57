/*
 * Builds the names of the files that hold LUNs, takes such names apart again, and reads small
 * facts from these files and from the kernel's target tree. IscsiLunFile and IscsiLunFileNameOf
 * mirror each other, so a change to the form of a name belongs in both. Where a name alone is
 * ambiguous, the parser opens the file through IsPoolFile.
 */
#include "common/common.h"

#include "common/iscsi/iscsi_lun_files.h"

#include <tebosdk/iscsipool.h>
#include <tebosdk/volume.h>

namespace {

constexpr std::string_view kLunPrefix = "iSCSI_", kExtents = "Extent_";

}  // namespace

std::string LioObjectName(const std::string &lun) { return lun == "hba_info" || lun == "hba_mode" ? "," + lun : lun; }

std::optional<uint64_t> IscsiExtentCount(const char *kind, const char *lun, const char *what) {
  const AsRoot root;
  const std::string object = Format("/sys/kernel/config/target/core/%s/%s", kind, LioObjectName(lun).c_str()),
                    info = ReadFile(object + "/info").value_or(""), name = std::string("    ") + what + ": ";
  // The blanks before the name and the colon behind it make the match whole, so that a longer name
  // with the same ending isn't taken.
  for (const std::string_view line : Split(info, "\n"))
    if (line.starts_with(name)) return ParseNumber<uint64_t>(line.substr(name.size()));
  return std::nullopt;
}

int IscsiPoolNumber(const std::string &path) {
  const int number = TEBOVolIDParse(path.c_str());
  // The slashes keep numbers whole: with 1, "/volume1" and "/volume1/a" match, but "/volume10"
  // doesn't.
  return (path + "/").starts_with(Format("/volume%d/", number)) ? number : 0;
}

bool IsPoolFile(const std::string &path, int kind) {
  const unsigned char signature[] = {0x33, 0x06, 0x14, 0x18, 0x52, 0x25, 0x86, 0x08, static_cast<uint8_t>(kind),
                                     0,    0,    0};
  constexpr off_t kPlace = 8;
  unsigned char head[sizeof signature];
  // O_NONBLOCK keeps a FIFO under that name from blocking the open, and O_NOFOLLOW refuses a
  // symbolic link.
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  return file && pread(file.Get(), head, sizeof head, kPlace) == sizeof head &&
         memcmp(head, signature, sizeof head) == 0;
}

std::string IscsiLunFolder(const std::string &volume) { return volume + "/@iSCSITrg"; }

std::string IscsiLunFile(const ISCSI_LUN_STRUCT &lun, int piece) {
  return Format("%s/iSCSI_%d_%s%s_%0*d", IscsiLunFolder(lun.rootpath).c_str(), lun.lid, lun.vaai ? kExtents.data() : "",
                lun.name, lun.bkp_obj ? 5 : 3, piece);
}

bool IsIscsiVolumeMounted(const char *volume) {
  struct stat system, mounted;
  return stat("/", &system) == 0 && stat(volume, &mounted) == 0 && mounted.st_dev != system.st_dev;
}

std::optional<IscsiLunFileName> IscsiLunFileNameOf(const std::string &folder, std::string_view file) {
  if (!file.starts_with(kLunPrefix)) return std::nullopt;
  // In "iSCSI_3_my_lun_002", name is 8 and end is 14, which gives lid 3, "my_lun" and piece 2.
  // Without a second "_", npos + 1 wraps to 0.
  const size_t name = file.find('_', kLunPrefix.size()) + 1, end = file.rfind('_');
  if (name == 0 || end <= name) return std::nullopt;
  const std::string_view digits = file.substr(end + 1);
  const auto lid = ParseNumber(file.substr(kLunPrefix.size(), name - 1 - kLunPrefix.size())),
             piece = ParseNumber(digits);
  if (!lid || !piece || (digits.size() != 3 && digits.size() != 5)) return std::nullopt;
  IscsiLunFileName result{*lid, std::string(file.substr(name, end - name)), *piece, false, digits.size() == 5};
  // The length test comes first so that a LUN named just "Extent_" isn't left with an empty name.
  if (result.name.size() > kExtents.size() && result.name.starts_with(kExtents) &&
      IsPoolFile(folder + "/" + std::string(file), ISCSI_POOL_MAP)) {
    result.isMap = true;
    result.name.erase(0, kExtents.size());
  }
  return result;
}

std::optional<uint64_t> ReadPoolNumber(const std::string &path, off_t place, size_t size) {
  unsigned char bytes[sizeof(uint64_t)] = {};
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW);
  // At most 8 bytes may be asked for, the size of the buffer. A short read counts as a failure.
  if (!file || pread(file.Get(), bytes, size, place) != static_cast<ssize_t>(size)) return std::nullopt;
  uint64_t number = 0;
  for (size_t i = size; i-- > 0;) number = number << 8 | bytes[i];  // its lowest byte comes first
  return number;
}

bool IsPoolBodyEmpty(const std::string &path) {
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  // SEEK_DATA fails with ENXIO when only a hole, or nothing, follows the head, so a long but
  // sparse file is empty as well. Other errors give false.
  return file ? lseek(file.Get(), kPoolHead, SEEK_DATA) < 0 && errno == ENXIO : errno == ENOENT;
}
