/*
 * Gives C callers operations on zero-terminated strings: splitting, trimming, replacing, joining,
 * formatting and escaping. Where a result may outgrow its input, it is built apart and reaches the
 * caller's buffer at the end; trimming, deleting and lower-casing work in place, as they can't
 * make a text longer. Strings that grow on the heap come from malloc's family and belong to the
 * caller.
 */
#include "core_internal.h"

// The wanted text must not be empty: it would be found at once without moving on, and the loop
// would not end.
int ReplaceEach(std::string &text, std::string_view wanted, std::string_view replacement) {
  std::string result;
  std::string_view rest = text;
  int count = 0;
  // The search goes on behind each match, so replacements aren't searched again and matches don't
  // overlap: "aaa" with "aa" replaced by "b" becomes "ba", a count of 1.
  for (size_t at; (at = rest.find(wanted)) != std::string_view::npos; count++) {
    result.append(rest.substr(0, at)).append(replacement);
    rest.remove_prefix(at + wanted.size());
  }
  // Until here rest points into text, so text may change only now.
  text = result.append(rest);
  return count;
}

int TLIBCStrTok(const char *text, const char *delimiters, PTLIBSZLIST *pieces) {
  if (!text || !delimiters || !pieces || !*pieces) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  int count = 0;
  for (const std::string_view piece : Split(text, delimiters)) {
    if (TLIBCSzListPush(pieces, std::string(piece).c_str()) < 0) return -1;
    count++;
  }
  return count;
}

// Unlike a split into words, this keeps empty fields: "a,,b" gives three, and an empty text gives
// one empty field. A null text gives none.
int TLIBCStrSep(const char *text, const char *delimiters, PTLIBSZLIST *fields) {
  if (!delimiters || !fields || !*fields) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  if (!text) return 0;
  for (int count = 1;; count++) {
    const size_t length = strcspn(text, delimiters);
    if (TLIBCSzListPush(fields, std::string(text, length).c_str()) < 0) return -1;
    // The field ended at the terminator, so it was the last. Otherwise exactly one delimiter is
    // stepped over.
    if (!text[length]) return count;
    text += length + 1;
  }
}

int TLIBCStrTokIndex(const char *text, const char *delimiters, int index, char *piece, int size) {
  if (!text || !delimiters || index < 0 || !piece || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto pieces = Split(text, delimiters);
  const auto wanted = static_cast<size_t>(index);
  // An index past the last piece is no error: 0 is returned and the buffer stays as it was.
  if (wanted >= pieces.size()) return 0;
  return CopyText(piece, static_cast<size_t>(size), pieces[wanted]) ? 1 : RECORD(TLIBC_ERR_FAILURE);
}

int TLIBCStrTrimSpace(char *text, int) {
  if (!text) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  // The trimmed part lies within text and begins no earlier than it, so copying forward in place
  // works and leaves room for the terminator.
  const std::string_view trimmed = Trim(text);
  *std::copy(trimmed.begin(), trimmed.end(), text) = '\0';
  return 0;
}

int TLIBCStrReplace(char *buffer, const char *text, const char *replacement, int, int size) {
  if (!buffer || !text || !*text || !replacement || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  std::string result = buffer;
  const int count = ReplaceEach(result, text, replacement);
  // The size counts the terminator: a result of 4 characters needs 5. When it doesn't fit, the
  // buffer keeps its old text.
  if (result.size() >= static_cast<size_t>(size)) return RECORD(TLIBC_ERR_FAILURE);
  memcpy(buffer, result.c_str(), result.size() + 1);
  return count;
}

// Deletes the first occurrence alone and tells by 1 or 0 whether there was one.
int TLIBCStrDelete(char *buffer, const char *text) {
  if (!buffer || !text || !*text) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  char *found = strstr(buffer, text);
  if (!found) return 0;
  const char *rest = found + strlen(text);
  // Source and target overlap, which memcpy doesn't allow. The extra byte brings the terminator
  // along.
  memmove(found, rest, strlen(rest) + 1);
  return 1;
}

// Letters outside ASCII stay: their lower-case form may need more room.
int TLIBCStrCaseLower(char *text) {
  if (!text) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  for (; *text; text++)
    if (*text >= 'A' && *text <= 'Z') *text = static_cast<char>(*text - 'A' + 'a');
  return 0;
}

// A null *buffer starts a new string. The text must not lie in *buffer itself, as realloc may move
// that block before the text is read.
int TLIBCStrCat(char **buffer, const char *text) {
  if (!buffer || !text) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const size_t length = *buffer ? strlen(*buffer) : 0, added = strlen(text) + 1;
  auto *grown = static_cast<char *>(realloc(*buffer, length + added));
  // After a failed realloc the old block is still valid and stays with the caller.
  if (!grown) return RECORD(TLIBC_ERR_NO_MEMORY);
  memcpy(grown + length, text, added);
  *buffer = grown;
  return 0;
}

// The text comes from vasprintf, so the caller gives it back through TLIBCStrPut.
char *TLIBCStrGet(const char *format, ...) {
  if (!format) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  va_list arguments;
  va_start(arguments, format);
  char *text = nullptr;
  const int length = vasprintf(&text, format, arguments);
  va_end(arguments);
  return length < 0 ? RECORD(TLIBC_ERR_NO_MEMORY), nullptr : text;
}

void TLIBCStrPut(char *text) { free(text); }

// ":" becomes "\c", "\" becomes "\\".
int TLIBCStrEncodeColon(const char *text, char *encoded, int size) {
  if (!text || !encoded || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  std::string result;
  for (; *text; text++) {
    if (*text == ':')
      result += "\\c";
    else
      result.append(*text == '\\' ? 2 : 1, *text);
  }
  return CopyText(encoded, static_cast<size_t>(size), result) ? 0 : RECORD(TLIBC_ERR_FAILURE);
}

// Undoes the encoding. A backslash before anything but "c" or another backslash stays as it is.
int TLIBCStrDecodeColon(const char *text, char *decoded, int size) {
  if (!text || !decoded || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  std::string result;
  for (; *text; text++) {
    const bool escaped = *text == '\\' && (text[1] == 'c' || text[1] == '\\');
    // Both characters of an escape are consumed together, so "\\c" gives "\c": its second
    // backslash can't begin another escape with the "c".
    if (escaped) text++;
    result += escaped && *text == 'c' ? ':' : *text;
  }
  return CopyText(decoded, static_cast<size_t>(size), result) ? 0 : RECORD(TLIBC_ERR_FAILURE);
}

int TLIBCCheckAndRealloc(void **block, int *size, int needed) {
  if (!block || !size || needed < 0) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  // The size counts only while there is a block. One that is large enough is kept, so blocks don't
  // shrink.
  if (*block && *size >= needed) return 0;
  // At least one byte is asked for, as realloc with 0 may free the block and return null, which
  // would look like a failure.
  void *grown = realloc(*block, static_cast<size_t>(needed ? needed : 1));
  if (!grown) return RECORD(TLIBC_ERR_NO_MEMORY);
  *block = grown;
  *size = needed;
  return 0;
}
