// Who is connected to a shared folder goes on with the rights that he had when he came.
#include "common/common.h"

#include <signal.h>
#include <tebosdk/service.h>

#include "user/user_internal.h"

namespace {

// Those who still are who they were keep theirs. A connection goes by the name that its number has now, or by the number. Who lists
// them looks all others up, too, in a domain that may be slow: so nobody waits for this.
void End(const std::vector<ConnectedUser> &users) {
  const KeepRecord keep;
  StringHash names;
  StringList connections;
  for (const auto &[name, uid] : users) {
    User now;
    const bool isTaken = TEBOUserGetLocalByUID(uid, Out(now)) == 0;
    if (isTaken && strcasecmp(now->szName, name.c_str()) == 0 && !TEBOUserIsExpired(now->expire)) continue;
    names.Set(isTaken ? now->szName : name, "");  // which the name service may still know
    names.Set(Format(":%u", uid), "");
  }
  if (TLIBCGetAllConnPidOfSmb(names.get, 0, &connections.get) < 0) FAILED_BY("TLIBCGetAllConnPidOfSmb failed");
  for (const char *connection : connections)
    if (const auto process = ParseNumber<pid_t>(connection); process && *process > 0) kill(*process, SIGTERM);
}

}  // namespace

ConnectionsToEnd::ConnectionsToEnd(std::vector<ConnectedUser> users) : users_(std::move(users)) {
  const KeepRecord keep;
  if (users_.empty() || !TLIBServiceIsEnabled("samba")) {
    users_.clear();
    return;
  }
  will_.Make([this](const LastWill::Maker &maker) {
    if (!maker.WasKilled()) return;
    { const AccountsLock completed; }  // what was cut off
    ::End(users_);
  });
}

void ConnectionsToEnd::End() {
  if (!users_.empty()) ::End(users_);
  will_.Revoke();
}
