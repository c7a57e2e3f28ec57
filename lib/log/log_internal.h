#pragma once

#include <iterator>
#include <string>

inline constexpr int kLogSeconds = 2;  // to wait for the log daemon

struct LogClass {
  const char *application;  // the log daemon tells the classes apart by this name
  const char *file;         // where it writes them to; NULL: nowhere
};

inline constexpr LogClass kLogClasses[] = {
    {"", nullptr},  // also stands for any number that is no class
    {"System", "/var/log/tebolog/tebosys.log"},
    {"System", "/var/log/tebolog/tebosys.log"},
    {"Connection", "/var/log/tebolog/teboconn.log"},
    {"CurrentConnection", nullptr},
    {"Backup", "/var/log/tebolog/tebobackup.log"},
    {"UsbCopy", "/var/log/tebolog/tebocopy.log"},
    {"NetworkBackup", "/var/log/tebolog/tebonetbkp.log"},
    {"KRL", nullptr},
    {"System", "/var/log/tebolog/tebosur.log"},  // the daemon can't tell its events from those of class 1
    {"Network", "/var/log/tebolog/tebonetwork.log"},
    {"Traffic", "/var/log/tebolog/tebotraffic.log"},
    {"Wireless", "/var/log/tebolog/tebowireless.log"},
};

inline const LogClass &FindLogClass(int number) {
  return kLogClasses[number > 0 && number < static_cast<int>(std::size(kLogClasses)) ? number : 0];
}

// The texts of the events and levels.
inline std::string EventTexts(const char *language) {
  return std::string("/usr/tebo/tebosdk/texts/") + language + "/events";
}
