// Shared by the files of the core library.
#pragma once

#include "base/failure.h"
#include "base/system.h"
#include "tebocore.h"

// Replaces every occurrence in one pass, which never looks into what it has put in; how many there were.
int ReplaceEach(std::string &text, std::string_view wanted, std::string_view replacement);
