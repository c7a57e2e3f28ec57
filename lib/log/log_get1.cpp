/*
 * Appends a class's log to the caller's file, converted to six columns parted by tabs. The ".0"
 * file goes first and the current one after it, so that older entries come before newer ones.
 * Append reads each of them whole, has Parse split every line, and writes the converted text in
 * one go.
 */
#include "common/common.h"

#include <tebosdk/log.h>

#include "log/log_internal.h"

namespace {

struct Entry {
  std::string_view level, time, user, text;
};

// Takes a line apart at its tabs; the text may hold further ones.
std::optional<Entry> Parse(std::string_view line) {
  constexpr const char *names[] = {"szLevel", "szTime", "szUser", "saveptr"};
  std::string_view fields[4], rest = line;
  for (int i = 0; i < 4; i++) {
    fields[i] = i < 3 ? rest.substr(0, rest.find('\t')) : rest;
    // Without a tab the whole rest becomes this field, so the next one is empty and the line is
    // rejected here.
    if (fields[i].empty()) {
      LOG(LOG_DEBUG, "Bad Log format %s: %s", names[i], std::string(line).c_str());
      return std::nullopt;
    }
    rest.remove_prefix(std::min(fields[i].size() + 1, rest.size()));
  }
  fields[2].remove_suffix(1);  // the colon after the name
  return Entry{fields[0], fields[1], fields[2], fields[3]};
}

int Append(const std::string &log, const Fd &out) {
  const auto entries = ReadFile(log);
  // A log that doesn't exist yet counts as empty.
  if (!entries) return errno == ENOENT ? 0 : FAIL(kErrOpen, "input log file open failed []%d", errno);

  std::string levels[4], text;
  // The names are copied into strings because each call reuses the same static buffer.
  for (int level = 1; level <= 3; level++) levels[level] = TEBOLogConvertType(level, "enu");
  for (std::string_view line : Split(*entries, "\n")) {
    const auto entry = Parse(line);
    if (!entry) continue;
    const int level = entry->level == "err" ? 3 : entry->level == "warning" ? 2 : 1;
    // A "warning" line of bob becomes 2, the level's name, the time, TEBOLOG, bob and the text.
    text += std::to_string(level) + '\t' + levels[level];
    for (std::string_view field : {entry->time, std::string_view("TEBOLOG"), entry->user, entry->text})
      (text += '\t') += field;
    text += '\n';
  }
  return WriteAll(out.Get(), text) ? 0 : FAIL(kErrWrite, "output log file write failed []%d", errno);
}

}  // namespace

int TEBOLogGet1(int logClass, const char *output) {
  if (INVALID(!output || !*output)) return -1;
  const char *log = FindLogClass(logClass).file;
  if (!log) return RECORD(kErrBadParameter);
  const Fd out = Open(output, O_WRONLY | O_CREAT | O_APPEND);  // the caller's file
  if (!out) return FAIL(kErrOpen, "output log file open failed []%d", errno);
  // Root comes only after the output is open, so that the caller's own rights decide about that
  // file.
  const AsRoot root;
  const int older = Append(std::string(log) + ".0", out), newer = Append(log, out);
  return older < 0 || newer < 0 ? -1 : 0;
}
