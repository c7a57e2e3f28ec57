// JSON, given back with its scope.
#pragma once

#include <json-c/json.h>

#include "common/owned.h"

using Json = Owned<json_object, json_object_put>;
