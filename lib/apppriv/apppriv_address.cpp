/*
 * Turns the client addresses of rules into two spellings: a short one to show, and a full one of
 * 16 bytes in hex whose prefix counts over 128 bits, so that IPv4 and IPv6 have one form.
 * TEBOAppPrivRuleGetIPList sends each entry through both address functions and works out its mask,
 * and convertIPListToStr joins the results with commas. One unreadable entry makes the whole call
 * fail.
 */
#include "common/common.h"

#include "apppriv/apppriv_internal.h"

#include <arpa/inet.h>
#include <tebosdk/net.h>

namespace {

constexpr std::string_view kMapped = "::ffff:";

// The prefix over the 128 bits of an address in full; nothing when the mask is none.
std::optional<unsigned> FullPrefix(const std::string &mask, unsigned addressBits) {
  if (mask.find('.') == std::string::npos) {
    const auto prefix = ParseNumber<unsigned>(mask);
    if (!prefix || *prefix > addressBits) return std::nullopt;
    // An IPv4 address is the last 32 of the 128 bits, so /24 becomes 24 + 128 - 32 = 120. A prefix
    // of 0 stays 0 and covers every address, not just the IPv4 ones.
    return *prefix > 0 ? *prefix + 128 - addressBits : 0;
  }
  in_addr dotted;
  if (inet_pton(AF_INET, mask.c_str(), &dotted) != 1) return std::nullopt;
  const uint32_t ones = ntohl(dotted.s_addr);
  if (ones & (~ones >> 1)) return std::nullopt;  // they come first
  return static_cast<unsigned>(__builtin_popcount(ones)) + 96;
}

}  // namespace

int TEBOAppPrivIPToPresentFormat(const char *address, char *text, int size) {
  if (!address || !text || size < INET6_ADDRSTRLEN)
    return FAIL(kErrBadParameter, "szIP=%s: szPresentIP=%s, size=%d", address ? address : "NULL", text ? "set" : "NULL",
                size);
  const int family = strchr(address, ':') ? AF_INET6 : AF_INET;
  in6_addr bytes;
  char plain[INET6_ADDRSTRLEN];
  if (inet_pton(family, address, &bytes) != 1 || !inet_ntop(family, &bytes, plain, sizeof plain))
    return RECORD(kErrBadAddress);
  const std::string_view whole = plain;
  // The start alone doesn't prove a mapped address: "::ffff:0:1:2" has it too, but what follows is
  // no IPv4 address, so it stays whole.
  const bool isMapped = whole.starts_with(kMapped) && BlTLIBIsIpAddr(plain + kMapped.size());
  CopyText(text, static_cast<size_t>(size), isMapped ? whole.substr(kMapped.size()) : whole);
  return 0;
}

int TEBOAppPrivIPToStandardFormat(const char *address, char *text, int size) {
  if (INVALID(!address || !text || size < INET6_ADDRSTRLEN)) return -1;
  const std::string full = (strchr(address, ':') ? "" : std::string(kMapped)) + address;
  unsigned char bytes[16];
  if (inet_pton(AF_INET6, full.c_str(), bytes) != 1) return RECORD(kErrBadAddress);
  for (int i = 0; i < 16; i++) text += sprintf(text, i % 2 && i < 15 ? "%02X:" : "%02X", bytes[i]);
  return 0;
}

// Appends to two lists that the caller has made, one item in each for every entry that isn't null.
// After a failure they may still hold the entries before the bad one.
int TEBOAppPrivRuleGetIPList(PTLIBSZLIST entries, PTLIBSZLIST *present, PTLIBSZLIST *standard) {
  if (INVALID(!entries || !present || !*present || !standard || !*standard)) return -1;
  for (int i = 0; i < entries->count; i++) {
    if (!entries->items[i]) continue;
    const std::string entry = entries->items[i], address = entry.substr(0, entry.find('/'));
    char plain[INET6_ADDRSTRLEN], full[INET6_ADDRSTRLEN];
    // Leaving out an address that can't be parsed would make a rule for other clients than it was meant for.
    if (TEBOAppPrivIPToPresentFormat(address.c_str(), plain, sizeof plain) < 0 ||
        TEBOAppPrivIPToStandardFormat(plain, full, sizeof full) < 0)
      return FAILED("%s is no address", entry.c_str());
    std::string shown = plain, kept = full;
    if (address.size() < entry.size()) {
      const std::string mask = entry.substr(address.size() + 1);
      const bool isDotted = mask.find('.') != std::string::npos, isLong = address.find(':') != std::string::npos;
      const auto prefix = FullPrefix(mask, isLong ? 128 : 32);
      // A dotted mask covers 32 bits, so it can't go with an address that is still in the long
      // form after shortening.
      if (!prefix || (isDotted && strchr(plain, ':'))) return FAIL(kErrBadAddress, "%s has no mask", entry.c_str());
      // A prefix of the long form stays with an address of the long form: it is read again when a rule is changed.
      if (isLong && !isDotted && !strchr(plain, ':')) shown = std::string(kMapped) + plain;
      shown += '/' + mask;
      kept += '/' + std::to_string(*prefix);
    }
    if (TLIBCSzListPush(present, shown.c_str()) < 0 || TLIBCSzListPush(standard, kept.c_str()) < 0)
      return FAILED_BY("TLIBCSzListPush failed!!");
  }
  return 0;
}

// Replaces both texts and frees the former ones, so these must be null or on the heap.
int convertIPListToStr(PTLIBSZLIST entries, char **present, char **standard) {
  if (INVALID(!entries || !present || !standard)) return -1;
  StringList plain, full;
  if (!plain || !full) return RECORD(kErrFailure);
  if (TEBOAppPrivRuleGetIPList(entries, &plain.get, &full.get) < 0) return FAILED("TEBOAppPrivRuleGetIPList failed");
  const auto joined = [](const StringList &list) {
    std::string text;
    for (const char *item : list) text.append(text.empty() ? "" : ",").append(item);
    return text.empty() ? nullptr : strdup(text.c_str());
  };
  Heap<char> first(joined(plain)), second(joined(full));
  // No text comes from an empty list as well as from a failed copy, so it counts as a failure only
  // when there were entries. An empty list sets both to null.
  if (plain.size() > 0 && (!first || !second)) return RECORD(kErrFailure);
  // Both new texts exist by now: a failure before this point leaves the caller's old ones in
  // place.
  free(std::exchange(*present, first.release()));
  free(std::exchange(*standard, second.release()));
  return 0;
}
