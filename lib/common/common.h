// The first include of every source file of the library: what all modules share.
#pragma once

#include <tebocore.h>
#include <tebosdk/error.h>

#include "base/pause.h"
#include "base/replace.h"
#include "base/system.h"
#include "common/containers.h"
#include "common/failure.h"
#include "common/files.h"
#include "common/owned.h"
#include "common/run.h"
#include "common/scopes.h"
#include "common/settings.h"
