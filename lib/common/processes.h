// What the kernel tells of the processes that there are.
#pragma once

#include <sys/types.h>

#include <vector>

struct ProcessFacts {
  pid_t id, parent, session;
  char state;         // 'R' runs or waits for a processor, 'D' for a disk, 'S' for something to do, 'Z' has ended
  long long runTime;  // what it has had of a processor, in ticks of 10 ms
};
std::vector<ProcessFacts> ListProcesses();
