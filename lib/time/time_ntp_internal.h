#pragma once

#include <optional>
#include <string>

#include "base/change.h"
#include "common/failure.h"

inline constexpr char kNtpConf[] = "/etc/ntp.conf";
inline constexpr char kNtpClient[] = "ntpd-client";
inline constexpr char kNtpServer[] = "ntpd-server";

// As TEBONTP, with names of any length.
struct NtpSettings {
  bool isClient = false, isServer = false;
  std::string period, server, backupServer;
};
std::optional<NtpSettings> ReadNtpSettings();
int WriteNtpConf(const NtpSettings &wanted);
int SwitchNtpServices(const NtpSettings &wanted);

// Held from the settings to the services. False: recorded.
class NtpTurn {
 public:
  explicit NtpTurn(Place caller = Here()) : lock_(std::string(kNtpConf) + ".restart", 60) {
    if (lock_.Code()) FAIL_AT(caller, lock_.Code(), "Others switch the time services, errno=%m");
  }
  explicit operator bool() const { return lock_.Code() == 0; }

 private:
  ChangeLock lock_;
};
