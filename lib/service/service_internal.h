#pragma once

#include <tebosdk/service.h>

#include <string>
#include <vector>

#include "common/failure.h"

// What a service's configuration says.
struct ServiceConfig {
  std::string name;
  int runKey = 0;  // SERVICE_ON, ..., 0 for a service without a valid configuration
  int types = 0;   // SERVICE_TYPE_ bits
  std::vector<std::string> jobs, required;
  std::vector<std::string> reasons;  // why it is paused
};

ServiceConfig ReadServiceConfig(const std::string &service);
std::vector<ServiceConfig> ListServices(int types = -1);  // that have one of the types

// Adds a reason for a pause, or removes it. How many there are then; nothing, recorded, on a failure.
std::optional<size_t> ChangePauseReasons(const std::string &service, const char *reason, bool add,
                                         Place caller = Here());

// All services that need this one, directly or through others: each comes before what it needs itself.
std::vector<std::string> DependantsOf(const std::string &service);

// Gives the service's jobs the goal "start" or "stop", and remembers nothing. 0 or -1.
int SetServiceGoal(const ServiceConfig &config, const char *goal);

// Stops the jobs that no service needs which is on.
int StopServiceJobs(const ServiceConfig &config);
