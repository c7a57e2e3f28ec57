/*
 * Turns the names of targets, groups and initiators into paths in the kernel's configuration tree,
 * and makes, writes, lists and removes what lies there. Paths are built from names in small
 * letters and then handed to the functions that touch the tree. Those take the caller's place
 * along, so that a failure is recorded where the work was asked for. A missing folder counts as
 * removed or empty, not as a failure, so work that was cut short can be repeated.
 */
#include "common/common.h"

#include "common/tree.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

// The size passed is one more than the string's length, so the terminator lands on the one that
// the string already has. The name can't be null.
std::string Lower(const char *name) {
  std::string lower(strlen(name), '\0');
  TEBOiSCSIStrCaseLower(name, lower.data(), lower.size() + 1);
  return lower;
}

}  // namespace

char *TEBOiSCSIStrCaseLower(const char *text, char *lower, size_t size) {
  if (!text || !lower || size == 0) return RECORD(kErrBadParameter);
  CopyText(lower, size, text);
  for (char *letter = lower; *letter; letter++)
    if (*letter >= 'A' && *letter <= 'Z') *letter = static_cast<char>(*letter - 'A' + 'a');
  return lower;
}

int TEBOiSCSIIsDirectory(const char *path, int *exists) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  struct stat status {};
  // A link to a folder counts as a folder, since stat follows it. A plain file gives 0 but sets
  // *exists to 1.
  const bool found = stat(path, &status) == 0;
  if (exists) *exists = found;
  return found && S_ISDIR(status.st_mode);
}

int TEBOiSCSILIOIsModuleAlive() { return TEBOiSCSIIsDirectory(kLioObjects, nullptr); }

// The kernel has iSCSI names in small letters.
std::string LioTarget(const char *iqn) { return Format("%s/%s", kLioTargets, Lower(iqn).c_str()); }
std::string LioGroup(const char *iqn, int group) { return Format("%s/tpgt_%d", LioTarget(iqn).c_str(), group); }
std::string LioNode(const char *iqn, int group, const char *initiator) {
  return LioGroup(iqn, group) + "/acls/" + Lower(initiator);
}

// Spellings that differ only in case share one lock, as they share one folder. A failure is only
// recorded here: callers must test the lock before they go on.
LioLock::LioLock(const char *iqn, Place caller) : lock_("/usr/tebo/etc/iscsi_target." + Lower(iqn), 60) {
  if (lock_.Code()) FAIL_AT(caller, lock_.Code(), "Failed to lock target %s, errno=%m", iqn);
}

std::string LioEverybody() {
  return KeyValue(kDefaults, "iscsi_iqn_prefix").value_or("iqn.2000-01.com.tebo") + ":default.acl";
}

int LioWrite(const std::string &attribute, std::string_view value, Place caller) {
  const AsRoot root;
  return WriteInto(attribute, value) ? 0
                                     : FAIL_AT(caller, kErrWrite, "Failed to write %s, errno=%m", attribute.c_str());
}

int LioMake(const std::string &folder, Place caller) {
  const AsRoot root;
  // sizeof counts the terminator, so the search starts behind the root's slash and the root itself
  // isn't made. Below it, "/a/b" makes "/a" first; then no slash is left, end is npos, and substr
  // gives the whole path.
  for (size_t end = sizeof kLioRoot; end != std::string::npos;) {
    end = folder.find('/', end + 1);
    if (mkdir(folder.substr(0, end).c_str(), 0755) != 0 && errno != EEXIST)
      return FAIL_AT(caller, kErrMakeFolder, "Failed to make %s, errno=%m", folder.substr(0, end).c_str());
  }
  return 0;
}

int LioRemove(const std::string &folder, Place caller) {
  const AsRoot root;
  const Fd open = Open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (!open && errno == ENOENT) return 0;
  const auto entries = open ? ListFolder(open.Get()) : std::nullopt;
  if (!entries) return FAIL_AT(caller, kErrOpen, "Failed to enum %s, errno=%m", folder.c_str());
  // Links go first, as the kernel keeps a folder that still has some. Folders that were made
  // inside must be removed by the caller before.
  for (const FolderEntry &entry : *entries)  // its files and the other folders are the kernel's own
    if (entry.type == DT_LNK && unlinkat(open.Get(), entry.name.c_str(), 0) != 0 && errno != ENOENT)
      return FAIL_AT(caller, kErrUnlink, "Failed to remove %s/%s, errno=%m", folder.c_str(), entry.name.c_str());
  if (rmdir(folder.c_str()) != 0 && errno != ENOENT)
    return FAIL_AT(caller, kErrUnlink, "Failed to remove %s, errno=%m", folder.c_str());
  return 0;
}

// A missing folder gives an empty list; nullopt means that it couldn't be read.
std::optional<std::vector<std::string>> LioFolders(const std::string &folder, Place caller) {
  const AsRoot root;
  std::vector<std::string> names;
  const Fd open = Open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (!open && errno == ENOENT) return names;
  const auto entries = open ? ListFolder(open.Get()) : std::nullopt;
  if (!entries)
    return FAIL_AT(caller, kErrOpen, "Failed to enum all directory under %s, errno=%m", folder.c_str()), std::nullopt;
  for (const FolderEntry &entry : *entries)
    if (entry.type == DT_DIR) names.push_back(entry.name);
  return names;
}

std::optional<std::vector<int>> LioLuns(const std::string &folder, Place caller) {
  const auto names = LioFolders(folder, caller);
  if (!names) return std::nullopt;
  std::vector<int> numbers;
  // "lun_3" gives 3; names without a number after the prefix are skipped.
  for (const std::string_view name : *names)
    if (name.starts_with("lun_"))
      if (const auto number = ParseNumber(name.substr(4))) numbers.push_back(*number);
  return numbers;
}

// Empty if the folder is missing or unreadable, has no link, or its link leads nowhere.
std::string LioLinked(const std::string &folder) {
  const AsRoot root;
  const Fd open = Open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  const auto entries = open ? ListFolder(open.Get()) : std::nullopt;
  if (entries)
    for (const FolderEntry &entry : *entries)
      if (entry.type == DT_LNK) {
        const Heap<char> target(realpath((folder + "/" + entry.name).c_str(), nullptr));
        return target ? target.get() : "";
      }
  return {};
}
