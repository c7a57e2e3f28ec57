// Windows security identifiers. Local accounts have identifiers of their own; winbind knows those of domains.
#pragma once

#include "common/common.h"

inline constexpr std::string_view kLocalSid = "S-1-5-21-0-0-0-";

// The first line that winbind's tool answers: AskWinbind({"-G", "1000"}, kErrNoSid). Nothing, recorded, when it has none.
inline std::optional<std::string> AskWinbind(const Arguments &question, int noAnswer, Place caller = Here()) {
  Arguments command = {"/usr/bin/wbinfo"};
  command.insert(command.end(), question.begin(), question.end());
  const ToolOutput answer = RunForOutput(command, caller);
  const auto lines = answer.Lines();
  if (answer.status == 0 && !lines.empty()) return std::string(lines[0]);
  TLIBCErrSetEx(answer.status < 0 ? kErrOpen : noAnswer, caller.file, caller.line);
  return std::nullopt;
}
