/*
 * Reads, writes and removes sections of the iSCSI settings files. IscsiSections loads a whole file
 * at once, and the functions that choose sections or look for a free number work on that picture,
 * not on the file as it changes. Writing and removing go through the TLIBC calls one section at a
 * time.
 */
#include "common/common.h"

#include "iscsi/iscsi_internal.h"

IscsiSections::IscsiSections(const char *path, Place caller) {
  const AsRoot root;
  text_ = ReadFile(path);
  // A file that does not exist yet holds no sections, which is no failure. After any other error
  // text_ stays unset.
  if (!text_ && errno == ENOENT) text_ = "";
  if (text_)
    sections_ = SectionsOf(*text_);
  else
    FAIL_AT(caller, kErrOpen, "Failed to read %s, errno=%m", path);
}

void IscsiHide(const char *path) {
  const AsRoot root;
  struct stat file;
  // Acts only if group or others have a bit set: 0644 leaves 044 and is changed, 0600 leaves
  // nothing. A missing file is passed over.
  if (stat(path, &file) == 0 && (file.st_mode & 077) && chmod(path, 0600) != 0)
    LOG(LOG_ERR, "Failed to hide %s, errno=%m", path);
}

int IscsiSectionWrite(const char *path, mode_t mode, const std::string &name, const IscsiKeys &keys, Place caller) {
  StringHash pairs;
  for (const auto &[key, value] : keys) {
    // Refuses what would not come back as it was written: outer blanks, a line break, or a pair of
    // quotes around the whole. A lone quote passes because of the size check.
    const bool readsBack = value == Trim(value) && value.find('\n') == std::string::npos &&
                           !(value.size() > 1 && value.front() == '"' && value.back() == '"');
    if (!readsBack) return FAIL_AT(caller, kErrBadParameter, "Bad parameters: %s of %s", key, name.c_str());
    if (!pairs.Set(key, value.c_str())) return FAIL_AT(caller, kErrNoMemory, "Failed to alloc pshHash");
  }
  const AsRoot root;
  // Creates the file if need be. The mode in Open counts only for a new file, so one that must be
  // private is also set to 0600 when it exists.
  const Fd file = Open(path, O_RDONLY | O_CREAT, mode);
  if (!file || (mode == 0600 && fchmod(file.Get(), mode) != 0))
    return FAIL_AT(caller, kErrQuery, "Failed to touch %s, errno=%m", path);
  int result = TLIBCIFileModifySection(path, name.c_str(), pairs.get, 1);
  // 0 from the first call means that there was no such section to change, so it is added. Only 1
  // is a success.
  if (result == 0) result = TLIBCFileAddSection(path, name.c_str(), pairs.get, nullptr);
  if (result == 1) return 0;
  return FAIL_AT(caller, kErrQuery, "Failed to set section: %s from %s, errno=0x%X", name.c_str(), path, TLIBCErrGet());
}

// Stops at the first section that cannot be removed; those removed before it stay removed.
int IscsiSectionsRemove(const char *path, const std::function<bool(const Section &)> &isChosen, Place caller) {
  const IscsiSections sections(path, caller);
  if (!sections) return -1;
  const AsRoot root;
  for (const Section &section : sections) {
    const std::string name(section.name);
    if (isChosen(section) && TLIBCFileRemoveSection(path, name.c_str()) < 0) {
      LogLine(LOG_ERR, caller.file, caller.line, "Failed to remove section: %s from %s, errno=0x%X", name.c_str(), path,
              TLIBCErrGet());
      return -1;
    }
  }
  return 0;
}

// The smallest number from 1 that no section has: with 1, 2 and 4 taken it is 3. There is no upper
// limit here. A section without the key is a failure, as its number might be given out twice.
int IscsiFreeId(const IscsiSections &sections, const char *key, Place caller) {
  std::vector<int> taken;
  for (const Section &section : sections) {
    if (!section.Find(key))
      return FAIL_AT(caller, kErrMalformed, "Failed to get %s of %s", key, std::string(section.name).c_str());
    taken.push_back(IscsiNumber(section, key));
  }
  int id = 1;
  while (std::find(taken.begin(), taken.end(), id) != taken.end()) id++;
  return id;
}

// "iSCSI_ACL_T12_iqn.a_b" gives tid 12 and "iqn.a_b": only the first underscore after the number
// divides. The name is a view into the argument and must not outlive it. No underscore, or nothing
// after it, gives none.
std::optional<IscsiAclName> IscsiAclNameOf(std::string_view section) {
  constexpr std::string_view kPrefix = "iSCSI_ACL_T";
  if (!section.starts_with(kPrefix)) return std::nullopt;
  section.remove_prefix(kPrefix.size());
  const size_t end = section.find('_');
  const auto tid = ParseNumber(section.substr(0, end));
  if (!tid || end == std::string_view::npos || end + 1 == section.size()) return std::nullopt;
  return IscsiAclName{*tid, section.substr(end + 1)};
}
