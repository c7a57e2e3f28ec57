#include "common/common.h"

#include <tebosdk/service.h>

#include "service/service_internal.h"

int TEBOServiceOnOffALL(int action) {
  if (action != 1 && action != 2) return 0;
  int result = 0;
  for (const ServiceConfig &service : ListFileServices())
    if (SetServiceGoal(service, action == 1 ? "stop" : "start") < 0) result = -1;
  return result;
}
