// What lists of users and lists of groups have in common: filters, pages, and where the names come from.
#pragma once

#include <tebosdk/domainlist.h>
#include <tebosdk/user.h>

#include "common/accounts/account_cache.h"
#include "common/locked_to_read.h"

// Kind says what is listed:
//   Record, and Database: a LockedToRead
//   kDomainType      its number in the lists of a domain
//   kIds             the cache of the ids in the database
//   IsListed         whether a local account is one for people
//   Get              reads an account by its key
//   Free             the function of the record
//   AllocNobody      the record that carries the names of accounts where nothing else is known or wanted
template <class Kind>
using AccountCallback = int (*)(typename Kind::Record *record, int index, void *argument);

// Counts all matching accounts, and hands those of the page on. The count, or -1 recorded for the caller.
template <class Kind>
class AccountWalk {
 public:
  using Record = typename Kind::Record;

  AccountWalk(UG_ENUM_OPTION &option, AccountCallback<Kind> callback, void *argument, Place caller,
              bool namesOnly = false)
      : option_(option), callback_(callback), argument_(argument), caller_(caller), namesOnly_(namesOnly) {}

  int Run() {
    const uint32_t types = option_.authType;
    if (types & ~static_cast<uint32_t>(AUTH_DOMAIN)) {
      const typename Kind::Database database(caller_);
      if (!database || !ListStored(database)) return -1;
    }
    return !(types & AUTH_DOMAIN) || !TEBOWinsIsJoined() || ListDomain() ? count_ : -1;
  }

 private:
  using Owner = Owned<Record, Kind::Free>;

  bool ListStored(const typename Kind::Database &database) {
    const auto names = NameListGet(database->name, database.Get()->*Kind::kIds, caller_);
    Owner record;
    if (!names || (namesOnly_ && Kind::AllocNobody(Out(record)) < 0)) return false;
    for (std::string_view rest = *names; !rest.empty();) {
      const auto [name, idText] = TakeName(rest);
      std::string account(name);
      const int type = TEBOGetAuthType(account.c_str());
      if (!(static_cast<uint32_t>(type) & option_.authType)) continue;
      const auto id = CachedId(idText);
      if (!id) return FAIL_AT(caller_, kErrMalformed, "The account %s has no number", account.c_str()), false;
      if ((type == AUTH_LOCAL && !Kind::IsListed(account, *id)) ||
          (option_.szPattern && !TEBOUGNameMatch(&option_, account.c_str())))
        continue;
      if (!IsOnPage()) {
        count_++;
        continue;
      }
      const auto key = namesOnly_ ? std::optional(account) : AccountKey(account);
      if (namesOnly_)
        record->szName = account.data();
      else if (!key || Kind::Get(database.Get(), key->c_str(), Out(record)) < 0)
        return false;
      if (!HandOn(record.get())) return false;
    }
    return true;
  }

  // The page goes on in the domain's lists, which count by themselves.
  bool ListDomain() {
    Owner record;
    StringList names;
    if (Kind::AllocNobody(Out(record)) < 0 || !names) return false;
    const bool trusted = TEBOWinIsEnableTrustDomain();
    const auto list = trusted ? TEBOWinsDomainUGPagingEnum : TEBOWinsDNUGPagingEnum;
    const int start = std::max(option_.offset - count_, 0), stored = std::max(count_ - option_.offset, 0);
    const int limit = option_.limit == -1 ? -1 : std::max(option_.limit - stored, 0);
    const int total =
        list(&names.get, Kind::kDomainType, start, limit, option_.szPattern, option_.szDomain, option_.fPrefix, 1);
    if (total < 0) {
      // A caller that asks for other accounts, too, gets those while the domain's lists are missing.
      const bool missing = TLIBCErrGet() == kErrDomainBusy || TLIBCErrGet() == kErrVanished;
      if (option_.authType != AUTH_DOMAIN && missing) return true;
      LogLineWithRecord(LOG_ERR, caller_.file, caller_.line, "%s failed",
                        trusted ? "TEBOWinsDomainUGPagingEnum" : "TEBOWinsDNUGPagingEnum");
      return false;
    }
    const int end = count_ + total;
    count_ += start;
    for (char *name : names) {
      record->szName = name;
      if (!HandOn(record.get())) return false;
    }
    count_ = end;
    return true;
  }

  bool IsOnPage() const {
    const int index = count_ - option_.offset;
    return index >= 0 && (option_.limit == -1 || index < option_.limit);
  }

  bool HandOn(Record *record) {
    const bool wanted = IsOnPage();
    const int index = count_++ - option_.offset;
    if (!wanted) return true;
    const std::string name = record->szName;  // the record is the callback's meanwhile
    const int result = callback_(record, index, argument_);
    if (result < 0)
      LogLineWithRecord(LOG_ERR, caller_.file, caller_.line, "Invoke callback(%s,%d) returns %d", name.c_str(), index,
                        result);
    return result >= 0;
  }

  UG_ENUM_OPTION &option_;
  AccountCallback<Kind> callback_;
  void *argument_;
  Place caller_;
  bool namesOnly_;
  int count_ = 0;
};

inline bool IsListable(uint32_t types) { return types & (AUTH_DOMAIN_USED | AUTH_ALL); }

// Accounts whose names begin with a text or have it in them; NULL: all.
struct NameFilter {
  const char *text;
  int prefix, ignoreCase;
};

template <class Kind>
int WalkAccounts(uint32_t types, const char *domain, NameFilter filter, int start, int limit,
                 AccountCallback<Kind> callback, void *argument, Place caller = Here(), bool namesOnly = false) {
  std::string text = filter.text ? filter.text : "";
  if (filter.text && filter.ignoreCase) {
    const auto upper = AccountKey(text, caller);
    if (!upper) return -1;
    text = *upper;
  }
  UG_ENUM_OPTION option = {.authType = types,
                           .szDomain = const_cast<char *>(domain),
                           .szPattern = filter.text ? text.data() : nullptr,
                           .fPrefix = filter.prefix,
                           .fIgnoreCase = filter.ignoreCase,
                           .offset = start,
                           .limit = limit};
  return AccountWalk<Kind>(option, callback, argument, caller, namesOnly).Run();
}

// Appends the names to a caller's list.
template <class Kind>
int ListAccountNames(PTLIBSZLIST *names, uint32_t types, const char *domain, NameFilter filter, Place caller = Here()) {
  const auto push = [](typename Kind::Record *record, int, void *list) {
    return TLIBCSzListPush(static_cast<PTLIBSZLIST *>(list), record->szName) < 0 ? -1 : 0;
  };
  return WalkAccounts<Kind>(types, domain, filter, 0, -1, push, names, caller, true);
}
