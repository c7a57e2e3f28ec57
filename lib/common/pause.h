#pragma once

#include "base/pause.h"
