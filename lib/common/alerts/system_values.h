// What the texts of notifications may name of the system itself.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

// Addresses in a text that people read: those that make it too long are left out.
class AddressList {
 public:
  void Add(const std::string &address) {
    const std::string more = (text.empty() ? "" : ", ") + address;
    if (text.size() + more.size() < 256) text += more;
  }
  void AddSite(const std::string &host, const std::string &port) { Add("http://" + host + ":" + port + "/"); }
  std::string text;
};

// The appliance's own addresses, and those of its web pages at a port. A text without them is better than none.
struct OwnAddresses {
  explicit OwnAddresses(const std::string &port);
  AddressList addresses, sites;
};

std::string ShortHostName();  // without its domain

// Each place, such as "%HOSTNAME%", and its value; nothing when the clock can't be read.
std::optional<std::vector<std::pair<const char *, std::string>>> SystemValues(const OwnAddresses &own);
