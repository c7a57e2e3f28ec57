// Shared by the files of the core library.
#pragma once

#include "base/system.h"
#include "tebocore.h"

// Records a failure of this line and is the result.
#define FAIL(code) (TLIBCErrSetEx(code, __FILE_NAME__, __LINE__), -1)

// Replaces every occurrence in one pass, which never looks into what it has put in; how many there were.
int ReplaceEach(std::string &text, std::string_view wanted, std::string_view replacement);
