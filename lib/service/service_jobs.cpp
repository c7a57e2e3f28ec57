#include "common/common.h"

#include "service/service_internal.h"

// The init daemon refuses a job the goal that it has.
int SetServiceGoal(const ServiceConfig &config, const char *goal) {
  constexpr char kInit[] = "/sbin/initctl";
  for (const std::string &job : config.jobs) {
    const std::string status = RunForOutput({kInit, "status", job}).text;  // "smbd start/running, process 9"
    if (status.find(Format(" %s/", goal)) == std::string::npos && Run({kInit, goal, job}) != 0)
      return FAIL(kErrCommand, "Failed to %s job [%s]", goal, job.c_str());
  }
  return 0;
}

int StopServiceJobs(const ServiceConfig &config) {
  ServiceConfig alone = config;
  for (const ServiceConfig &other : ListServices())
    if (other.runKey == SERVICE_ON && other.name != config.name)
      for (const std::string &job : other.jobs) std::erase(alone.jobs, job);
  return SetServiceGoal(alone, "stop");
}

std::vector<std::string> DependantsOf(const std::string &service) {
  const std::vector<ServiceConfig> services = ListServices();
  std::vector<std::string> met = {service}, found;
  const auto visit = [&](const auto &self, const std::string &name) -> void {
    for (const ServiceConfig &each : services) {
      const auto has = [](const std::vector<std::string> &list, const std::string &text) {
        return std::find(list.begin(), list.end(), text) != list.end();
      };
      if (!has(each.required, name) || has(met, each.name)) continue;
      met.push_back(each.name);
      self(self, each.name);
      found.push_back(each.name);
    }
  };
  visit(visit, service);
  return found;
}
