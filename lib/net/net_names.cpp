/*
 * Judges names by their form alone, without looking them up. A mailbox is split at its first @
 * into two domains, and a domain at its dots into atoms, so "a..b" and "a@b@c" fail.
 */
#include "common/common.h"

#include <tebosdk/net.h>

int BlTLIBIsAtom(const char *text) {
  if (!text || !*text) return 0;
  for (const char *at = text; *at; at++) {
    const auto byte = static_cast<unsigned char>(*at);
    // Bytes from 127 up pass, so UTF-8 names are accepted.
    if (byte < 33 || (byte < 127 && strchr("\"(),.:;<>[]\\@", byte))) return 0;
  }
  return 1;
}

int BlTLIBIsDomain(const char *text) {
  if (!text) return 0;
  for (const char *dot; (dot = strchr(text, '.')); text = dot + 1)
    if (!BlTLIBIsAtom(std::string(text, dot).c_str())) return 0;
  return BlTLIBIsAtom(text);
}

int BlTLIBIsMailbox(const char *text) {
  const char *at = text ? strchr(text, '@') : nullptr;
  return at && BlTLIBIsDomain(std::string(text, at).c_str()) && BlTLIBIsDomain(at + 1);
}

int BlTLIBIsHostname(const char *text) {
  if (!text || !(isalpha(static_cast<unsigned char>(*text)) || *text == '_') || strlen(text) > 15) return 0;
  return std::all_of(text, text + strlen(text),
                     [](unsigned char each) { return isalnum(each) || each == '-' || each == '_'; });
}
