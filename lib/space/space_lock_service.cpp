/*
 * Settles which process stops the system's services and which one starts them again when several
 * need them stopped at once. A small file holds the status and the pids of the holders, and the
 * service lock guards it. TEBOSpaceLockService notes the intended step and returns with the lock
 * still held; the caller acts on the decision and then calls TEBOSpaceServiceUnLock with the same
 * action, which records the outcome and lets go. A stop adds the caller's pid, a start takes it
 * out.
 */
#include "common/common.h"

#include "space/space_internal.h"

namespace {

constexpr char kState[] = "/tmp/space/lock/service_action";
// The positions are the values of Status below; reading and writing the file both rely on the same
// order.
constexpr const char *kNames[] = {"started", "starting", "stopped", "stopping"};
enum Status { kStarted, kStarting, kStopped, kStopping };

// Whether the system's services run, and the living processes that need them stopped.
struct ServiceState {
  int status = kStarted;
  std::vector<int> pids;
};

std::optional<ServiceState> ReadServiceState() {
  ServiceState state;
  const auto text = ReadFile(kState);
  // Without a file nobody has asked for a stop yet: started, with no holders.
  if (!text) return errno == ENOENT ? std::optional(state) : RECORD(kErrRead);
  for (const std::string_view line : Split(*text, "\n")) {
    // A line without '=' wraps the position to 0 and yields the whole line. Trim removes the blank
    // that WriteServiceState puts behind each value.
    const std::string_view value = Trim(line.substr(std::min(line.find('=') + 1, line.size())));
    if (line.starts_with("status=")) {
      const auto *name = std::find(std::begin(kNames), std::end(kNames), value);
      state.status = name == std::end(kNames) ? kStarted : static_cast<int>(name - kNames);
    } else if (line.starts_with("pid_list=")) {
      for (const std::string_view pid : Split(value, ",")) {
        const int number = ParseNumber(pid).value_or(0);
        // Pids of dead processes are dropped, so a holder that died can't keep the services
        // stopped for ever.
        if (number > 0 && TLIBCProcAlive(number)) state.pids.push_back(number);
      }
    }
  }
  return state;
}

void WriteServiceState(const ServiceState &state) {
  std::string pids;
  for (const int pid : state.pids) pids += (pids.empty() ? "" : ",") + std::to_string(pid);
  const std::string text = Format("[ALL]\nstatus=%s \npid_list=%s \n\n", kNames[state.status], pids.c_str());
  if (ReplaceFile(kState, text, 0644, Links::kReplace) != 0) LOG(LOG_ERR, "Failed to write %s, errno=%m", kState);
}

// Pids count only while the status is stopped. A stopping or starting status found here was left
// by a process that didn't finish its step; it counts as no holders, so the next stop is done in
// full.
size_t Holders(const ServiceState &state) {
  if (state.status == kStopped) return state.pids.size();
  if (state.status != kStarted && !state.pids.empty()) LOG(LOG_ERR, "Bug!! the service status is impossible!");
  return 0;
}

// 1 when the caller must stop the services, 2 when they are stopped.
int JoinHolders(ServiceState &state) {
  constexpr size_t kMost = 1024;
  const bool isFirst = Holders(state) == 0;
  // The first caller gets 1 and writes stopping, which becomes stopped at its unlock. The next one
  // finds a holder, gets 2 and has nothing to stop.
  state.status = isFirst ? kStopping : kStopped;
  if (state.pids.size() < kMost) state.pids.push_back(getpid());
  WriteServiceState(state);
  return isFirst ? 1 : 2;
}

// 1 when the caller must start the services, 2 when others still need them stopped.
int PrepareToLeave(ServiceState &state) {
  const size_t holders = Holders(state);
  if (holders == 0) return FAIL(kErrFailure, "Bug!! all services should not be status '%d'", state.status);
  // The file stays as it is: the caller's pid goes only in Leave, at the unlock.
  if (holders > 1) return 2;
  state.status = kStarting;
  WriteServiceState(state);
  return 1;
}

// A process may hold them stopped more than once.
void Leave(ServiceState &state) {
  const auto own = std::find(state.pids.begin(), state.pids.end(), getpid());
  // Erases one entry, so a process that joined twice must leave twice.
  if (own != state.pids.end()) state.pids.erase(own);
  if (state.status == kStarting || state.pids.empty()) state.status = kStarted;
  WriteServiceState(state);
}

}  // namespace

int TEBOSpaceLockService(int action, int *decision) {
  const AsRoot root;
  constexpr int kPatience = 180;
  if (action != SPACE_SERVICE_START && action != SPACE_SERVICE_STOP)
    return FAIL(kErrBadParameter, "unknown action type: %d", action);
  const int lock = TEBOSpaceLock(SPACE_LOCK_SERVICE, kPatience);
  if (lock < 0) return FAILED_BY("failed to lock service action, teboerr=");
  auto state = ReadServiceState();
  if (!state) LOG(LOG_ERR, "failed to get service action");
  const int decided = !state ? -1 : action == SPACE_SERVICE_STOP ? JoinHolders(*state) : PrepareToLeave(*state);
  // A failed decision gives the lock back here, so the caller has something to unlock only when
  // the result isn't negative.
  if (decided < 0) return TEBOSpaceUnLock(lock), -1;
  if (decision) *decision = decided;
  return lock;
}

void TEBOSpaceServiceUnLock(int lock, int action) {
  const AsRoot root;
  if (lock < 0) {
    RECORD(kErrBadParameter);
    return;
  }
  auto state = ReadServiceState();
  if (!state) {
    LOG(LOG_ERR, "failed to get sevice action");
  } else if (action == SPACE_SERVICE_STOP) {
    // Only the step from stopping to stopped is written. For a caller that was told 2 the file
    // says stopped already.
    if (state->status == kStarted || state->status == kStarting)
      LOG(LOG_ERR, "Bug!! It's impossible to start service 'ALL' when status is '%d'", state->status);
    else if (std::exchange(state->status, kStopped) == kStopping)
      WriteServiceState(*state);
  } else if (action == SPACE_SERVICE_START) {
    if (state->status == kStarted || state->status == kStopping)
      LOG(LOG_ERR, "Bug!! It's impossible to start all service when status is '%d'", state->status);
    else
      Leave(*state);
  } else {
    LOG(LOG_ERR, "unknown action type: %d", action);
  }
  // Reached with a bad state or action as well, so that the lock is not left behind.
  TEBOSpaceUnLock(lock);
}
