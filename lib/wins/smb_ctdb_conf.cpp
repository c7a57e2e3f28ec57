// What a cluster of file servers needs in the Samba configuration.
#include "common/common.h"

#include "wins/wins_internal.h"

namespace {

template <size_t size>
void CopyGlobal(const StringHash &global, const char *key, char (&text)[size]) {
  if (const char *value = global[key]) CopyText(text, size, value);
}

// An empty name would be the server's, and an empty back-end replace the default: such keys go.
template <size_t size>
bool SetGlobalText(StringHash &global, const char *key, const char (&text)[size]) {
  if (*text) return global.Set(key, TextIn(text).c_str());
  TLIBCSzHashRemoveKey(global.get, key);
  return true;
}

}  // namespace

int TEBOSMBCtdbConfGet(SMB_CTDB_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf)) return -1;
  *conf = {};
  StringHash global;
  if (!global) return RECORD(kErrNoMemory);
  if (TLIBCFileGetSection(kSambaConf, "global", &global.get) < 0)
    return FAILED_BY("Failed to read [global] of %s", kSambaConf);
  const char *clustering = global["clustering"];
  conf->blClustering = clustering && std::string_view(clustering).starts_with("yes");
  CopyGlobal(global, "idmap backend", conf->szIdmapBackend);
  CopyGlobal(global, "netbios name", conf->szNetbiosName);
  CopyGlobal(global, "cluster addresses", conf->szClusterAddresses);
  return 0;
}

int TEBOSMBCtdbConfSet(const SMB_CTDB_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf)) return -1;
  return ChangeSambaGlobal([&](StringHash &global) {
    const bool set = global.Set("clustering", conf->blClustering ? "yes" : "no") &&
                     SetGlobalText(global, "idmap backend", conf->szIdmapBackend) &&
                     SetGlobalText(global, "netbios name", conf->szNetbiosName) &&
                     SetGlobalText(global, "cluster addresses", conf->szClusterAddresses);
    return set ? 0 : RECORD(kErrCommand);
  });
}

int TEBOSMBCtdbConfDel() {
  const AsRoot root;
  return ChangeSambaGlobal([](StringHash &global) {
    for (const char *key : {"clustering", "idmap backend", "netbios name", "cluster addresses"})
      TLIBCSzHashRemoveKey(global.get, key);
    return 0;
  });
}
