// What the life of services needs of their jobs beyond what programs do.
#pragma once

// Keeps the init daemon from starting a job by itself until the system starts anew. 0 or -1, recorded.
int DisableJobUntilRestart(const char *job);
