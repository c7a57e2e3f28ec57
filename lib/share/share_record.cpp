#include "common/common.h"

#include "share/share_internal.h"

namespace {

// A stored share is thirteen texts, each with its NUL: name, version, comment, path, the three lists, and six numbers.
constexpr char kVersion[] = "v1";
constexpr size_t kTexts = 7, kFields = 13;

bool IsControl(char letter) { return static_cast<unsigned char>(letter) < ' ' || letter == '\x7F'; }
bool IsPlain(std::string_view text) { return std::none_of(text.begin(), text.end(), IsControl); }

std::string_view OrEmpty(const char *text) { return text ? text : ""; }

}  // namespace

std::optional<std::string> PackShare(const TEBOSHARE &share, Place caller) {
  if (!share.szName || !share.szPath || share.browseable < 0 || share.ftpLimits < 0)
    return TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line), std::nullopt;
  if (!BlTLIBIsShareName(share.szName)) return TLIBCErrSetEx(kErrBadShareName, caller.file, caller.line), std::nullopt;
  // A line break would add a line of its own to Samba's configuration.
  if (*share.szPath != '/' || !IsPlain(share.szPath) || !IsPathForSamba(share.szPath))
    return TLIBCErrSetEx(kErrBadPath, caller.file, caller.line), std::nullopt;
  const std::string_view lists[] = {OrEmpty(share.szDeny), OrEmpty(share.szReadWrite), OrEmpty(share.szReadOnly)};
  if (!std::all_of(std::begin(lists), std::end(lists), IsPlain))
    return FAIL_AT(caller, kErrBadParameter, "A list of share %s has a line break", share.szName);

  std::string packed;
  const auto add = [&](std::string_view text) { packed.append(text) += '\0'; };
  add(share.szName);
  add(kVersion);
  add(OrEmpty(share.szComment));
  add(share.szPath);
  for (const std::string_view list : lists) add(list);
  for (const int number : {2, share.browseable, share.ftpLimits, static_cast<int>(share.status)})
    add(std::to_string(number));
  const std::string keyLength = std::to_string(share.keyLength);
  const size_t others = packed.size() + keyLength.size() + 2;
  size_t size = others;  // the length counts its own digits
  while (others + std::to_string(size).size() != size) size = others + std::to_string(size).size();
  add(std::to_string(size));
  add(keyLength);
  return packed;
}

int UnpackShare(std::string_view packed, TEBOSHARE **share, Place caller) {
  std::string_view fields[kFields];
  long long numbers[kFields - kTexts];
  size_t start = 0;
  for (size_t i = 0; i < kFields; i++) {
    const size_t end = packed.find('\0', start);
    const bool isWhole = end != std::string_view::npos;
    fields[i] = packed.substr(start, end - start);
    start = end + 1;
    const auto number = isWhole && i >= kTexts ? ParseNumber<long long>(fields[i]) : 0;
    if (!isWhole || !number) return FAIL_AT(caller, kErrBufferTooSmall, "A stored share is damaged");
    if (i >= kTexts) numbers[i - kTexts] = *number;
  }

  const size_t length = static_cast<size_t>(fields[kTexts].data() - packed.data());
  void *block = *share;
  int unknownSize = 0;
  if (TLIBCCheckAndRealloc(&block, &unknownSize, static_cast<int>(sizeof(TEBOSHARE) + length)) < 0)
    return FAILED("TLIBCCheckAndRealloc failed. teboerr=0x%04X", TLIBCErrGet());
  *share = static_cast<TEBOSHARE *>(block);
  char *const texts = reinterpret_cast<char *>(*share + 1);
  packed.copy(texts, length);
  const auto place = [&](size_t field) { return texts + (fields[field].data() - packed.data()); };
  // Earlier versions let line breaks in, and some callers quote names as Samba's configuration does.
  const auto clean = [&](size_t field, auto isOut) {
    std::replace_if(place(field), place(field) + fields[field].size(), isOut, ' ');
  };
  clean(2, IsControl);
  for (const size_t list : {4, 5, 6}) clean(list, [](char letter) { return letter == '"' || IsControl(letter); });
  **share = {.szName = place(0),
             .szComment = place(2),
             .szPath = place(3),
             .szDeny = place(4),
             .szReadWrite = place(5),
             .szReadOnly = place(6),
             .format = static_cast<int32_t>(numbers[0]),
             .browseable = static_cast<int32_t>(numbers[1]),
             .ftpLimits = static_cast<int32_t>(numbers[2]),
             .status = static_cast<uint32_t>(numbers[3]),
             .cbPacked = static_cast<uint32_t>(numbers[4]),
             .keyLength = static_cast<int32_t>(numbers[5])};
  return 0;
}

TEBOSHARE *TEBOShareAlloc(const TEBOSHARE *values) {
  if (!values) return RECORD(kErrBadParameter);
  const auto packed = PackShare(*values);
  Share share;
  if (packed) UnpackShare(*packed, Out(share));
  return share.release();
}

void TEBOShareFree(TEBOSHARE *share) { free(share); }

void *TEBOShareDBPack(const TEBOSHARE *share) {
  if (!share) return RECORD(kErrBadParameter);
  const auto packed = PackShare(*share);
  if (!packed) return nullptr;
  if (packed->size() != share->cbPacked) return RECORD(kErrBadParameter);  // changed since it was allocated
  auto *copy = static_cast<char *>(malloc(packed->size()));
  if (!copy) return FAIL(kErrNoMemory, "errno=%d/%m, malloc failed.\n", errno);
  packed->copy(copy, packed->size());
  return copy;
}

int TEBOShareDBUnpack(const void *packed, TEBOSHARE **share) {
  if (!packed || !share) return RECORD(kErrBadParameter);
  const char *end = static_cast<const char *>(packed);
  for (size_t i = 0; i < kFields; i++) end += strlen(end) + 1;
  return UnpackShare({static_cast<const char *>(packed), end}, share);
}

int TLIBShareIsEqual(const TEBOSHARE *a, const TEBOSHARE *b) {
  if (!a || !b) return 0;
  for (const auto text : {&TEBOSHARE::szName, &TEBOSHARE::szComment, &TEBOSHARE::szPath, &TEBOSHARE::szDeny,
                          &TEBOSHARE::szReadWrite, &TEBOSHARE::szReadOnly})
    if (!(a->*text) || !(b->*text) || strcmp(a->*text, b->*text) != 0) return 0;
  return a->browseable == b->browseable && a->ftpLimits == b->ftpLimits && a->status == b->status &&
         a->keyLength == b->keyLength;
}
