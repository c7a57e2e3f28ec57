#include "common/common.h"

#include <linux/if_vlan.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "net/net_internal.h"

int TLIBNetVlanValidId(int id) { return id >= 1 && id <= 4094 ? 0 : -1; }

int TLIBNetVlanEnum(NET_VLAN_INFO **vlans, int *count) {
  constexpr char kTable[] = "/proc/net/vlan/config";
  constexpr size_t kHead = 2;
  if (INVALID(!vlans || !count)) return -1;
  *vlans = nullptr;
  *count = 0;
  if (access(kTable, F_OK) != 0) return 0;
  const auto table = ReadFile(kTable);
  if (!table) return FAIL(kErrRead, "Get NULL string from %s", kTable);
  const auto lines = Split(std::string_view(*table), "\n");
  if (lines.size() <= kHead) return 0;
  Heap<NET_VLAN_INFO> found(static_cast<NET_VLAN_INFO *>(calloc(lines.size() - kHead, sizeof(NET_VLAN_INFO))));
  if (!found) return RECORD(kErrNoMemory);
  for (size_t i = kHead; i < lines.size(); i++) {
    const auto fields = Split(lines[i], "|");  // "eth0.10  | 10  | eth0"
    NET_VLAN_INFO &vlan = found.get()[i - kHead];
    const auto id = fields.size() == 3 ? ParseNumber(fields[1]) : std::nullopt;
    if (!id) return FAIL(kErrMalformed, "Get wrong format from %s: %s", kTable, std::string(lines[i]).c_str());
    vlan.id = *id;
    CopyText(vlan.name, sizeof vlan.name, Trim(fields[0]));
    CopyText(vlan.base, sizeof vlan.base, Trim(fields[2]));
  }
  *count = static_cast<int>(lines.size() - kHead);
  *vlans = found.release();
  return 0;
}

int TLIBNetVlanGet(const char *interface, NET_VLAN_INFO *vlan) {
  if (INVALID(!interface || !*interface || !vlan)) return -1;
  *vlan = {};
  CopyText(vlan->name, sizeof vlan->name, interface);
  const Fd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) return RECORD(kErrSocket);
  const auto ask = [&](int command, vlan_ioctl_args *answer) {
    *answer = {};
    answer->cmd = command;
    CopyText(answer->device1, sizeof answer->device1, interface);
    return ioctl(socket.Get(), SIOCGIFVLAN, answer) == 0;
  };
  vlan_ioctl_args answer;
  if (!ask(GET_VLAN_REALDEV_NAME_CMD, &answer)) return 0;
  CopyText(vlan->base, sizeof vlan->base, answer.u.device2);
  if (!ask(GET_VLAN_VID_CMD, &answer)) return 0;
  vlan->id = answer.u.VID;
  return 1;
}

int TLIBNetVlanGetByRowDev(const char *base, int id, NET_VLAN_INFO *vlan) {
  if (INVALID(!base || !*base || !vlan || TLIBNetVlanValidId(id) < 0)) return -1;
  return TLIBNetVlanGet(Format("%s.%d", base, id).c_str(), vlan);
}
