#include "common/common.h"

#include "common/directory/domain_names.h"
#include "common/sqlite.h"
#include "common/turn.h"
#include "domainlist/domainlist_internal.h"

namespace {

bool RunSql(sqlite3 *database, const std::string &sql) {
  return sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK;
}

struct Account {
  std::string_view name, dn;
};

std::vector<Account> AccountsIn(std::string_view list) {
  std::vector<Account> accounts;
  for (const std::string_view line : Split(list, "\n")) {
    const size_t tab = line.find('\t');
    if (tab != std::string_view::npos && tab > 0 && line.find('\t', tab + 1) == std::string_view::npos)
      accounts.push_back({line.substr(0, tab), line.substr(tab + 1)});
  }
  std::sort(accounts.begin(), accounts.end(),
            [](const Account &a, const Account &b) { return CompareNames(a.name, b.name) < 0; });
  return accounts;
}

// The accounts are numbered in the order of their names. The index has all else that is asked for.
bool FillTable(sqlite3 *database, const std::string &domain, std::string_view list) {
  const std::string table = TableName(domain);
  if (!RunSql(database,
              "CREATE TABLE " + table +
                  " (Id INTEGER PRIMARY KEY, Name VARCHAR(128) COLLATE NOCASE, distinguishedName VARCHAR(256))"))
    return false;
  const auto insert = Prepare(database, "INSERT INTO " + table + " (Name, distinguishedName) VALUES (?1, ?2)");
  if (!insert) return false;
  for (const auto &[name, dn] : AccountsIn(list)) {
    Bind(insert, 1, name);
    Bind(insert, 2, dn);
    if (sqlite3_step(insert.get()) != SQLITE_DONE || sqlite3_reset(insert.get()) != SQLITE_OK) return false;
  }
  return RunSql(database,
                "CREATE INDEX " + TableName(domain + "_Index") + " ON " + table + " (Name, distinguishedName)");
}

struct DomainList {
  std::string domain, lines;
};

int WriteDatabase(const std::string &path, const std::vector<DomainList> &lists) {
  Sqlite database;
  // Nobody else knows the file yet.
  bool done = sqlite3_open(path.c_str(), Out(database)) == SQLITE_OK &&
              RunSql(database.get(), "PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA user_version = " +
                                         std::to_string(kNumberedByName) + "; BEGIN");
  for (const auto &[domain, lines] : lists) done = done && FillTable(database.get(), domain, lines);
  if (!done || !RunSql(database.get(), "COMMIT"))
    return FAIL(kErrQuery, "SQL error: %s", sqlite3_errmsg(database.get()));
  database.reset();
  const Fd file = Open(path.c_str(), O_RDONLY);
  return file && fsync(file.Get()) == 0 ? 0 : FAIL(kErrWrite, "Failed to write %s, errno=%m", path.c_str());
}

}  // namespace

std::optional<std::string> DomainListPath(int type, const std::string &domain) {
  const auto key = DomainKey(domain);
  if (!key) return std::nullopt;
  return Format("%sdomain_%s.%s", kPrivateFolder, kTypeNames[type], key->c_str());
}

int TEBOWinsBuildDomainDB(int type) {
  if (INVALID(type != 0 && type != 1)) return -1;
  const AsRoot root;
  const std::string path = DomainDatabasePath(type), fresh = path + ".new";
  const Turn lock(path, 60);
  if (!lock) return -1;
  StringList domains;
  if (!domains || TEBOWinsEnumAllDomains(&domains.get) < 0) return -1;
  std::vector<DomainList> lists;
  bool known = false;
  for (const char *domain : domains) {
    const auto list = DomainListPath(type, domain);
    if (!list) return -1;
    auto lines = ReadFile(*list);
    if (!lines && errno != ENOENT) return FAIL(kErrOpen, "Failed to read %s, errno=%m", list->c_str());
    known = known || lines;
    lists.push_back({domain, std::move(lines).value_or("")});  // one that has never answered has no accounts yet
  }
  if (!known) return FAIL(kErrOpen, "No domain has a list of its %ss", kTypeNames[type]);

  unlink(fresh.c_str());
  int result = WriteDatabase(fresh, lists);
  if (result == 0 && rename(fresh.c_str(), path.c_str()) != 0)
    result = FAIL(kErrRename, "fail mv %s %s, errno=%m", fresh.c_str(), path.c_str());
  if (result < 0) unlink(fresh.c_str());
  return result;
}
