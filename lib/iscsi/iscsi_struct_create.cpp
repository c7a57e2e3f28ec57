/*
 * Turns one section of the settings, given as a hash of texts, into a record for a target, a LUN,
 * a mapping or an initiator's right. Each creator has Keys check the required keys, fills a zeroed
 * record and stores it in *created as its last step. So a failure leaves *created untouched and
 * nothing to release, while after a success the record belongs to the caller.
 */
#include "common/common.h"

#include <tebosdk/crypt.h>

#include "iscsi/iscsi_internal.h"

namespace {

// A section's keys on their way into a record. Without one of the required keys there is no record.
class Keys {
 public:
  // Reports only the first missing key. A key that is there with an empty text counts as present.
  Keys(PTLIBSZHASH keys, const char *path, std::initializer_list<const char *> required, Place caller = Here())
      : keys_(keys) {
    for (const char *key : required)
      if (ok_ && !TLIBCSzHashGetValue(keys, key)) {
        FAIL_AT(caller, kErrMalformed, "Failed to get %s in %s", key, path);
        ok_ = false;
      }
  }
  explicit operator bool() const { return ok_; }
  // Null for an absent key. The text belongs to the hash, so the hash must outlive its use.
  const char *operator[](const char *key) const { return TLIBCSzHashGetValue(keys_, key); }
  std::string_view Text(const char *key) const { return (*this)[key] ? (*this)[key] : ""; }
  template <class Value = int32_t>
  Value Number(const char *key, Value absent = 0) const {
    // absent stands in only for a missing key. A text that is no number gives 0, so max_sessions
    // is 1 when left out, but 0 for "abc".
    return (*this)[key] ? ParseNumber<Value>(Text(key)).value_or(0) : absent;
  }
  // False for a missing key whatever the value, so !Is(key, "no") is true when the key is absent.
  bool Is(const char *key, const char *value) const { return (*this)[key] && strcasecmp((*this)[key], value) == 0; }
  template <size_t size>
  void Copy(const char *key, char (&field)[size]) const {
    CopyText(field, size, Text(key));
  }

 private:
  PTLIBSZHASH keys_;
  bool ok_ = true;
};

// Zeroed, so a field that its creator does not set reads as 0, null or empty. The memory comes
// from calloc and must go back through free.
template <class Record>
Record *New(Place caller = Here()) {
  auto *record = static_cast<Record *>(calloc(1, sizeof(Record)));
  if (!record) FAIL_AT(caller, kErrNoMemory, "Failed to calloc, errno=%m");
  return record;
}

// An empty text means that no password is set and leaves the field empty. One that is as long as
// the field or longer is refused even before it is deciphered.
template <size_t size>
bool Decipher(const char *enciphered, char (&password)[size]) {
  char plain[256];
  if (!*enciphered) return true;
  return strlen(enciphered) < size && TLIBCryptSzDecrypt(enciphered, plain, sizeof plain) &&
         CopyText(password, size, plain);
}

}  // namespace

int TEBOiSCSITargetStructCreate(PTLIBSZHASH section, ISCSI_TARGET_STRUCT **created) {
  if (!section || !created) return FAIL(kErrBadParameter, "Bad parameters");
  // The names and passwords must be there even if authentication is off. max_sessions and bkp_obj
  // are not listed, as they have defaults below.
  const Keys keys(section, kIscsiTargets.path,
                  {"tid", "name", "iqn", "enabled", "authen", "username", "password", "mutual", "mutual_username",
                   "mutual_password", "hdr_chksum", "data_chksum", "send_seg_bytes", "recv_seg_bytes"});
  if (!keys) return -1;
  Heap<ISCSI_TARGET_STRUCT> target(New<ISCSI_TARGET_STRUCT>());
  if (!target) return -1;
  target->tid = keys.Number("tid");
  keys.Copy("name", target->name);
  keys.Copy("iqn", target->iqn);
  target->enabled = target->was_enabled = keys.Is("enabled", "yes");
  target->hdr_chksum = keys.Is("hdr_chksum", "yes");
  target->data_chksum = keys.Is("data_chksum", "yes");
  target->recv_seg_bytes = keys.Number("recv_seg_bytes");
  target->send_seg_bytes = keys.Number("send_seg_bytes");
  target->max_sessions = keys.Number("max_sessions", 1);
  target->bkp_obj = keys.Number("bkp_obj");
  // Anything but "no" switches authentication on, and then anything but "no" in mutual makes it
  // mutual, so an odd value gives the stricter choice. Passwords are deciphered only when they are
  // used: a broken one does not keep a target without authentication from loading.
  if (!keys.Is("authen", "no")) {
    target->authen = keys.Is("mutual", "no") ? ISCSI_AUTHEN_CHAP : ISCSI_AUTHEN_MUTUAL;
    keys.Copy("username", target->username);
    // The target is still held by Heap here, so returning releases it.
    if (!Decipher(keys["password"], target->password)) return FAILED_BY("Failed to decrypt password");
  }
  if (target->authen == ISCSI_AUTHEN_MUTUAL) {
    keys.Copy("mutual_username", target->mutual_username);
    if (!Decipher(keys["mutual_password"], target->mutual_password))
      return FAILED_BY("Failed to decrypt mutual password");
  }
  *created = target.release();
  return 0;
}

int TEBOiSCSILunStructCreate(PTLIBSZHASH section, ISCSI_LUN_STRUCT **created) {
  if (!section || !created) return FAIL(kErrBadParameter, "Bad parameters");
  const Keys keys(section, kIscsiLuns.path, {"lid", "name", "rootpath", "bytes", "pre_alloc"});
  if (!keys) return -1;
  // The type is not among the keys but follows from where the LUN lies. 0 is no known place, and
  // the LUN is refused.
  const int type = IscsiLunTypeAt(keys.Text("rootpath"));
  if (!type) return FAIL(kErrMalformed, "unknown device type: [%s]", keys["rootpath"]);
  Heap<ISCSI_LUN_STRUCT> lun(New<ISCSI_LUN_STRUCT>());
  if (!lun) return -1;
  lun->lid = keys.Number("lid");
  keys.Copy("name", lun->name);
  keys.Copy("rootpath", lun->rootpath);
  lun->type = type;
  // Read as 64 bits, since a size such as 3221225472, which is 3 GiB, does not fit the default
  // int32_t.
  lun->bytes = keys.Number<uint64_t>("bytes");
  lun->pre_alloc = keys.Is("pre_alloc", "yes");
  lun->bkp_obj = keys.Number("bkp_obj");
  lun->vaai = keys.Is("vaai_support", "yes");
  // -1 if vaai_support is there but not "yes", 0 if the key is missing. With "yes" it is 0 until
  // the size is found below, and stays 0 if that fails.
  lun->extent_size = keys["vaai_support"] && !lun->vaai ? -1 : 0;
  uint32_t size, shift;
  if (lun->vaai && TEBOiSCSIVAAIExtentSizeAndShiftGet(lun->rootpath, &size, &shift) == 0)
    lun->extent_size = static_cast<int32_t>(size);
  // Only 4096 is taken as it stands. A missing key or any other number gives 512.
  lun->blocksize = keys.Number("blocksize") == 4096 ? 4096 : 512;
  *created = lun.release();
  return 0;
}

int TEBOiSCSIMappingObjectCreate(PTLIBSZHASH section, ISCSI_MAPPING_OBJECT **created) {
  if (!section || !created) return FAIL(kErrBadParameter, "Bad parameters");
  const Keys keys(section, kIscsiMappings.path, {"tid", "lid", "lun"});
  // Both failures, a missing key and no memory, have been reported by the time mapping is null.
  auto *mapping = keys ? New<ISCSI_MAPPING_OBJECT>() : nullptr;
  if (!mapping) return -1;
  // Only the numbers are set: target_record and lun_record stay null, and must be filled before
  // the mapping is used with the kernel.
  mapping->tid = keys.Number("tid");
  mapping->lid = keys.Number("lid");
  mapping->lun = keys.Number("lun");
  *created = mapping;
  return 0;
}

int TEBOiSCSIACLStructCreate(PTLIBSZHASH section, ISCSI_ACL_STRUCT **created) {
  if (!section || !created) return FAIL(kErrBadParameter, "Bad parameters");
  const Keys keys(section, kIscsiAcls.path, {"authority"});
  auto *acl = keys ? New<ISCSI_ACL_STRUCT>() : nullptr;
  if (!acl) return -1;
  // The section holds only the right. Its tid and initiator are in the section's name, which
  // IscsiAclNameOf takes apart, so the caller has to fill them in.
  acl->authority = keys.Number("authority");
  *created = acl;
  return 0;
}
