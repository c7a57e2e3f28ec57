/*
 * Keeps a copy of a share's Samba section in a file of its own, from which the share can be built
 * again. The copy lies under a key, mostly the share's name; where the key is another one, a
 * section under the name leads to it by "guid". ShareMapSet reads the Samba configuration, so the
 * share must be written there before. ShareMapGet goes the other way and builds a share from the
 * stored section.
 */
#include "common/common.h"

#include "common/volumes/mapped_share.h"

#include <tebosdk/ebox.h>
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "common/turn.h"
#include "share/share_internal.h"

namespace {

// Empty when there is no such section, or when it leads to no other key.
std::string GuidOf(const std::string &name) {
  StringHash pairs;
  const char *guid = TLIBCFileGetSection(kShareMap, name.c_str(), &pairs.get) > 0 ? pairs["guid"] : nullptr;
  return guid ? guid : "";
}

int Store(const std::string &section, const StringHash &pairs, Place caller = Here()) {
  constexpr char kFormat[] = "\t%s=%s\n";
  // A result of 0 from replacing the section leads to adding it; what counts as success is a
  // result above 0.
  int result = TLIBCFileSetSection(kShareMap, section.c_str(), nullptr, pairs.get, kFormat);
  if (result == 0) result = TLIBCFileAddSection(kShareMap, section.c_str(), pairs.get, kFormat);
  if (result > 0) return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to set section on %s:[%s], ret=%d", kShareMap,
                    section.c_str(), result);
  return -1;
}

// The section that has a share's keys, mostly that of its name; nothing, recorded, on failure.
std::optional<std::string> KeyOf(const std::string &name, const std::string &oldName, const char *path,
                                 const VOLUME_PATH_INFO &volume, const char *guid) {
  // A key from the caller goes before all else, and shares on other than USB or SATA volumes go by
  // name.
  if (guid) return guid;
  if (!(volume.type & (VOLUME_USB | VOLUME_SATA))) return name;
  if (!TLIBCIsJackBrick() || strcmp(path, volume.root) == 0) {
    // Asked under the old name, since after a renaming the pointer still stands there.
    const std::string stored = GuidOf(oldName);
    return stored.empty() ? name : stored;
  }
  char uuid[PATH_MAX];
  if (TEBOFSUuidGet(volume.root, uuid, sizeof uuid) < 0)
    return FAILED("Fail to get uuid of [%s]", volume.root), std::nullopt;
  // Several shares can lie on one disk, so the name is part of the key: "1234-ABCD|photo".
  return std::string(uuid) + "|" + name;
}

}  // namespace

// `bits` is filled in even when the answer is no; for a null name it gets 0.
int ShareCanMap(const char *name, int *bits) {
  const int found = name ? ShareNameCheck(name) : 0;
  if (bits) *bits = found;
  return name && (found & (SHARE_NAME_USB | SHARE_NAME_SATA) || SupportEBox() || TLIBCSupportSAS());
}

// Without a share the name is taken as unchanged and the section is written anew. `guid` may be
// null, and KeyOf finds the key then.
int ShareMapSet(const char *oldName, const TEBOSHARE *share, const char *guid) {
  if (!oldName || !*oldName) return RECORD(kErrBadParameter);
  const AsRoot root;
  const std::string name = share ? share->szName : oldName;
  StringHash pairs, old, pointer;
  if (!pairs || !old || !pointer) return FAILED("Failed to allocate hash, errno=0x%04X", TLIBCErrGet());
  const Turn lock(kShareMap, 30);  // the last one writes what the share has become
  if (!lock) return -1;
  const int read = TLIBCFileGetSection(kSambaConf, SectionName(name.c_str()).c_str(), &pairs.get);
  if (read < 1) return FAIL(kErrKeyAbsent, "Failed to get %s from %s, ret=%d", name.c_str(), kSambaConf, read);
  const char *path = pairs["path"];
  VOLUME_PATH_INFO volume;
  if (!path) return FAILED("No path for '%s' in %s", name.c_str(), kSambaConf);
  if (VolumePathParseEx(path, &volume) < 0) return FAILED("Fail to parse volume path of [%s]", path);
  // Nothing to store for such a share, which is no failure.
  if (!(volume.type & (VOLUME_USB | VOLUME_SATA)) && !ShareCanMap(name.c_str(), nullptr)) return 0;
  // Makes the file where it is missing; without O_TRUNC the sections in it stay.
  if (!Open(kShareMap, O_WRONLY | O_CREAT)) return FAIL(kErrOpen, "Failed to create %s, errno=%m", kShareMap);
  const auto key = KeyOf(name, oldName, path, volume, guid);
  if (!key) return -1;
  // The section under the key is read only if the old name gave nothing.
  if (ReadMappedShare(oldName, old) < 0 || (!TLIBCSzHashPairNum(old.get) && ReadMappedShare(*key, old) < 0))
    return FAILED_BY("Failed to get section[%s] from %s", oldName, kShareMap);

  const char *indexed = old["indexed"];
  // A stored "yes" is carried over, because the section is written from Samba's pairs, and a null
  // share can't tell.
  const bool isIndexed = (share && share->status & SHARE_MEDIA_INDEX) || (indexed && strcmp(indexed, "yes") == 0);
  const char *comment = pairs["comment"];
  // Quoted as in Samba's file: it may have quotes of its own.
  if (!pairs.Set("display name", name) || (comment && !pairs.Set("comment", '"' + std::string(comment) + '"')) ||
      (isIndexed && !pairs.Set("indexed", "yes")) || !pointer.Set("guid", *key))
    return -1;
  // Must be read before Store, and before the old name's section goes: that is where the old key
  // stands.
  const std::string oldKey = name == oldName || guid ? "" : GuidOf(oldName);
  // The copy is written before the section that points to it, so the pointer doesn't lead nowhere
  // if the first write fails.
  if (Store(*key, pairs) < 0 || (*key != name && Store(name, pointer) < 0)) return -1;
  // The old names go last.
  if (name != oldName && *key != oldName) TLIBCFileRemoveSection(kShareMap, oldName);
  // Renaming "photo" to "music" can turn the key "1234-ABCD|photo" into "1234-ABCD|music"; the
  // first would be left over.
  if (!oldKey.empty() && oldKey != *key) TLIBCFileRemoveSection(kShareMap, oldKey.c_str());
  return 0;
}

// Returns 1 with the share, 2 with the share when one of that name exists already, 0 when nothing
// is stored, and -1 on failure.
int ShareMapGet(const char *name, TEBOSHARE **share) {
  const AsRoot root;
  if (!name || !*name || !share) return RECORD(kErrBadParameter);
  StringHash pairs;
  const int count = pairs ? ReadMappedShare(name, pairs) : -1;
  if (count < 0) return FAILED("Failed to get %s from %s, errno=0x%04X", name, kShareMap, TLIBCErrGet());
  const char *displayName = count > 0 ? pairs["display name"] : nullptr;
  if (!displayName || !*displayName) return 0;
  // A path that is there but empty stands for a disk that isn't mounted; a missing one goes on.
  if (pairs["path"] && !*pairs["path"]) return FAIL(kErrNotFound, "The disk of %s isn't mounted", name);
  Share present;
  const bool exists = TEBOShareGet(displayName, Out(present)) == 0;
  if (!exists && TLIBCErrGet() != kErrNoSuchShare) return -1;
  Share mapped(TLIBShareAllocFromConf(displayName, pairs.get, 1));
  if (!mapped) return FAILED("Failed to TLIBShareAllocFromConf(%s), teboerr=0x%04X", displayName, TLIBCErrGet());
  // What `share` pointed to is freed here, so the caller must have set it before the call.
  TEBOShareFree(std::exchange(*share, mapped.release()));
  // The error is recorded for the caller's information: the share is handed over all the same.
  return exists ? RECORD(kErrShareExists), 2 : 1;
}

// Removes the section of this very name; one that it points to by "guid" stays.
int ShareMapRemove(const char *name) {
  const AsRoot root;
  return TLIBCFileRemoveSection(kShareMap, name);
}
