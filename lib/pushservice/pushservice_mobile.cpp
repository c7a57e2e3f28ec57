#include "common/common.h"

#include "pushservice/pushservice_internal.h"

int TEBOPushserviceGetAuthToken(char *reply, size_t size) {
  return SendQpdParameters("register.php",
                           {{"action", "get_auth_token", ""}, {"sb_token", SbToken(), "Failed to get sb token."}},
                           reply, size);
}

int TEBOPushserviceGetMobileList(const char *category, char *reply, size_t size) {
  if (!category) return FAIL(kErrBadParameter, "TEBOPushserviceGetMobileList failed: wrong parameter");
  return SendQpdParameters("register.php",
                           {{"action", "get_mobile_list", ""},
                            {"event_category", category, ""},
                            {"sb_token", SbToken(), "Failed to get sb token."}},
                           reply, size);
}

int TEBOPushserviceUnpairMobile(const char *category, const char *targetId) {
  if (!category || !targetId) return FAIL(kErrBadParameter, "TEBOPushserviceUnpairMobile failed: wrong parameter");
  char reply[4096], success[8] = "";
  if (SendQpdParameters("register.php",
                        {{"action", "unpair_mobile", ""},
                         {"event_category", category, ""},
                         {"sb_token", SbToken(), "Failed to get sb token."},
                         {"target_id", targetId, ""}},
                        reply, sizeof reply) < 0)
    return -1;
  const KeepRecord keep;
  const bool isRefused =
      TEBOPushserviceGetResponseValue(reply, "success", success, sizeof success) == 1 && strcmp(success, "false") == 0;
  return isRefused ? FAIL(kErrCommand, "The service keeps the phone: %s", reply) : 0;
}
