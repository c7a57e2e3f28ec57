// UTF-8, character by character.
#pragma once

#include <stdint.h>

#include <optional>
#include <string>

// The number of bytes that the first byte of a character announces; 0 when none begins with it.
inline int SequenceLength(unsigned char first) {
  if (first < 0x80) return 1;
  if (first >= 0xC2 && first <= 0xDF) return 2;
  if (first >= 0xE0 && first <= 0xEF) return 3;
  if (first >= 0xF0 && first <= 0xF4) return 4;
  return 0;
}

// One character, which must be encoded in the shortest form and no half of a surrogate pair.
inline std::optional<uint32_t> DecodeCharacter(const unsigned char *text, int length) {
  if (length == 1) return *text;
  uint32_t character = *text & (0x7F >> length);
  for (int i = 1; i < length; i++) {
    if ((text[i] & 0xC0) != 0x80) return std::nullopt;
    character = character << 6 | (text[i] & 0x3F);
  }
  constexpr uint32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  if (character < kSmallest[length] || character > 0x10FFFF || (character >= 0xD800 && character <= 0xDFFF))
    return std::nullopt;
  return character;
}

// Gives the character's one or two units of UTF-16 to put(uint32_t).
template <class Put>
void PutUtf16(uint32_t character, const Put &put) {
  if (character < 0x10000) return put(character);
  put(0xD800 + ((character - 0x10000) >> 10));
  put(0xDC00 + ((character - 0x10000) & 0x3FF));
}

// The text with a question mark for each byte that belongs to no character.
inline std::string ValidUtf8(const std::string &text) {
  std::string valid;
  for (size_t at = 0; at < text.size();) {
    const auto *start = reinterpret_cast<const unsigned char *>(text.c_str()) + at;
    const int length = SequenceLength(*start);
    const bool isCharacter = length && DecodeCharacter(start, length);
    valid += isCharacter ? text.substr(at, static_cast<size_t>(length)) : "?";
    at += isCharacter ? static_cast<size_t>(length) : 1;
  }
  return valid;
}

// The most of a text that fits into so many bytes and ends with a whole character.
inline std::string_view CutUtf8(std::string_view text, size_t size) {
  if (text.size() <= size) return text;
  while (size > 0 && (text[size] & 0xC0) == 0x80) size--;
  return text.substr(0, size);
}
