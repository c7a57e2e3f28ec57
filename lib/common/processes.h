// What the kernel tells of the processes that there are.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

struct ProcessFacts {
  pid_t id, parent, session;
  char state;         // 'R' runs or waits for a processor, 'D' for a disk, 'S' for something to do, 'Z' has ended
  long long runTime;  // what it has had of a processor, in ticks of 10 ms
};
std::vector<ProcessFacts> ListProcesses();  // also those of containers (see base/containers.h)

// The process that a daemon's pid file names, 0 when none runs. A daemon that has crashed leaves its file, and the number may
// be another process's by now, which the signal would end: whoever isn't prepared for the signal isn't the daemon.
pid_t DaemonThatTakes(int signal, const char *pidFile);

// Sends the daemon a signal that asks it for something: 0, or -1, recorded, when it doesn't run.
int AskDaemon(const char *pidFile, int signal);

// When a process began, in ticks since the machine did: a later one with the same number has another time. Empty when there is
// no such process.
std::string StartOfProcess(pid_t id);
