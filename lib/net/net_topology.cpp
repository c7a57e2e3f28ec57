// What this machine is in its network, and what happens at its edge.
#include "common/common.h"

#include "common/plugin_event.h"
#include "net/net_internal.h"

const TOPOLOGY_INFO gTopologyInfo[5] = {{0, "unknown", "eth0", 0, 3},
                                        {1, "client", "eth0", 1, 1},
                                        {2, "bridge", "br0", 0, 2},
                                        {3, "router", "eth0", 0, 3},
                                        {4, "repeater", "br0", 0, 2}};

namespace {

constexpr char kTopology[] = "net_topology";

int ConfiguredTopology() {
  const auto name = KeyValue(kSettings, kTopology);
  if (!name) LOG(LOG_ERR, "Failed to get key[%s] in [%s]", kTopology, kSettings);
  for (const TOPOLOGY_INFO &each : gTopologyInfo)
    if (name && strcasecmp(each.name, name->c_str()) == 0) return each.id;
  return 0;
}

int TellOfLink(const char *event, const char *interface) {
  PluginRun run;
  if (INVALID(!interface || !*interface) || TLIBPluginSDKInit("net", event, Out(run)) < 0) return -1;
  return TLIBPluginSetArg(run.get(), "IFNAME", interface) < 0 || TLIBPluginAction(SDK_PLUGIN_POST, run.get()) < 0 ? -1
                                                                                                                  : 0;
}

}  // namespace

int TLIBNETSetTopologyConfigs(const TOPOLOGY_INFO *topology) {
  const AsRoot root;
  return INVALID(!topology) ? -1 : SetSetting(kTopology, topology->name);
}

int TLIBNetTopologyGet(TOPOLOGY_INFO *topology) {
  const AsRoot root;
  if (KeyValue(kSettings, "support_net_topology") != "yes") return 0;
  const int id = topology && topology->id ? topology->id : ConfiguredTopology();
  if (!topology) return id;
  if (INVALID(id < 0 || id >= static_cast<int>(std::size(gTopologyInfo)))) return -1;
  *topology = gTopologyInfo[id];
  Heap<NET_VLAN_INFO> vlans;
  NET_VLAN_INFO *list;
  int count;
  if (TLIBNetVlanEnum(&list, &count) < 0) return id;
  vlans.reset(list);
  const auto vlan = std::find_if(list, list + count, [topology](const NET_VLAN_INFO &each) {
    return strcmp(each.base, topology->interface) == 0;
  });
  if (vlan != list + count) CopyText(topology->interface, sizeof topology->interface, vlan->name);
  return id;
}

int TLIBNetIfLinkUpEvent(const char *interface) { return TellOfLink("net/if_link_up", interface); }
int TLIBNetIfLinkDownEvent(const char *interface) { return TellOfLink("net/if_link_down", interface); }

char *TEBOExternalIPGet() {
  const AsRoot root;
  constexpr char kTool[] = "/usr/tebo/sbin/ddnsd", kResult[] = "/run/ddns/externalIP.result";
  const int status = Run({kTool, "-e"});
  if (status != 0) return FAIL(kErrCommand, "Failed to get external IP by %s, WEXITSTATUS(r)=%d", kTool, status);
  const auto ip = KeyValue(kResult, "externalIP");
  if (!ip || ip->size() > 15)
    return FAIL(kErrKeyAbsent, "Failed to get external IP from %s, tebo_errno=[%X]", kResult, kErrKeyAbsent);
  return strdup(ip->c_str());
}
