#include "common/common.h"

#include "common/alerts/system_values.h"

#include <tebosdk/net.h>
#include <tebosdk/time.h>

static std::string CompanyName() {
  const KeepRecord keep;
  char name[256];
  const int length = TLIBCFileGetKeyValue(kSettings, "mailfrom", name, sizeof name, 0);
  return length < 0 ? "Zoze Zezid" : length == 0 ? "" : name;
}

OwnAddresses::OwnAddresses(const std::string &port) {
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_ALL | NET_KIND_HA_ADDRESS);
  if (count < 0) LOG(LOG_ERR, "Failed to get the addresses of the interfaces");
  for (int i = 0; i < count; i++) {
    const std::string ip = interfaces[static_cast<size_t>(i)].ip;
    if (ip.empty() || ip == "0.0.0.0") continue;
    addresses.Add(ip);
    sites.AddSite(ip, port);
  }
}

std::string ShortHostName() {
  char name[256] = "";
  gethostname(name, sizeof name - 1);
  const auto labels = Split(name, " .\t");
  return labels.empty() ? "" : std::string(labels[0]);
}

std::optional<std::vector<std::pair<const char *, std::string>>> SystemValues(const OwnAddresses &own) {
  TEBODATE now;
  if (TEBODateGet(&now) < 0) return FAILED("Failed to get date"), std::nullopt;
  return std::vector<std::pair<const char *, std::string>>{
      {"%COMPANY_NAME%", CompanyName()},
      {"%HOSTNAME%", ShortHostName()},
      {"%OSNAME%", KeyValue(kSettings, "os_name").value_or("PXM")},
      {"%STORBRICK%", KeyValue(kSettings, "product").value_or("StorBrick")},
      {"%IP_ADDR%", own.addresses.text},
      {"%HTTP_URL%", own.sites.text},
      {"%DATE%", Format("%d/%02d/%02d", now.year, now.month, now.day)},
      {"%TIME%", Format("%02d:%02d:%02d", now.hour, now.minute, now.second)},
  };
}
