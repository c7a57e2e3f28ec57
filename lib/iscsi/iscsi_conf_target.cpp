/*
 * Keeps one section per target, with both passwords enciphered before they reach the file. Adding
 * and updating share Write and differ only in whether the section must exist already. For a new
 * target, Write takes the locks of the mappings and then of the initiators while it holds the one
 * of the targets; other code that nests them has to keep this order.
 */
#include "common/common.h"

#include <tebosdk/crypt.h>

#include "iscsi/iscsi_internal.h"

namespace {

// An empty password stays empty; nothing, recorded, when the enciphered one would be too long to be read back.
std::optional<std::string> Encipher(const char *password) {
  char enciphered[sizeof ISCSI_TARGET_STRUCT::password] = "";
  if (*password && !TLIBCryptSzEncrypt(password, enciphered, sizeof enciphered))
    return FAILED_BY("Failed to encrypt password"), std::nullopt;
  return enciphered;
}

bool IsWhole(const ISCSI_TARGET_STRUCT &target) {
  const auto ends = [](const auto &text) { return memchr(text, '\0', sizeof text) != nullptr; };
  // The order counts: iqn is known to end before IsIscsiName reads it.
  return ends(target.name) && ends(target.iqn) && IsIscsiName(target.iqn) && ends(target.username) &&
         ends(target.password) && ends(target.mutual_username) && ends(target.mutual_password);
}

int Write(ISCSI_TARGET_STRUCT *target, bool mustExist, Place caller = Here()) {
  if (!target || !IsWhole(*target)) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  // Enciphered before the lock is taken, so a password that can't be stored fails without holding
  // up others or touching a file.
  const auto password = Encipher(target->password), mutual = Encipher(target->mutual_password);
  if (!password || !mutual) return -1;
  const IscsiLock lock(kIscsiTargets, caller);
  if (!lock) return -1;
  const IscsiSections sections(kIscsiTargets.path, caller);
  if (!sections) return -1;
  const int tid = target->tid == 0 ? IscsiFreeId(sections, "tid", caller) : target->tid;
  // A free id may have belonged to an earlier target. Its mappings and initiators go before the
  // new section is written, or the new target would take them over. A negative tid stops here
  // first and is never passed on.
  if (tid < 0 || (target->tid == 0 && IscsiTargetForget(tid, {kIscsiMappings, kIscsiAcls}, caller) < 0)) return -1;
  const std::string name = Format("iSCSI_T%d", tid);
  const bool exists =
      std::any_of(sections.begin(), sections.end(), [&](const Section &section) { return section.name == name; });
  // An update of an unknown target fails only when the file is there; without a file it makes the
  // section.
  if (mustExist && !exists && access(kIscsiTargets.path, F_OK) == 0)
    return FAIL_AT(caller, kErrQuery, "Failed to get old section: %s from %s", name.c_str(), kIscsiTargets.path);
  const auto number = [](int value) { return std::to_string(value); };
  // Two keys hold the three kinds of authen: ISCSI_AUTHEN_NONE gives no for "authen" and "mutual",
  // ISCSI_AUTHEN_MUTUAL gives yes for both, and any other value gives yes and no.
  const IscsiKeys keys = {{"tid", number(tid)},
                          {"name", target->name},
                          {"iqn", target->iqn},
                          {"enabled", IscsiYesNo(target->enabled)},
                          {"authen", IscsiYesNo(target->authen != ISCSI_AUTHEN_NONE)},
                          {"username", target->username},
                          {"password", *password},
                          {"mutual", IscsiYesNo(target->authen == ISCSI_AUTHEN_MUTUAL)},
                          {"mutual_username", target->mutual_username},
                          {"mutual_password", *mutual},
                          {"hdr_chksum", IscsiYesNo(target->hdr_chksum)},
                          {"data_chksum", IscsiYesNo(target->data_chksum)},
                          {"send_seg_bytes", number(target->send_seg_bytes)},
                          {"recv_seg_bytes", number(target->recv_seg_bytes)},
                          {"max_sessions", number(target->max_sessions)},
                          {"bkp_obj", target->bkp_obj == 1 ? "1" : "0"}};
  if (IscsiSectionWrite(kIscsiTargets.path, kIscsiTargets.mode, name, keys, caller) < 0) return -1;
  target->tid = tid;
  return 0;
}

}  // namespace

int IscsiTargetForget(int tid, std::initializer_list<IscsiFile> files, Place caller) {
  for (const IscsiFile &file : files) {
    // Lives for one round of the loop, so this function never holds two of the files at once.
    const IscsiLock lock(file, caller);
    const auto isOfTarget = [tid](const Section &section) {
      // Entries of initiators carry the tid in their section's name, while mappings have it under
      // a key.
      const auto acl = IscsiAclNameOf(section.name);
      return acl ? acl->tid == tid : IscsiNumber(section, "tid") == tid;
    };
    if (!lock || IscsiSectionsRemove(file.path, isOfTarget, caller) < 0) return -1;
  }
  return 0;
}

int TEBOiSCSIConfTargetAdd(ISCSI_TARGET_STRUCT *target) {
  const AsRoot root;
  return Write(target, false);
}

int TEBOiSCSIConfTargetUpdate(ISCSI_TARGET_STRUCT *target) {
  const AsRoot root;
  return Write(target, true);
}

int TEBOiSCSIConfTargetRemove(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  {
    // The block ends the hold on the targets' file before the initiators' file is locked. Mappings
    // stay here; Write clears them when it gives the id to a new target.
    const IscsiLock lock(kIscsiTargets);
    const std::string name = Format("iSCSI_T%d", target->tid);
    if (!lock ||
        IscsiSectionsRemove(kIscsiTargets.path, [&](const Section &section) { return section.name == name; }) < 0)
      return -1;
  }
  return IscsiTargetForget(target->tid, {kIscsiAcls});  // any id: there may be more targets than have initiators
}
