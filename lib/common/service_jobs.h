// What the life of services needs of their jobs beyond what programs do.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Keeps the init daemon from starting a job by itself until the system starts anew. 0 or -1, recorded.
int DisableJobUntilRestart(const char *job);

// A daemon that reads a configuration with a fault ends, or doesn't start again: some have a test of their own to ask.
bool IsJobConfigurationSound(std::string_view job);
bool EndsOnFaults(std::string_view job);

// All jobs that run, by one question to the init daemon; nothing when it doesn't answer.
std::optional<std::vector<std::string>> RunningJobs();
