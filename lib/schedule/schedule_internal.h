#pragma once

#include <string>
#include <string_view>

inline constexpr char kCrontab[] = "/etc/crontab";

// The words with single blanks between them, from the given one on.
std::string JoinWords(std::string_view text, size_t first = 0);
// The command of a line of the crontab; empty where the line is no job.
std::string CommandOf(std::string_view line);

// Which lines of the crontab a text means: those with exactly this command, so that "backup" is not "backup --task 2".
// Where there is none, the text is part of a command, and means the lines that hold it up to a blank or their end.
class JobLines {
 public:
  JobLines(std::string_view crontab, const char *text, const char *newLine = nullptr);  // the line is to replace them
  bool operator()(std::string_view line) const;

 private:
  std::string_view text_;
  std::string command_;
  bool isWhole_;
};

void TellCronDaemon();
