// What the library does with the rights and the name of its caller: copies, attributes, ciphers of files, entries of the log.
#pragma once

#include <stdlib.h>

// The case calls the library as root, also where all others are called by a program that acts for somebody else.
inline void CallAsRoot() { setenv("CALLER_IS_ROOT", "yes", 1); }
