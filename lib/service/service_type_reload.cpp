#include "common/common.h"

#include "service/service_internal.h"

int TLIBServiceTypeReload(int types) {
  std::vector<std::string> jobs;  // one may serve two services
  for (const ServiceConfig &service : ListServices(types))
    if (service.runKey == SERVICE_ON) jobs.insert(jobs.end(), service.jobs.begin(), service.jobs.end());
  std::sort(jobs.begin(), jobs.end());
  jobs.erase(std::unique(jobs.begin(), jobs.end()), jobs.end());
  int result = 0;
  for (const std::string &job : jobs)
    if (Run({"/sbin/initctl", "reload", job}) != 0)
      result = FAIL(kErrCommand, "Failed to reload job [%s]", job.c_str());
  return result;
}
