// The engine below key files, section files and single lines: a file is read as a whole, changed as one text and
// replaced as a whole. The parts of a text that are handed out here point into it.
#pragma once

#include "base/change.h"
#include "core_internal.h"

// The content of a file; nothing, recorded, when it can't be read.
std::optional<std::string> ReadText(const char *path);

// A file under change whose failures are recorded.
class TextFile : public FileChange {
 public:
  enum IfMissing { kFail, kCreate };
  TextFile(const char *path, IfMissing ifMissing) : FileChange(path, {.create = ifMissing == kCreate}) {
    if (Code()) RECORD(Code());
  }
  int Save(int result) {  // the result, or -1 when the file can't be replaced
    const int code = FileChange::Save();
    return code ? RECORD(code) : result;
  }
};

inline bool IsEmpty(const char *text) { return !text || !*text; }

// Fills a caller's buffer with what fits and gives its length; without a buffer the whole length.
int GiveText(std::string_view text, char *buffer, int size);

// Takes the first line, with its line end, off a text that is not empty.
std::string_view TakeLine(std::string_view &rest);
// Adds a line; it and the last one before it may lack their line ends.
void AppendLine(std::string &text, std::string_view line);

// The name in the header line of a section; nothing for every other line.
std::optional<std::string_view> SectionName(std::string_view line);

// A line that sets a key to a value. The value comes without its quotes; a comment's key keeps its mark.
struct KeyLine {
  std::string_view key, value;
};
std::optional<KeyLine> ParseKeyLine(std::string_view line, std::string_view separator = "=");
std::vector<KeyLine> KeyLines(std::string_view text, std::string_view separator = "=");  // of each key the first
int Store(PTLIBSZHASH *pairs, const KeyLine &line);
std::optional<std::string_view> FindValue(std::string_view text, std::string_view key);

// Line formats hold two "%s", for the key and the value. They come from callers, so printf never sees them.
inline constexpr char kQuoted[] = "%s=\"%s\"\n";

// Replaces the first line of the key or adds one at the end. False, recorded, when the line would not read back.
bool SetKey(std::string &text, std::string_view key, std::string_view value, std::string_view format);
bool SetKeys(std::string &text, PTLIBSZHASH pairs, std::string_view format);
int RemoveKey(std::string &text, std::string_view key, std::string_view format = kQuoted);  // lines removed
bool RemoveKeys(std::string &text, PTLIBSZHASH keys, std::string_view format);
