// What a cluster of file servers needs in the Samba configuration.
#include "common/common.h"

#include "wins/wins_internal.h"

namespace {

// The size comes from the array type, so text must be an array and not a pointer. A missing key
// gives an empty field.
template <size_t size>
void CopyGlobal(const SambaSection &global, const char *key, char (&text)[size]) {
  CopyText(text, size, global[key].value_or(""));
}

// An empty name would be the server's, and an empty back-end replace the default: such keys go.
template <size_t size>
bool SetGlobalText(SambaSection &global, const char *key, const char (&text)[size]) {
  // The comma drops what Remove returns and yields true, so that the chain of && in
  // TEBOSMBCtdbConfSet goes on to the next key.
  return *text ? global.Set(key, TextIn(text)) : (global.Remove(key), true);
}

}  // namespace

int TEBOSMBCtdbConfGet(SMB_CTDB_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf)) return -1;
  *conf = {};
  const auto global = ReadSambaGlobal();
  if (!global) return FAILED_BY("Failed to read [global] of %s", kSambaConf);
  // Only the first three characters are compared, so whatever follows a leading "yes" makes no
  // difference.
  conf->blClustering = IsOneForSamba((*global)["clustering"].value_or("").substr(0, 3), "yes");
  CopyGlobal(*global, "idmap backend", conf->szIdmapBackend);
  CopyGlobal(*global, "netbios name", conf->szNetbiosName);
  CopyGlobal(*global, "cluster addresses", conf->szClusterAddresses);
  return 0;
}

int TEBOSMBCtdbConfSet(const SMB_CTDB_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf)) return -1;
  // The first key that can't be set ends the chain: the later ones aren't tried, and
  // ChangeSambaGlobal gets false.
  return ChangeSambaGlobal([&](SambaSection &global) {
    return global.Set("clustering", conf->blClustering ? "yes" : "no") &&
           SetGlobalText(global, "idmap backend", conf->szIdmapBackend) &&
           SetGlobalText(global, "netbios name", conf->szNetbiosName) &&
           SetGlobalText(global, "cluster addresses", conf->szClusterAddresses);
  });
}

int TEBOSMBCtdbConfDel() {
  const AsRoot root;
  return ChangeSambaGlobal([](SambaSection &global) {
    // These are the keys that TEBOSMBCtdbConfSet writes; a key added there must be added here too,
    // or it would be left behind.
    for (const char *key : {"clustering", "idmap backend", "netbios name", "cluster addresses"}) global.Remove(key);
    return true;
  });
}
