#pragma once

#include <tebosdk/service.h>

#include <deque>
#include <string>
#include <vector>

#include "base/change.h"
#include "common/failure.h"
#include "common/services/service_config.h"

using Names = std::vector<std::string>;

// The appliance itself, in the lists of what services need: it always runs.
inline constexpr char kSystem[] = "system";

inline bool HasName(const Names &names, const std::string &name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}
// Adds what a caller's list lacks. 0 or -1.
int GiveNames(const Names &names, PTLIBSZLIST *list);
Names TakeNames(PTLIBSZLIST list);

// What a service needs, directly or through others, each before what needs it; and what needs it, each before what it
// needs. The service is none of them. Nothing, recorded, on a failure; with kErrServiceLoop *loop tells the way round.
std::optional<Names> RequirementsOf(const std::string &service, Names *loop = nullptr, Place caller = Here());
std::optional<Names> DependantsOf(const std::string &service, Names *loop = nullptr, Place caller = Here());

// Those that have one of these SERVICE_STATUS_ bits; nothing on a failure.
std::optional<Names> WithStatus(const Names &services, int mask);

// Its SERVICE_STATUS_ bit, or -1. A caller that asks for many services asks the init daemon only once which jobs are
// running.
int StatusOf(const std::string &service, const std::optional<Names> &running, Place caller = Here());

// Whether a service that was started is there. A job of its that only does something has ended when it is done.
bool HasComeUp(const ServiceConfig &config, const std::optional<Names> &running = std::nullopt);
// Which of these services have ended a moment after they were started: a daemon finds then that it can't run.
Names EndedOf(const Names &started, Place caller = Here());

// Starts a service as TLIBServiceStart does, but adds it to those that are to be looked at afterwards, all at once, by
// FinishStarts. With `staysOff` one that is off by now is left alone. 0, -1 or -2.
int BeginStart(const char *service, bool force, Names *begun, bool staysOff = false);
// Tells the system which have started. 0, or -1 when one has ended at once.
int FinishStarts(const Names &begun);

// Switches a service off or lets it pause (TLIB_SERVICE_RUNKEY_...): one that is off stays off. What a failure or a kill
// leaves half-way is noted.
int SwitchOff(const std::string &service, int runKey);
bool IsHalfOff(const ServiceConfig &config);
// What has to go before a service can: those that need it and are on, each before what it needs, and those that are half
// off. Nothing, recorded, on a failure.
std::optional<Names> UsersToStop(const std::string &service, bool pausedToo);

// Whether the resources of services are there: 1, 0 or -1.
int AreResourcesReady(const Names &services, int categories, Names *notReady = nullptr);

// Held while jobs are started, stopped or kept off, from the look at the run keys to the end: other services share the
// jobs, and other processes may act on the same service. As each process sets its run key before, the last one makes
// the jobs what all keys say. A job's own script goes on without: who starts the job has the locks, and looks at the keys
// afterwards.
class JobLocks {
 public:
  explicit JobLocks(Names jobs, Place caller = Here());
  explicit operator bool() const { return isHeld_; }  // false: recorded

 private:
  std::deque<ChangeLock> locks_;
  bool isHeld_ = true;
};

enum {
  ACTION_SERVICE_START = 0,
  ACTION_SERVICE_STOP,
  ACTION_SERVICE_RESTART,
  ACTION_SERVICE_RELOAD,
  ACTION_SERVICE_PAUSE
};
// Stops the jobs of a service that is off or paused, as far as they run and no service uses them that is on. 0 or -1.
int StopUnusedJobs(const ServiceConfig &config);
// As ServiceInitJobAction, for a service whose run key says so: it fails to start one that another caller has switched off
// since, and leaves one alone that was switched on.
int ActAsDecided(const char *service, int action);
