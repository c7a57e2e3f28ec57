#include "common/common.h"

#include "common/directory/domain_download.h"
#include "common/sqlite.h"
#include "domainlist/domainlist_internal.h"

namespace {

// What LIKE takes for itself stands for itself.
std::string LikeText(std::string_view text) {
  std::string escaped;
  for (const char letter : text) (letter == '!' || letter == '%' || letter == '_' ? escaped += '!' : escaped) += letter;
  return escaped;
}

struct Filter {
  const char *pattern;
  int prefix;
  const char *domain, *dn;
  PTLIBSZLIST names;  // only these, or all others; NULL: no matter
  bool exclude;
};

class NameQuery {
 public:
  NameQuery(sqlite3 *database, const Filter &filter) : database_(database) {
    if (filter.pattern && *filter.pattern) {
      pattern_ = (filter.prefix ? "" : "%") + LikeText(filter.pattern) + '%';
      conditions_ += " AND Name LIKE ?1 ESCAPE '!'";
    }
    if (filter.names) {
      conditions_ += filter.exclude ? " AND Name NOT IN (" : " AND Name IN (";
      for (int i = 0; i < filter.names->count; i++)
        conditions_ += (i ? "," : "") + Quoted(filter.names->items[i], '\'');
      conditions_ += ')';
    }
    if (filter.dn && *filter.dn) {
      dn_ = '%' + LikeText(filter.dn);
      conditions_ += " AND distinguishedName LIKE ?2 ESCAPE '!'";
    }
    if (filter.domain && *filter.domain) {
      tables_ = {filter.domain};
      return;
    }
    const auto tables = Prepare(database, "SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name");
    while (tables && sqlite3_step(tables.get()) == SQLITE_ROW) tables_.emplace_back(TextOf(tables, 0));
  }

  // A statement over all tables; NULL where SQLite says why.
  SqliteStatement Select(const char *column, const std::string &end = "") const {
    std::string sql;
    for (const std::string &table : tables_)
      sql.append(sql.empty() ? "SELECT " : " UNION ALL SELECT ").append(column).append(" FROM ") +=
          TableName(table) + " WHERE 1" + conditions_;
    auto query = Prepare(database_, sql + end);
    if (query && !pattern_.empty()) Bind(query, 1, pattern_);
    if (query && !dn_.empty()) Bind(query, 2, dn_);
    return query;
  }
  bool IsEmpty() const { return tables_.empty(); }

  // Whether the numbers of the accounts tell where they stand among those that are asked for.
  bool GoesByNumber() const {
    const auto version = Prepare(database_, "PRAGMA user_version");
    return tables_.size() == 1 && conditions_.empty() && version && sqlite3_step(version.get()) == SQLITE_ROW &&
           sqlite3_column_int(version.get(), 0) == kNumberedByName;
  }

 private:
  sqlite3 *database_;
  std::vector<std::string> tables_;
  std::string conditions_, pattern_, dn_;
};

// Calls take(query) for each row; -1 on failure.
template <class Take>
int EachRow(sqlite3 *database, const SqliteStatement &query, const Take &take, Place caller) {
  int result = SQLITE_ERROR;
  while (query && (result = sqlite3_step(query.get())) == SQLITE_ROW)
    if (take(query) < 0) return -1;
  return result == SQLITE_DONE ? 0 : FAIL_AT(caller, kErrQuery, "get table error: %s", sqlite3_errmsg(database));
}

int ListNames(PTLIBSZLIST *names, int type, int start, int limit, const Filter &filter, int order,
              Place caller = Here()) {
  if (!TLIBCSupportGet("supporttrustdomain")) return TLIBCErrSetEx(kErrNotSupported, caller.file, caller.line), -1;
  const AsRoot root;
  const std::string path = DomainDatabasePath(type);
  if (access(path.c_str(), F_OK) != 0)
    return TLIBCErrSetEx(DownloadOf(type) ? kErrDomainBusy : kErrVanished, caller.file, caller.line), -1;
  int result;
  const Sqlite database = OpenUnchanging(path, &result);
  if (result != SQLITE_OK) return FAIL_AT(caller, kErrOpen, "Can't open database: %s", sqlite3_errmsg(database.get()));
  const NameQuery query(database.get(), filter);
  if (query.IsEmpty()) return 0;

  std::string end = order == 1 ? " ORDER BY Name ASC" : order == 2 ? " ORDER BY Name DESC" : "";
  const bool isPage = start != 0 || limit != -1;
  const bool byNumber = isPage && order != 2 && query.GoesByNumber();
  if (byNumber)  // without a look at those before the page and behind it
    end = Format(" AND Id > %d ORDER BY Id LIMIT %d", start, limit);
  else if (isPage)
    end += Format(" LIMIT %d OFFSET %d", limit, start);
  int count = 0;
  const auto push = [&](const SqliteStatement &row) -> int {
    if (TLIBCSzListPush(names, TextOf(row, 0)) < 0) return FAILED_BY("TLIBCSzListPush error");
    return count++, 0;
  };
  if (EachRow(database.get(), query.Select("Name", end), push, caller) < 0) return -1;
  if (!isPage) return count;
  count = 0;
  const auto add = [&](const SqliteStatement &row) { return count += sqlite3_column_int(row.get(), 0), 0; };
  return EachRow(database.get(), query.Select(byNumber ? "MAX(Id)" : "COUNT(*)"), add, caller) < 0 ? -1 : count;
}

bool IsPageValid(PTLIBSZLIST *names, int type, int start, int limit) {
  return names && *names && (type == 0 || type == 1) && start >= 0 && limit >= -1;
}

// The own domain's short name stands for all of its tree.
const char *UnitOf(const char *dn) {
  const KeepRecord keep;
  return dn && *dn && TEBOWinsIsOwnDomain(dn) ? nullptr : dn;
}

}  // namespace

int TEBOWinsDomainUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern,
                               const char *domain, int prefix, int order) {
  if (INVALID(!IsPageValid(names, type, start, limit))) return -1;
  return ListNames(names, type, start, limit, {pattern, prefix, domain, nullptr, nullptr, false}, order);
}

int TEBOWinsDomainUGPagingEnumExclude(PTLIBSZLIST *names, PTLIBSZLIST others, int type, int start, int limit,
                                      const char *pattern, const char *domain, int prefix, int order) {
  if (INVALID(!IsPageValid(names, type, start, limit) || !others)) return -1;
  return ListNames(names, type, start, limit, {pattern, prefix, domain, nullptr, others, true}, order);
}

int TEBOWinsDNUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern, const char *dn,
                           int prefix, int order) {
  if (INVALID(!IsPageValid(names, type, start, limit))) return -1;
  return ListNames(names, type, start, limit, {pattern, prefix, nullptr, UnitOf(dn), nullptr, false}, order);
}

int TEBOWinsDNUGPagingEnumInclude(PTLIBSZLIST *names, PTLIBSZLIST only, int type, int start, int limit,
                                  const char *pattern, const char *dn, int prefix, int order) {
  if (INVALID(!IsPageValid(names, type, start, limit) || !only)) return -1;
  return ListNames(names, type, start, limit, {pattern, prefix, nullptr, UnitOf(dn), only, false}, order);
}
