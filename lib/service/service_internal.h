#pragma once

#include <string>
#include <vector>

// What a service's configuration says. The shipped file is overlaid by what users decided.
struct ServiceConfig {
  bool known = false;
  std::string autoStart;  // "yes", "no" or "pause"
  std::string isFileProtocol;
  std::vector<std::string> jobs, required;
};

ServiceConfig ReadServiceConfig(const std::string &service);
int WriteAutoStart(const std::string &service, const char *value);

// Gives the service's jobs the goal "start" or "stop", and remembers nothing. 0 or -1.
int SetServiceGoal(const ServiceConfig &config, const char *goal);

// The services that are to run and by which users reach their files.
std::vector<ServiceConfig> ListFileServices();
