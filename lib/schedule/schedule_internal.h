#pragma once

#include <string>
#include <string_view>

inline constexpr char kCrontab[] = "/etc/crontab";

// With a longer one, each blank counted, the daemon runs no job of the whole file.
inline constexpr size_t kLongestCommand = 990;

// The daemon ends a command at a "%", unless a backslash stands before it.
std::string EscapePercents(std::string_view command);

// The command of a line of the crontab as a shell gets it, with single blanks between its words, but within quotes as they
// are; empty where the line is no job.
std::string CommandOf(std::string_view line);

// Which lines of the crontab a text means: those with exactly this command, so that "backup" is not "backup --task 2".
// Where there is none, the text is part of a command, and means the lines that hold it up to a blank or their end.
class JobLines {
 public:
  JobLines(std::string_view crontab, const char *text, const char *newLine = nullptr);  // the line is to replace them
  bool operator()(std::string_view line) const;
  bool IsWhole() const { return isWhole_; }

 private:
  std::string text_, command_;
  bool isWhole_;
};

void TellCronDaemon();
