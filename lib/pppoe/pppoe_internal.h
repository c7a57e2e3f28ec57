#pragma once

#include <tebosdk/pppoe.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/common.h"
#include "common/interface_names.h"
#include "common/together.h"

// Whoever changes connections holds the TogetherLock of their journal.
inline constexpr char kPppoeIndex[] = "/etc/ppp/tebo_pppoe.conf", kPppoeJournal[] = "/etc/ppp/.changing";
inline std::string PppoeConfig(int id) { return Format("/etc/ppp/pppoe_%d.conf", id); }
inline std::string PppoeOptions(int id) { return Format("/etc/ppp/options_%d", id); }

std::optional<std::vector<int>> PppoeIds(Place caller = Here());  // in the order of the index; nothing on failure
bool HasPppoe(int id, Place caller = Here());                     // false is logged
std::string PppoeIndexValue(int id, const char *key);
int SetPppoeIndexValue(int id, const char *key, const char *value);

// The interface of a port: "WAN1" and "1" are the first one. Empty for others, and when it can't be told.
std::string InterfaceOfPort(const std::string &portId);

// ---- Accounts: pppd reads them from two files, by the kind of login that the provider wants ----

// A text as shells read it, and as pppd does, which also takes backslashes in quotes.
std::string QuoteForShell(std::string_view text);
// Takes the next word off, without its quotes; nothing at the end.
std::optional<std::string> TakeWord(std::string_view *text, bool isShell);

std::string PppoeUser(int id);  // of a stored connection

// What both files are to hold; no texts when nothing changes, and nothing at all, recorded, when they can't be read.
using AccountTexts = std::optional<std::vector<NewText>>;
AccountTexts WithPppoeAccount(const std::string &user, const std::string &password);
AccountTexts WithoutPppoeAccount(int id);  // unless another connection uses it
AccountTexts WithPppoeAccountOf(int id, const std::string &user, const std::string &password);  // in place of its own
