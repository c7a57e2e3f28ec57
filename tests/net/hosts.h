// Two hosts: this one with the interface lan1, and one in a namespace of its own with the address 10.1.0.9.
#pragma once

#include <tebosdk/net.h>

#include "tests/test.h"

inline constexpr char kLan1[] = "/etc/sysconfig/network-scripts/ifcfg-lan1";

inline void PutHosts() {
  Shell(
      "mount -t sysfs sysfs /sys && mkdir -p /etc/sysconfig/network-scripts /run/netns /usr/tebo/etc && "
      "install tests/net/rc.network /etc/rc.network && ip netns add other && "
      "ip link add lan1 type veth peer name port netns other && ip link set lan1 up && "
      "ip -n other addr add 10.1.0.9/16 dev port && ip -n other addr add fd00:1::9/64 dev port nodad && "
      "ip -n other link set port up");
  Put("/etc/teboinfo.conf", "");
  // Each script appends its own name and arguments to /tmp/jobs, so "start a b" leaves the line
  // "start a b" there.
  for (const char *tool : {"initctl", "start", "stop"})
    Put(std::string("/sbin/") + tool, Format("#!/bin/sh\necho %s \"$@\" >> /tmp/jobs\n", tool));
  Shell("chmod 755 /sbin/initctl /sbin/start /sbin/stop");
}

inline std::string Address(const char *interface = "lan1") {
  char ip[20];
  return TEBOILnxGetIP(interface, ip, sizeof ip) == 1 ? ip : "";
}

// A null address gives a card that isn't static, with an empty ip but the netmask still set.
inline NET_CARD_INFO Card(const char *ip) {
  NET_CARD_INFO card = {};
  CopyText(card.name, sizeof card.name, "lan1");
  CopyText(card.netmask, sizeof card.netmask, "255.255.0.0");
  if (ip) CopyText(card.ip, sizeof card.ip, ip);
  card.isStatic = ip != nullptr;
  return card;
}
