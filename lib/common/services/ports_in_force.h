// What follows a change of a service's ports: rules and limits of traffic name the service, but the kernel knows only ports.
#pragma once

#include <tebosdk/firewall.h>

#include "common/failure.h"

// Both may take minutes: never under a lock that others need.
inline void PutLimitsInForce() {  // a failure is only logged
  const KeepRecord record;
  if (TEBOFwTcIsRun()) TEBOFwTcRuleHup();
}
inline int PutPortsInForce() {  // 0, or -1 for the rules
  const int result = TEBOFwRuleHup();
  PutLimitsInForce();
  return result;
}
