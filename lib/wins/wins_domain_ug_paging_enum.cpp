#include "common/sqlite.h"
#include "wins/wins_internal.h"

namespace {

const struct {
  const char *database, *builder;
} kLists[] = {{"/usr/tebo/etc/private/.db.domain_user", "/tmp/domain_user.pid"},
              {"/usr/tebo/etc/private/.db.domain_group", "/tmp/domain_group.pid"}};

// What LIKE takes for itself stands for itself.
std::string LikeText(const char *text) {
  std::string escaped;
  for (; *text; text++) (strchr("!%_", *text) ? escaped += '!' : escaped) += *text;
  return escaped;
}

// The accounts of one domain's table, or of all.
std::string AccountsOf(sqlite3 *database, const char *domain) {
  const std::string columns = "SELECT Name, distinguishedName FROM ";
  if (domain && *domain) return columns + TableName(domain);
  std::string all;
  const auto tables = Prepare(database, "SELECT name FROM sqlite_master WHERE type = 'table'");
  while (tables && sqlite3_step(tables.get()) == SQLITE_ROW)
    all += (all.empty() ? "" : " UNION ALL ") + columns + TableName(TextOf(tables, 0));
  return all;
}

struct Filter {
  const char *pattern;
  int prefix;
  const char *domain, *dn;
};

int ListAccounts(PTLIBSZLIST *names, int type, int start, int limit, const Filter &filter, int order,
                 Place caller = Here()) {
  if (!TLIBCSupportGet("supporttrustdomain")) return TLIBCErrSetEx(kErrNotSupported, caller.file, caller.line), -1;
  const AsRoot root;
  const auto &[path, builder] = kLists[type];
  if (access(path, F_OK) != 0)
    return TLIBCErrSetEx(TLIBCProcAliveByPidFile(builder) > 0 ? kErrDomainBusy : kErrVanished, caller.file,
                         caller.line),
           -1;
  int result;
  const Sqlite database = OpenToRead(path, &result);
  if (result != SQLITE_OK) return FAIL_AT(caller, kErrOpen, "Can't open database: %s", sqlite3_errmsg(database.get()));

  const std::string accounts = AccountsOf(database.get(), filter.domain);
  if (accounts.empty()) return 0;
  const auto query =
      Prepare(database.get(), "SELECT Name FROM (" + accounts +
                                  ") WHERE (?1 = '' OR Name LIKE ?1 ESCAPE '!') AND (?2 = '' OR distinguishedName LIKE "
                                  "?2 ESCAPE '!')" +
                                  (order == 1   ? " ORDER BY Name COLLATE NOCASE ASC"
                                   : order == 2 ? " ORDER BY Name COLLATE NOCASE DESC"
                                                : ""));
  int count = 0;
  if (query) {
    const bool all = !filter.pattern || !*filter.pattern;
    Bind(query, 1, all ? "" : (filter.prefix ? "" : "%") + LikeText(filter.pattern) + '%');
    Bind(query, 2, filter.dn && *filter.dn ? '%' + LikeText(filter.dn) : "");
    for (; (result = sqlite3_step(query.get())) == SQLITE_ROW; count++)
      if (count >= start && (limit < 0 || count - start < limit) && TLIBCSzListPush(names, TextOf(query, 0)) < 0)
        return FAILED("TLIBCSzListPush error. errno=%d/%m", errno);
  }
  if (!query || result != SQLITE_DONE)
    return FAIL_AT(caller, kErrQuery, "get table error: %s", sqlite3_errmsg(database.get()));
  return count;
}

}  // namespace

int TEBOWinsDomainUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern,
                               const char *domain, int prefix, int order) {
  if (INVALID(!names || !*names || (type != 0 && type != 1) || start < 0 || limit < -1)) return -1;
  return ListAccounts(names, type, start, limit, {pattern, prefix, domain, nullptr}, order);
}

int TEBOWinsDNUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern, const char *dn,
                           int prefix, int order) {
  if (INVALID(!names || !*names || (type != 0 && type != 1) || start < 0 || limit < -1)) return -1;
  const auto own = SambaGlobal("workgroup");
  if (dn && own && strcasecmp(dn, own->c_str()) == 0) dn = nullptr;
  return ListAccounts(names, type, start, limit, {pattern, prefix, nullptr, dn}, order);
}
