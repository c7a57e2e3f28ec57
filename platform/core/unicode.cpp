/*
 * Handles UTF-8 text one character at a time and converts between UTF-8 and numbered code pages.
 * Take decodes a character, Upper maps it by a table, and Append encodes it again; upper-casing
 * runs all three, while comparing, counting and checking use Take without writing anything. Bytes
 * that are no UTF-8 travel through as marked values, so damaged text is neither lost nor a reason
 * to stop. Conversions between code pages go to iconv instead.
 */
#include <iconv.h>

#include <bit>

#include "core_internal.h"
#include "unicode_upper.h"

namespace {

// The bit lies above all Unicode characters, so testing it tells a bad byte from a character, and
// the low bits still hold the byte.
constexpr char32_t kNoCharacter = 0x80000000;  // and the value of a byte that is no UTF-8

// Takes the first character off a text that is not empty, or a single byte that begins none.
char32_t Take(std::string_view &text) {
  const auto first = static_cast<unsigned char>(text[0]);
  const int ones = std::countl_one(first);  // the character's length; 0 in ASCII, 1 in the middle of a character
  const auto length = static_cast<size_t>(std::max(ones, 1));
  // The mask keeps the bits behind the length mark. For C3 A9, ones is 2 and the mask 0x1F: 3
  // remains, and the next byte makes it 3 << 6 | 0x29 = 0xE9.
  char32_t code = first & (0x7FU >> ones);
  size_t i = 1;
  for (; i < length && i < text.size() && (text[i] & 0xC0) == 0x80; i++) code = code << 6 | (text[i] & 0x3F);
  // The least code that needs each length: C0 80 decodes to 0, below 0x80, and is refused as
  // overlong. The entry for 1 is out of reach, so a continuation byte can't begin a character.
  static constexpr char32_t kLeast[] = {0, kNoCharacter, 0x80, 0x800, 0x10000};
  const bool surrogate = code >= 0xD800 && code < 0xE000;
  // The length is checked before kLeast is indexed, as ones can be up to 8 and the table ends at
  // 4.
  const bool valid = i == length && length < 5 && code >= kLeast[ones] && code < 0x110000 && !surrogate;
  // After a bad start one byte goes, not the length it claimed, so a good character right behind
  // it is still found.
  text.remove_prefix(valid ? length : 1);
  return valid ? code : kNoCharacter | first;
}

void Append(std::string &text, char32_t code) {
  const auto add = [&text](char32_t byte) { text += static_cast<char>(byte); };
  // A marked byte is written back as the single byte it was, without the mark.
  if (code < 0x80 || code & kNoCharacter) return add(code & 0xFF);
  if (code < 0x800) {
    add(0xC0 | code >> 6);
  } else if (code < 0x10000) {
    add(0xE0 | code >> 12);
    add(0x80 | (code >> 6 & 0x3F));
  } else {
    add(0xF0 | code >> 18);
    add(0x80 | (code >> 12 & 0x3F));
    add(0x80 | (code >> 6 & 0x3F));
  }
  add(0x80 | (code & 0x3F));
}

char32_t Upper(char32_t code) {
  if (code < 0x80) return code >= 'a' && code <= 'z' ? code - 'a' + 'A' : code;  // most names need no search
  // The rows must be sorted by their first character. The search finds the first row that begins
  // after the code, so the one before it is the only candidate.
  const UpperCase *row = std::upper_bound(std::begin(kUpperCase), std::end(kUpperCase), code,
                                          [](char32_t wanted, const UpperCase &each) { return wanted < each.first; });
  if (row == kUpperCase) return code;
  row--;
  const char32_t offset = code - row->first;
  // Where capitals and small letters alternate, a step of 2 keeps them apart: offset 2 maps to
  // upper + 2, while offset 1 is left alone.
  return offset <= row->span && offset % row->step == 0 ? row->upper + offset : code;
}

int Convert(const char *from, const char *to, const char *text, char *converted, int size) {
  if (!text || !converted || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  *converted = '\0';
  const iconv_t converter = iconv_open(to, from);
  if (converter == reinterpret_cast<iconv_t>(-1)) return RECORD(TLIBC_ERR_FAILURE);
  char *in = const_cast<char *>(text), *out = converted;
  // One byte is held back for the terminator, which iconv doesn't write.
  size_t left = strlen(text), room = static_cast<size_t>(size) - 1;
  // Text that can't be converted and a buffer that is too small both end here. What was converted
  // up to then is dropped, and the caller gets an empty string.
  const bool done = iconv(converter, &in, &left, &out, &room) != static_cast<size_t>(-1);
  iconv_close(converter);
  *(done ? out : converted) = '\0';
  return done ? static_cast<int>(out - converted) : RECORD(TLIBC_ERR_FAILURE);
}

constexpr int kDosCodePage = 437;

// What computers without Unicode use in a language's countries.
constexpr struct {
  std::string_view language;
  int codePage;
} kCodePages[] = {{"enu", kDosCodePage}, {"chs", 936}, {"cht", 950}, {"jpn", 932}, {"krn", 949}, {"tha", 874},
                  {"csy", 852},          {"hun", 852}, {"plk", 852}, {"rus", 866}, {"trk", 857}, {"dan", 850},
                  {"fre", 850},          {"ger", 850}, {"ita", 850}, {"nld", 850}, {"nor", 850}, {"ptb", 850},
                  {"ptg", 850},          {"spn", 850}, {"sve", 850}};

}  // namespace

int TLIBCUnicodeUTF8StrUpper(const char *text, char *upper, int size) {
  if (!text || !upper || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  // The result is built apart, so upper may be the same buffer as text.
  std::string result;
  for (std::string_view rest = text; !rest.empty();) Append(result, Upper(Take(rest)));
  if (!CopyText(upper, static_cast<size_t>(size), result)) return RECORD(TLIBC_ERR_FAILURE);
  return static_cast<int>(result.size());
}

int TLIBCUnicodeUTF8StrCaseCmp(const char *a, const char *b) {
  if (!a || !b) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  std::string_view left = a, right = b;
  while (!left.empty() && !right.empty()) {
    // Characters are compared by their codes, not by a language's order. A bad byte sorts behind
    // every character because of its mark.
    const char32_t one = Upper(Take(left)), other = Upper(Take(right));
    if (one != other) return one < other ? -1 : 1;
  }
  // One text has ended: the one with something left is the greater, and two that ended together
  // are equal.
  return !left.empty() - !right.empty();
}

int TLIBCUnicodeUTF8StrCountChar(const char *text) {
  if (!text) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  int count = 0;
  // A byte that is no UTF-8 counts as one character.
  for (std::string_view rest = text; !rest.empty(); count++) Take(rest);
  return count;
}

int TLIBCUnicodeIsUTF8(const char *text) {
  if (!text) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  for (std::string_view rest = text; !rest.empty();)
    if (Take(rest) & kNoCharacter) return 0;
  return 1;
}

int TLIBCCodePageGet(int, int *codePage) {
  if (!codePage) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  *codePage = kDosCodePage;
  return 0;
}

// The language must match in lower case, as in "jpn" for 932. A null or unknown one is a bad
// parameter.
int TLIBCCodepageValueParse(int, const char *language) {
  for (const auto &each : kCodePages)
    if (language && each.language == language) return each.codePage;
  return RECORD(TLIBC_ERR_BAD_PARAMETER);
}

int TLIBCUnicodeStrCPToUTF8(int codePage, const char *text, char *converted, int size) {
  // The name for iconv, such as "CP932", is a temporary that lives until Convert has returned.
  return Convert(Format("CP%d", codePage).c_str(), "UTF-8", text, converted, size);
}

int TLIBCUnicodeStrUTF8ToCP(int codePage, const char *text, char *converted, int size) {
  return Convert("UTF-8", Format("CP%d", codePage).c_str(), text, converted, size);
}
