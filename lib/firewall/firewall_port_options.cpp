// Ports and addresses as options of iptables. What it doesn't take is left out and logged: one bad word makes it refuse the
// whole text.
#include "common/common.h"

#include <arpa/inet.h>
#include <tebosdk/net.h>

#include "common/port_ranges.h"
#include "firewall/firewall_internal.h"
#include "firewall/firewall_options.h"

namespace {

constexpr size_t kSlots = 15;      // of one line; a range takes two
constexpr size_t kCountries = 15;  // of one line

// Whether a country has its file, whole.
bool HasCountry(const std::string &code, bool isV6) {
  // A country file holds pairs of first and last address: 2 x 16 bytes for IPv6, 2 x 4 for IPv4. A
  // size that these don't divide means a file that was cut short.
  const off_t range = isV6 ? 32 : 8;
  struct stat file;
  // The code becomes part of a path and of an option, so two letters or digits are demanded before
  // the file is looked for: no slash, dot or space gets through.
  const bool isCode =
      code.size() == 2 && isalnum(static_cast<unsigned char>(code[0])) && isalnum(static_cast<unsigned char>(code[1]));
  return isCode && stat(Format("/usr/share/xt_geoip/%s.iv%c", code.c_str(), isV6 ? '6' : '4').c_str(), &file) == 0 &&
         file.st_size > 0 && file.st_size % range == 0;
}

std::vector<std::string> CountryOptions(std::string_view codes, bool isV6) {
  std::vector<std::string> options;
  size_t count = 0;
  for (const std::string_view each : Split(codes, ",")) {
    const std::string code(each);
    if (!HasCountry(code, isV6)) continue;
    // Just the countries that were kept are counted, so a skipped one leaves no gap. The 1st, 16th
    // and 31st each open a new line; the others join the last one with a comma. When none is kept
    // the result stays empty, which ParseAddress reads as nothing for this family.
    if (count++ % kCountries == 0)
      options.push_back("-m geoip --src-cc " + code);
    else
      options.back() += "," + code;
  }
  return options;
}

// The family of one address with or without a prefix length or a netmask; 0 when it is none.
int FamilyOf(const std::string &text) {
  const size_t slash = text.find('/');
  const int family = TEBONetGetAddrType(text.substr(0, slash).c_str());
  if (slash == std::string::npos) return family;
  const std::string length = text.substr(slash + 1);
  const auto bits = length.find_first_not_of("0123456789") == std::string::npos ? ParseNumber(length) : std::nullopt;
  // 33 is too long for IPv4 but fits IPv6, so the limit depends on the address before the slash.
  if (bits) return *bits <= (family == AF_INET ? 32 : 128) ? family : 0;
  return family == AF_INET && TEBONetGetAddrType(length.c_str()) == AF_INET ? family : 0;
}

}  // namespace

std::vector<std::string> PortOptions(const std::vector<std::string> &ports, bool isSource) {
  const std::string option = isSource ? "--sport" : "--dport";
  std::vector<std::string> options;
  std::string line;
  size_t slots = 0;
  // Closes the line so far and empties it for the next. "80" alone becomes "--dport 80"; 80 and
  // 5000-5010 become "-m multiport --dports 80,5000:5010". A range by itself goes through
  // multiport too, for its colon.
  const auto finish = [&] {
    if (slots == 0) return;
    const bool isSingle = line.find_first_of(",:") == std::string::npos;
    options.push_back(isSingle ? option + " " + line : Format("-m multiport %ss %s", option.c_str(), line.c_str()));
    line.clear();
    slots = 0;
  };
  for (const std::string &port : ports) {
    const auto range = ParsePortRanges(port, '-');
    // Each entry must be exactly one port or range, as the slots are counted per entry. When no
    // entry is good, no line comes out at all.
    if (!range || range->size() != 1) {
      LOG(LOG_ERR, "illegal ports number, port=%s", port.c_str());
      continue;
    }
    const auto [first, last] = range->front();
    // "80-80" counts and is written as the single port 80.
    const size_t own = first == last ? 1 : 2;
    // A range is not split over two lines: with 14 slots taken it would need 16, so the line is
    // closed first and the range opens the next.
    if (slots + own > kSlots) finish();
    line.append(slots ? "," : "").append(std::to_string(first));
    if (own == 2) line.append(":").append(std::to_string(last));
    slots += own;
  }
  finish();
  return options;
}

std::optional<AddressOption> ParseAddress(const char *address, bool isSource) {
  constexpr std::string_view kCountries = "GEOIP:";
  // One empty text per family stands for one line without any match on the address. An empty
  // vector would mean no line at all, so the two must not be mixed up.
  AddressOption option = {0, {{""}, {""}}};
  const std::string text = address;
  const char *name = isSource ? "src" : "dst";
  if (text.empty() || strcasecmp(address, "all") == 0) return option;
  if (isSource && text.starts_with(kCountries)) {
    const std::string_view codes = std::string_view(text).substr(kCountries.size());
    for (const bool isV6 : {false, true}) option.texts[isV6] = CountryOptions(codes, isV6);
    const bool hasV4 = !option.texts[0].empty(), hasV6 = !option.texts[1].empty();
    // Files for both families give 0. With files for one, the rule is held to that family, and the
    // other one's vector stays empty.
    option.family = hasV4 == hasV6 ? 0 : hasV4 ? AF_INET : AF_INET6;
    if (hasV4 || hasV6) return option;
    return LOG(LOG_ERR, "Failed to set geoip rules of %s", address), std::nullopt;
  }
  const size_t dash = text.find('-');
  std::string own = Format("-%c %s", isSource ? 's' : 'd', address);
  if (dash == std::string::npos) {
    option.family = FamilyOf(text);
  } else {
    const std::string first = text.substr(0, dash), last = text.substr(dash + 1);
    in6_addr ends[2] = {};
    option.family = TEBONetGetAddrType(first.c_str());
    // Both ends are read in the family of the first, so a range from IPv4 to IPv6 is refused here.
    if (inet_pton(option.family, first.c_str(), &ends[0]) != 1 || inet_pton(option.family, last.c_str(), &ends[1]) != 1)
      option.family = 0;
    // In the other order it would fit no packet.
    const bool isTurned = memcmp(&ends[0], &ends[1], sizeof ends[0]) > 0;
    own = Format("-m iprange --%s-range %s-%s", name, (isTurned ? last : first).c_str(),
                 (isTurned ? first : last).c_str());
  }
  option.texts[0] = option.texts[1] = {own};
  if (option.family) return option;
  return LOG(LOG_ERR, "%s is no address", address), std::nullopt;
}

std::optional<RuleAddresses> ParseAddresses(const TEBO_FW_RULES &rule) {
  const bool isForRouter = strncasecmp(rule.destination, "ROUTER:", 7) == 0;
  const auto source = ParseAddress(rule.source, true);
  // What follows "ROUTER:" is not read as an address: the destination counts as any, and
  // isForRouter tells the caller.
  const auto destination = ParseAddress(isForRouter ? "all" : rule.destination, false);
  if (!source || !destination) return std::nullopt;
  // 0 fits either family, so a conflict needs two that are set. An IPv4 source with the
  // destination "all" gives AF_INET for the whole rule.
  const int from = source->family, to = destination->family;
  if (from && to && from != to)
    return LOG(LOG_ERR, "Nobody goes from %s to %s", rule.source, rule.destination), std::nullopt;
  return RuleAddresses{from ? from : to, *source, *destination, isForRouter};
}
