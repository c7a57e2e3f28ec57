#pragma once

#include <string>
#include <vector>

// What a service's configuration says. The shipped file is overlaid by what users decided.
struct ServiceConfig {
  bool known = false;
  std::string autoStart;  // "yes", "no" or "pause"
  std::vector<std::string> jobs, required;
};

ServiceConfig ReadServiceConfig(const std::string &service);
bool WriteAutoStart(const std::string &service, const char *value);
