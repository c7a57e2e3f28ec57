// Taking ports away from services: from their definitions, the firewall and the router, whole or not at all.
#include "common/common.h"

#include <tebosdk/firewall.h>

#include "serviceport/serviceport_internal.h"

namespace {

bool IsRemoval(const TEBO_SERVICE_CONF_SET_INFO *change) {
  constexpr int kTargets = 15;
  return IsSoundChange(change) && change->operation == SERVICE_PORT_REMOVE && change->updates & SERVICE_PORT_FILE &&
         (change->folder == SERVICE_PORT_SYSTEM || change->folder == SERVICE_PORT_PACKAGES) &&
         (change->restart == 1 || change->targets & kTargets);
}

int Apply(const TEBO_SERVICE_CONF_SET_INFO &change) {
  if (change.restart == 2 && TLIBServiceConfServRestart(change.targets) < 0) return FAILED_BY("Restart service fail");
  return change.updates & SERVICE_PORT_FIREWALL ? TEBOFwRuleHup() : 0;
}

template <class Work>
int WholeOrNot(const TEBO_SERVICE_CONF_SET_INFO &change, const Work &work) {
  const PortsLock lock;
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock the port definitions, errno=%m");
  if (TLIBServiceConfBackup(&change) < 0) return FAILED_BY("Backup configure fail!");
  const bool isDone = work() == 0 && Apply(change) == 0;
  const KeepRecord record;
  if (isDone) {
    if (TLIBServiceBackupConfDelete(&change) < 0) FAILED_BY("Delete tmp configure fail!");
    return 0;
  }
  if (TLIBServiceConfRestore(&change) < 0) FAILED_BY("Restore configure fail!");
  Apply(change);
  return -1;
}

// The services that a file defines; nothing, recorded, on a failure.
std::optional<std::vector<std::string>> ServicesIn(const std::string &path) {
  StringList sections;
  if (access(path.c_str(), F_OK) != 0 && errno == ENOENT) {
    LOG(LOG_ERR, "Configure file (%s) does not exist!", path.c_str());
    return std::vector<std::string>();
  }
  if (TLIBCFileEnumSection(path.c_str(), &sections.get) < 0)
    return FAILED_BY("Failed to TLIBCFileEnumSection"), std::nullopt;
  std::vector<std::string> services(sections.begin(), sections.end());
  std::erase(services, "global");
  return services;
}

int Delete(const std::string &path) {
  if (unlink(path.c_str()) == 0 || errno == ENOENT) return 0;
  return FAIL(kErrUnlink, "remove file %s fail! errno=%m", path.c_str());
}

int DeleteRouterRule(const TEBO_SERVICE_CONF_SET_INFO &change, const std::string &service) {
  if (!(change.updates & SERVICE_PORT_ROUTER) || Run({kRouterTool, "--delete", service}) == 0) return 0;
  return FAIL(kErrCommand, "%s --delete %s failed!", kRouterTool, service.c_str());
}

}  // namespace

int TLIBServiceConfSectionRemove(const TEBO_SERVICE_CONF_SET_INFO *change) {
  const AsRoot root;
  if (INVALID(!IsRemoval(change) || !*change->section)) return -1;
  return WholeOrNot(*change, [&] {
    const std::string path = PathOf(*change);
    auto services = ServicesIn(path);
    if (!services) return -1;
    const bool isDefined = std::erase(*services, change->section) > 0;
    if (change->updates & SERVICE_PORT_FIREWALL && TLIBFwServRemoveRec(change->section) < 0)
      return int{FAILED_BY("Remove service record in firewall rule fail!")};
    if (!isDefined) LOG(LOG_ERR, "Section (%s) not found!", change->section);
    const int removed = services->empty() ? Delete(path) : TLIBCFileRemoveSection(path.c_str(), change->section);
    if (removed < 0) return int{FAILED_BY("Remove service configure section fail!")};
    return DeleteRouterRule(*change, change->section);
  });
}

int TLIBServiceConfRemove(const TEBO_SERVICE_CONF_SET_INFO *change) {
  const AsRoot root;
  if (INVALID(!IsRemoval(change))) return -1;
  return WholeOrNot(*change, [&] {
    const auto services = ServicesIn(PathOf(*change));
    if (!services || Delete(PathOf(*change)) < 0) return -1;
    for (const std::string &service : *services)
      if (DeleteRouterRule(*change, service) < 0) return -1;
    return 0;
  });
}
