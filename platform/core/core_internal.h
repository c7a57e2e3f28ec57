// Shared by the files of the core library.
#pragma once

#include "base/system.h"
#include "tebocore.h"

// Records a failure of this line and is the result.
#define FAIL(code) (TLIBCErrSetEx(code, __FILE_NAME__, __LINE__), -1)
