#include "common/common.h"

#include "common/kernel/nfs_server.h"

#include <sys/sysmacros.h>

#include "common/fields.h"
#include "common/kernel/mounts.h"

// "/volume1/web\t*(rw,insecure,...)", in the kernel's table behind "# " at the end.
static std::vector<NfsExport> ReadTable(const char *path) {
  std::vector<NfsExport> exports;
  const std::string table = ReadFile(path).value_or("");
  for (const std::string_view line : Fields(table, '\n'))
    if (const size_t start = line.find('/'); start <= strlen("# "))
      exports.push_back({DecodeField(Split(line.substr(start))[0]), line.find("(rw") != std::string_view::npos});
  return exports;
}

std::vector<NfsExport> ReadUsedExports() { return ReadTable("/proc/net/rpc/nfsd.export/content"); }
std::vector<NfsExport> ReadExports() { return ReadTable("/var/lib/nfs/etab"); }

void ForgetUsedExports() {
  for (const char *table : {"nfsd.fh", "nfsd.export"})
    WriteInto(Format("/proc/net/rpc/%s/flush", table), Format("%lld\n", static_cast<long long>(time(nullptr))));
}

std::optional<bool> HasNfsWriters(dev_t device) {
  constexpr char kClients[] = "/proc/fs/nfsd/clients";
  const auto clients = Glob(Format("%s/*", kClients));
  if (!clients || access(kClients, F_OK) != 0) return std::nullopt;
  const std::string disk = Format("superblock: \"%02x:%02x:", major(device), minor(device));
  return std::any_of(clients->begin(), clients->end(), [&disk](const std::string &client) {
    // - 0x01000000: { type: open, access: rw, deny: --, superblock: "08:01:14", filename: "web/log", ... }
    const std::string states = ReadFile(client + "/states").value_or(""),
                      info = ReadFile(client + "/info").value_or("");
    const auto lines = Fields(states, '\n');
    const bool isWriter = std::any_of(lines.begin(), lines.end(), [&disk](std::string_view line) {
      const auto has = [line](std::string_view text) { return line.find(text) != std::string_view::npos; };
      return has(disk) && (has("access: rw") || has("access: -w") || has("access: w"));
    });
    const bool isGone =
        info.find("status: courtesy") != std::string::npos || info.find("status: expirable") != std::string::npos;
    return isWriter && !(isGone && WriteInto(client + "/ctl", "expire\n"));
  });
}
