// Taking ports away from services: from their definitions, the firewall and the router, whole or not at all.
#include "common/common.h"

#include <tebosdk/firewall.h>

#include <functional>

#include "common/services/ports_in_force.h"
#include "serviceport/serviceport_internal.h"

namespace {

// The folder must be exactly one of the two, since a single file is removed; a mask of both is
// refused. With restart 1 no targets are needed, otherwise at least one of the lower four bits
// must be set.
bool IsRemoval(const TEBO_SERVICE_CONF_SET_INFO *change) {
  constexpr int kTargets = 15;
  return IsSoundChange(change) && change->operation == SERVICE_PORT_REMOVE && change->updates & SERVICE_PORT_FILE &&
         (change->folder == SERVICE_PORT_SYSTEM || change->folder == SERVICE_PORT_PACKAGES) &&
         (change->restart == 1 || change->targets & kTargets);
}

// The services that a file defines; nothing, recorded, on a failure.
std::optional<std::vector<std::string>> ServicesIn(const std::string &path) {
  StringList sections;
  // A missing file gives an empty list and not a failure, so that the removal can still go on to
  // the router and the firewall.
  if (access(path.c_str(), F_OK) != 0 && errno == ENOENT) {
    LOG(LOG_ERR, "Configure file (%s) does not exist!", path.c_str());
    return std::vector<std::string>();
  }
  if (TLIBCFileEnumSection(path.c_str(), &sections.get) < 0)
    return FAILED_BY("Failed to TLIBCFileEnumSection"), std::nullopt;
  std::vector<std::string> services(sections.begin(), sections.end());
  // That section holds values of the file itself and is no service.
  std::erase(services, "global");
  return services;
}

int Delete(const std::string &path) {
  // A file that is gone already counts as removed.
  if (unlink(path.c_str()) == 0 || errno == ENOENT) return 0;
  return FAIL(kErrUnlink, "remove file %s fail! errno=%m", path.c_str());
}

int DeleteRouterRule(const TEBO_SERVICE_CONF_SET_INFO &change, const std::string &service) {
  if (!(change.updates & SERVICE_PORT_ROUTER) ||
      Run(WithinSeconds(kRouterSeconds, {kRouterTool, "--delete", service})) == 0)
    return 0;
  return FAIL(kErrCommand, "%s --delete %s failed!", kRouterTool, service.c_str());
}

void PutBack(const std::string &path, const std::optional<std::string> &text) {
  // Without an earlier text the path is unlinked, and it is no failure if nothing is there.
  if (text ? ReplaceFile(path, *text) != 0 : unlink(path.c_str()) != 0 && errno != ENOENT)
    FAIL(kErrWrite, "Failed to restore %s, errno=%m", path.c_str());
}

// Takes the services out of a file of definitions and the router, and closes the firewall as the last step: others change it
// at any time, so nothing of it could be put back.
int WholeOrNot(const TEBO_SERVICE_CONF_SET_INFO &change, const std::vector<std::string> &services,
               const std::function<int()> &removeDefinitions, const std::function<int()> &closeFirewall) {
  const std::string path = PathOf(change), router = TLIBServiceRouterBasepathGet();
  // Both texts are read before the first step, since they are what a failure is undone with.
  const auto definitions = ReadFile(path), oldRules = ReadFile(router);
  auto newRules = oldRules;
  const auto remove = [&] {
    if (removeDefinitions() < 0) return -1;
    int deleted = 0;
    // Stops at the first rule that can't be deleted.
    for (size_t i = 0; i < services.size() && deleted == 0; i++) deleted = DeleteRouterRule(change, services[i]);
    // Read even after a failure, as some rules may be gone by then. It records how our own steps
    // left the file, for the comparison further down.
    newRules = ReadFile(router);
    if (deleted < 0) return -1;
    // Belongs to the steps that can be undone, so a failed restart brings the definitions back,
    // too.
    if (change.restart == 2 && TLIBServiceConfServRestart(change.targets) < 0)
      return int{FAILED_BY("Restart service fail")};
    return change.updates & SERVICE_PORT_FIREWALL ? closeFirewall() : 0;
  };
  if (remove() == 0) return 0;
  const KeepRecord record;
  PutBack(path, definitions);
  if (newRules != oldRules && ReadFile(router) == newRules)
    PutBack(router, oldRules);  // else another process has changed it since
  // Once more, so that the daemons and the firewall pick up the restored files. The results are
  // ignored, as the call fails anyway.
  if (change.restart == 2) TLIBServiceConfServRestart(change.targets);
  if (change.updates & SERVICE_PORT_FIREWALL) TEBOFwRuleHup();
  return -1;
}

int RemoveService(const TEBO_SERVICE_CONF_SET_INFO &change) {
  const PortsLock lock;
  if (!lock) return -1;
  const std::string path = PathOf(change);
  auto services = ServicesIn(path);
  if (!services) return -1;
  // What is left are the other services of the file. A section that isn't found is only logged,
  // and the removal goes on.
  if (std::erase(*services, change.section) == 0) LOG(LOG_ERR, "Section (%s) not found!", change.section);
  const auto removeDefinition = [&] {
    // With services a and b in a file, removing a rewrites it; removing b then deletes it, along
    // with its "global" section.
    const int removed = services->empty() ? Delete(path) : TLIBCFileRemoveSection(path.c_str(), change.section);
    return removed < 0 ? int{FAILED_BY("Remove service configure section fail!")} : 0;
  };
  return WholeOrNot(change, {change.section}, removeDefinition, [&change] {
    if (TEBOFwServRemoveByAdapter(nullptr, change.section, 1) == 0) return 0;
    return int{FAILED_BY("Remove service record in firewall rule fail!")};
  });
}

int RemoveFile(const TEBO_SERVICE_CONF_SET_INFO &change) {
  const PortsLock lock;
  if (!lock) return -1;
  // The names must be read while the file exists, because the router's rules are deleted by
  // service name.
  const auto services = ServicesIn(PathOf(change));
  if (!services) return -1;
  return WholeOrNot(
      change, *services, [&change] { return Delete(PathOf(change)); }, TEBOFwRuleHup);
}

// The rules are in force already where the change is about them, too.
int FollowRemoval(const TEBO_SERVICE_CONF_SET_INFO &change, int result) {
  // The removal's result comes in as an argument, so its lock has been given back by now.
  // Failures, and changes with restart 1, end here.
  if (result < 0 || change.restart != 2) return result;
  const KeepRecord record;
  if (change.updates & SERVICE_PORT_FIREWALL)
    PutLimitsInForce();
  else
    PutPortsInForce();
  return result;
}

}  // namespace

int TLIBServiceConfSectionRemove(const TEBO_SERVICE_CONF_SET_INFO *change) {
  const AsRoot root;
  // IsRemoval rejects null before the section is read. The section must be named here, while
  // TLIBServiceConfRemove does without one.
  return INVALID(!IsRemoval(change) || !*change->section) ? -1 : FollowRemoval(*change, RemoveService(*change));
}

int TLIBServiceConfRemove(const TEBO_SERVICE_CONF_SET_INFO *change) {
  const AsRoot root;
  return INVALID(!IsRemoval(change)) ? -1 : FollowRemoval(*change, RemoveFile(*change));
}
