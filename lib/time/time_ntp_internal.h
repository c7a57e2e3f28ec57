#pragma once

#include <optional>
#include <string>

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
int ApplyNtpSettings(const NtpSettings &wanted);  // and starts and stops the services
