#pragma once

inline constexpr char kNtpConf[] = "/etc/ntp.conf";
inline constexpr char kNtpClient[] = "ntpd-client";
inline constexpr char kNtpServer[] = "ntpd-server";
