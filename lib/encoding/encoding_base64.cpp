#include "common/common.h"

#include <tebosdk/encoding.h>

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
char buffer[3072];

int Value(char character) {
  const char *found = character ? strchr(kAlphabet, character) : nullptr;
  return found ? static_cast<int>(found - kAlphabet) : -1;
}

}  // namespace

char CBase64Table(int value) { return kAlphabet[value & 63]; }

int SzBase64EncodeFull(const void *input, int length, char *output, int, int size, int, int stopAtNul) {
  if (!input || !output) return 0;
  if (size <= 0) return 1;
  memset(output, 0, static_cast<size_t>(size));
  const auto *bytes = static_cast<const unsigned char *>(input);
  for (; length > 0 && size > 4; bytes += 3, length -= 3, output += 4, size -= 4) {
    if (stopAtNul && *bytes == 0) break;
    const int second = length > 1 ? bytes[1] : 0, third = length > 2 ? bytes[2] : 0;
    output[0] = CBase64Table(bytes[0] >> 2);
    output[1] = CBase64Table(bytes[0] << 4 | second >> 4);
    output[2] = length > 1 ? CBase64Table(second << 2 | third >> 6) : '=';
    output[3] = length > 2 ? CBase64Table(third) : '=';
  }
  return 1;
}

char *SzBase64EncodeBuf(const void *input, int length, int stopAtNul) {
  return SzBase64EncodeFull(input, length, buffer, 0, sizeof buffer, 0, stopAtNul) ? buffer : nullptr;
}

char *SzBase64EncodeBuffer(const void *input, int length) { return SzBase64EncodeBuf(input, length, 0); }
char *SzBase64EncodeOneLine(const void *input, int length) { return SzBase64EncodeBuf(input, length, 1); }

int TEBOEncodingBase64Decode(const char *text, size_t length, void *output, size_t *size) {
  if (!text || !output || !size) return 0;
  auto *bytes = static_cast<unsigned char *>(output);
  const size_t room = std::exchange(*size, 0);
  size_t at = 0;
  while (at < length) {
    int values[4] = {-1, -1, -1, -1};
    size_t given = 0;  // characters of this group before its padding
    while (given < 4 && at + given < length && (values[given] = Value(text[at + given])) >= 0) given++;
    const size_t padding = 4 - given;
    // Each character after the first completes a byte.
    for (size_t i = 1; i < given; i++) {
      if (*size == room) return 0;
      bytes[(*size)++] = static_cast<unsigned char>(values[i - 1] << (2 * i) | values[i] >> (6 - 2 * i));
    }
    if (padding > 0) {
      return padding <= 2 && at + 4 == length && text[at + 3] == '=' && (padding == 1 || text[at + 2] == '=');
    }
    at += 4;
  }
  return 1;
}
