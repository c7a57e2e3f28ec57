#include "common/service_jobs.h"

#include <tebosdk/servicectl.h>

#include "common/common.h"

int DisableJobUntilRestart(const char *job) {
  if (!TLIBServicectlIsJobEnabled(job)) return 0;
  const std::string path = Format("/etc/init/%s.override", job);
  // A link into a folder that the next start of the system finds empty.
  constexpr char kManual[] = "/run/teboservice/manual";
  mkdir("/run/teboservice", 0755);
  if (const int code = ReplaceFile(kManual, "manual\n", 0644)) return RECORD(code);
  unlink(path.c_str());
  return symlink(kManual, path.c_str()) == 0 ? 0 : RECORD(kErrWrite);
}
