// What the life of services needs of their jobs beyond what programs do.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Keeps the init daemon from starting a job by itself until the system starts anew, also one that was off for good. 0 or
// -1, recorded.
int DisableJobUntilRestart(const char *job);

// Waits until jobs that were started or asked to read their settings again have nothing to do for a moment: a daemon finds by
// then that it can't run. On a busy machine that takes as long as their processes wait for their turn.
void LetJobsSettle(const std::vector<std::string> &jobs);

// Whether a job does something and ends: it never runs.
bool IsTask(const std::string &job);

// The job in one of whose scripts this process is at work, or in what the scripts have called; empty when it is in none. Who
// starts or stops that job waits for us, and so does everybody who waits for him.
std::string JobAround();

// A daemon that reads a configuration with a fault ends, or doesn't start again: some have a test of their own to ask.
bool IsJobConfigurationSound(const std::string &job);
bool EndsOnFaults(std::string_view job);

// All jobs that run, by one question to the init daemon; nothing when it doesn't answer.
std::optional<std::vector<std::string>> RunningJobs();
