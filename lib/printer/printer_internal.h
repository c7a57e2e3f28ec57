// What the printer functions share.
#pragma once

#include <tebosdk/printer.h>

inline constexpr char kPrinterConf[] = "/usr/tebo/etc/printer.conf";
inline constexpr int kPortRetries = 8;  // a second each, while another process prints
