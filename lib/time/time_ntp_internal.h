#pragma once

#include <optional>
#include <string>

#include "common/turn.h"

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

// Held from the settings to the services.
struct NtpTurn : Turn {
  explicit NtpTurn(Place caller = Here()) : Turn(std::string(kNtpConf) + ".restart", 60, caller) {}
};
