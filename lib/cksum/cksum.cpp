#include "common/common.h"

#include <tebosdk/cksum.h>

#include <array>

#include "common/foreign_files.h"
#include "common/tmp_files.h"
#include "common/tree.h"

namespace {

constexpr char kLast[] = "/tmp/cksum.tmp";

constexpr std::array<uint32_t, 256> kCrcs = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < 256; i++) {
    uint32_t crc = i;
    for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    table[i] = crc;
  }
  return table;
}();

// The CRC-32 of a whole file; nothing when it can't be read.
std::optional<uint32_t> CrcOf(const std::string &path) {
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  if (!file) return std::nullopt;
  std::vector<uint8_t> block(1 << 18);
  uint32_t crc = ~0U;
  for (;;) {
    const ssize_t count = TEMP_FAILURE_RETRY(read(file.Get(), block.data(), block.size()));
    if (count < 0) return std::nullopt;
    if (count == 0) return ~crc;
    for (ssize_t i = 0; i < count; i++) crc = kCrcs[(crc ^ block[i]) & 0xFF] ^ crc >> 8;
  }
}

// A file's CRC and size as a list has them. What is no regular file has fixed ones.
std::optional<std::string> Describe(const std::string &path, const struct stat &file) {
  const auto size = static_cast<long long>(file.st_size);
  if (S_ISLNK(file.st_mode)) return Format("0 %lld", size);
  if (!S_ISREG(file.st_mode) && !S_ISDIR(file.st_mode)) return "0 0";
  const auto crc = CrcOf(path);
  return crc ? std::optional(Format("%u %lld", *crc, size)) : std::nullopt;
}

// The folder of a file that a list names: below the listed one, and not behind a link.
Fd FolderOf(const Fd &top, std::string_view name) {
  const auto steps = Split(name, "/");
  if (std::find(steps.begin(), steps.end(), "..") != steps.end()) return Fd();
  return OpenBelow(top.Get(), name.substr(0, name.rfind('/') + 1));
}

// The fields of a line. One that is too long goes on as the next one.
class Fields {
 public:
  explicit Fields(std::string_view line) : rest_(line) {}
  std::string Next(size_t most = 15) {
    rest_.remove_prefix(std::min(rest_.size(), rest_.find_first_not_of(" \t")));
    const std::string field(rest_.substr(0, std::min(most, rest_.find_first_of(" \t"))));
    rest_.remove_prefix(field.size());
    return field;
  }
  std::optional<int64_t> NextNumber() { return ParseNumber<int64_t>(Next()); }

 private:
  std::string_view rest_;
};

struct Totals {
  int64_t sizes = 0, offsets = 0, sums = 0;
};

int CheckFile(const Fd &top, std::string_view line, Totals *totals, std::string *last) {
  Fields fields(line);
  const std::string crc = fields.Next(), size = fields.Next(), name = fields.Next(255);
  const auto offset = fields.NextNumber(), sum = fields.NextNumber();
  if (crc.empty() || size.empty() || name.empty() || !offset || !sum) return kErrMismatch;
  const Fd folder = FolderOf(top, name);
  const std::string path = Format("/proc/self/fd/%d/%s", folder.Get(), name.c_str() + name.rfind('/') + 1);
  struct stat file;
  if (!folder || lstat(path.c_str(), &file) != 0) return kErrStat;
  const auto found = Describe(path, file);
  if (!found) return kErrQuery;
  *last = *found;
  int64_t place = *offset, foundSum, foundSize;
  if (const int code = ErrTEBOICheckSum(path.c_str(), &place, &foundSum, &foundSize)) return code;
  if (foundSum != *sum || ParseNumber<int64_t>(size) != foundSize) return kErrMismatch;
  if (*found != crc + ' ' + size) return kErrMismatch;
  totals->sizes += foundSize;
  totals->offsets += *offset;
  totals->sums += foundSum;
  return 0;
}

bool IsEnd(std::string_view line, const Totals &totals) {
  Fields fields(line.substr(1));
  return fields.Next() == "Tebocksum" && fields.NextNumber() == totals.sizes && fields.NextNumber() == totals.offsets &&
         fields.NextNumber() == totals.sums;
}

int CheckAll(const Fd &top, ShortLines &list, int strict, std::string *last) {
  Totals totals;
  bool hasFiles = false;
  while (const auto line = list.Next()) {
    if (line->starts_with('#')) return hasFiles && IsEnd(*line, totals) ? 0 : kErrMismatch;
    if (const int code = CheckFile(top, *line, &totals, last)) return code;
    hasFiles = true;
  }
  return hasFiles && !strict && list.IsAtEnd() ? 0 : kErrMismatch;
}

// A device or FIFO that another user put in the list's place could be read without end.
Fd OpenList(const Fd &top) {
  Fd file(openat(top.Get(), "checksum.tebo", O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode)) return Fd();
  return file;
}

}  // namespace

int ErrTEBOICheckSum(const char *path, int64_t *offset, int64_t *sum, int64_t *size) {
  if (INVALID(!path || !offset || !sum || !size)) return kErrBadParameter;
  struct stat file;
  if (lstat(path, &file) != 0) return kErrStat;
  const auto give = [&](int64_t place, int64_t itsSum) { return *size = 0, *offset = place, *sum = itsSum, 0; };
  if (S_ISBLK(file.st_mode)) return give(0x75, 0x9F8);
  if (S_ISCHR(file.st_mode)) return give(0x82, 0x716);
  if (S_ISFIFO(file.st_mode)) return give(0x33, 0x720);
  if (file.st_size == 0) return give(0, 0xACF);

  const int64_t length = file.st_size;
  int64_t place = *offset < 0 ? random() % length : *offset - length;
  if (place < 0) return kErrBadPosition;
  if (place > length - 4) place = place > 3 ? place - 4 : std::max<int64_t>(length - 4, 0);
  *size = length;
  *offset = place;
  if (S_ISLNK(file.st_mode)) return *sum = place, 0;
  const Fd fd = Open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  if (!fd) return kErrOpen;
  uint8_t bytes[4] = {};
  const auto wanted = static_cast<size_t>(std::min<int64_t>(length, 4));
  if (pread(fd.Get(), bytes, wanted, place) != static_cast<ssize_t>(wanted)) return kErrRead;
  *sum = bytes[0] + bytes[1] + bytes[2] + bytes[3];
  return 0;
}

int ErrTEBOIParseTwoCols(const char *crc, const char *size) {
  if (INVALID(!crc || !size)) return kErrBadParameter;
  const auto line = IsOwnFile(kLast) ? ReadFirstLine(kLast) : std::nullopt;
  if (!line) return kErrOpen;
  Fields fields(*line);
  return fields.Next() == crc && fields.Next() == size ? 0 : kErrMismatch;
}

int ErrTEBOICheckDir(const char *folder, int strict) {
  if (!folder || !*folder) return kErrEmptyPath;
  const Fd top = Open(folder, O_PATH | O_DIRECTORY);
  constexpr size_t kLongestLine = 511;
  ShortLines list(top ? OpenList(top) : Fd(), kLongestLine);
  if (!list) return kErrOpen;
  std::string last;
  const int code = CheckAll(top, list, strict, &last);
  // Only for those who go on comparing with ErrTEBOIParseTwoCols.
  if (!last.empty()) ReplaceFile(kLast, last + '\n', 0644, Links::kReplace);
  return code;
}

int ErrTEBOUpdateCksum(const char *folder) { return ErrTEBOICheckDir(folder, 1); }
int ErrTEBOUpdateCksum1(const char *folder) { return ErrTEBOICheckDir(folder, 0); }
