// What the library does with the rights, the umask and the name of its caller: copies, attributes, ciphers of files, entries
// of the log.
#pragma once

#include <stdlib.h>

// The case calls the library as it is, also where all others are called by a program that acts for somebody else.
inline void CallAsItself() { setenv("CALLER_IS_ITSELF", "yes", 1); }
