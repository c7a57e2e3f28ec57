#pragma once

#include <string>
#include <string_view>

inline constexpr char kCrontab[] = "/etc/crontab";

// Whether a line of the crontab is the job's: it holds the text up to a blank or its end, so that "job 1" is not "job 10".
bool IsLineOfJob(std::string_view line, std::string_view text);

void TellCronDaemon();
