#pragma once

#include <tebosdk/daemon.h>

#include "common/run.h"

// A script of the system. One that couldn't start its daemon has failed; a daemon that was stopped already is no failure of
// a stop. 0 or -1, recorded.
inline int RunDaemonScript(const std::string &script, const char *action, Place caller = Here()) {
  const int status = Run({script, action}, caller);
  if (status == 0 || (status > 0 && std::string_view(action) == "stop")) return 0;
  return TLIBCErrSetEx(kErrScript, caller.file, caller.line), -1;
}
