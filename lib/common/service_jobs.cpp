#include "common/service_jobs.h"

#include <tebosdk/servicectl.h>

#include "common/common.h"

int DisableJobUntilRestart(const char *job) {
  if (!TLIBServicectlIsJobEnabled(job)) return 0;
  // A link into a folder that the next start of the system finds empty. Each job has its own file there: one for all would
  // bring back the links of earlier pauses.
  const std::string path = Format("/etc/init/%s.override", job), manual = Format("/run/teboservice/manual/%s", job);
  mkdir("/run/teboservice", 0755);
  mkdir("/run/teboservice/manual", 0755);
  if (const int code = ReplaceFile(manual, "manual\n", 0644)) return RECORD(code);
  unlink(path.c_str());
  return symlink(manual.c_str(), path.c_str()) == 0 ? 0 : RECORD(kErrWrite);
}

// Daemons that end when what they read has a fault, and their own tests of it.
static const struct {
  std::string_view job;
  Arguments test;
} kTests[] = {{"httpd", {"/usr/sbin/apache2ctl", "-t"}},
              {"php-fpm", {"/usr/sbin/php-fpm", "-t"}},
              {"sshd", {"/usr/sbin/sshd", "-t"}},
              {"cupsd", {"/usr/sbin/cupsd", "-t"}},
              {"ftpd", {"/usr/sbin/proftpd", "-t"}}};

bool EndsOnFaults(std::string_view job) {
  return std::any_of(std::begin(kTests), std::end(kTests), [&](const auto &each) { return job.starts_with(each.job); });
}

bool IsJobConfigurationSound(std::string_view job) {
  for (const auto &each : kTests)
    if (job.starts_with(each.job) && access(each.test[0].c_str(), X_OK) == 0) return Run(each.test) == 0;
  return true;
}

std::optional<std::vector<std::string>> RunningJobs() {
  const ToolOutput list = RunForOutput({"/sbin/initctl", "list"});
  if (list.status != 0) return std::nullopt;
  std::vector<std::string> jobs;
  for (const std::string_view line : list.Lines()) {  // "sshd start/running, process 36"
    const auto words = Split(line);
    if (words.size() > 1 && words[1].starts_with("start/running")) jobs.emplace_back(words[0]);
  }
  return jobs;
}
