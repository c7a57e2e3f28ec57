#include "common/common.h"

#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <teboacl.h>

#include "common/foreign_disk.h"
#include "copy/copy_internal.h"

namespace {

// Commands of the appliance's kernel, which keeps these attributes for SMB clients.
constexpr struct {
  unsigned int attribute;
  int command;
  const char *name;
} kDosAttributes[] = {
    {0x2, 0x202, "F_SETSMB_ARCHIVE"}, {0x4, 0x203, "F_SETSMB_HIDDEN"}, {0x8, 0x204, "F_SETSMB_SYSTEM"}};

struct Owner {
  uid_t uid;
  gid_t gid;
};

std::optional<Owner> NewOwner(const CopyJob &copy, uid_t uid, gid_t gid) {
  if (copy.targetType == FS_VFAT || copy.targetType == FS_GVFS) return std::nullopt;
  const TEBOCopyArgs &options = *copy.options;
  if (options.keepOwner == 1) return Owner{uid, gid};
  if (geteuid() != 0) return std::nullopt;
  return Owner{options.uid ? options.uid : 1024, options.gid ? options.gid : 100};
}

constexpr char kAccessList[] = "system.posix_acl_access";

// Calls each(tag, rights) for the entries of an access-control list, whose numbers are small and begin with their lowest byte.
template <class Each>
void ForEachEntry(std::string &list, const Each &each) {
  using Entry = posix_acl_xattr_entry;
  for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof(Entry) <= list.size(); at += sizeof(Entry))
    each(list[at + offsetof(Entry, e_tag)], list[at + offsetof(Entry, e_perm)]);
}

// A mode without the list that belonged to it, where the group's bits are the most that anybody named there had.
mode_t WithoutList(mode_t mode, std::string &list) {
  ForEachEntry(list, [&](char tag, char rights) {
    if (tag == ACL_GROUP_OBJ) mode &= ~mode_t{S_IRWXG} | static_cast<mode_t>(rights) << 3;
  });
  return mode;
}

// Whether an attribute that could not be set has found no room. On a disk with room it is more than a file may have there.
bool IsOutOfRoom(const CopyJob &copy, int target) {
  struct statvfs room;
  return errno == EDQUOT ||
         (errno == ENOSPC && (copy.SourceGoes() || (fstatvfs(target, &room) == 0 && room.f_bavail == 0)));
}

// Attributes that the target's file system doesn't know are left out. False when there was no room for one. The mode is changed to
// what the file gives without its list, where that can't go along.
template <class MayAct>
bool CopyExtendedAttributes(const CopyJob &copy, int source, int target, const MayAct &mayAct, mode_t *mode,
                            bool *hasList) {
  std::string names, value;
  ssize_t size = flistxattr(source, nullptr, 0);
  names.resize(static_cast<size_t>(std::max<ssize_t>(size, 0)));
  if (size > 0 && (size = flistxattr(source, names.data(), names.size())) < 0) return false;
  names.resize(static_cast<size_t>(std::max<ssize_t>(size, 0)));  // some file systems count more than they list
  bool room = true;
  for (const char *name = names.c_str(); *name; name += strlen(name) + 1) {
    const std::string_view key = name;
    const bool isList = key == kAccessList, leftOut = key.starts_with("system.") && !copy.options->copyACL;
    if ((leftOut && !isList) || (key == "security.capability" && !mayAct())) continue;
    const ssize_t length = fgetxattr(source, name, nullptr, 0);
    if (length < 0) continue;
    value.resize(static_cast<size_t>(length));
    if (fgetxattr(source, name, value.data(), value.size()) != length) continue;
    const bool set = !leftOut && fsetxattr(target, name, value.data(), value.size(), 0) == 0;
    if (!set && !leftOut && IsOutOfRoom(copy, target)) room = false;
    if (isList && set) *hasList = true;
    if (isList && !set) *mode = WithoutList(*mode, value);
  }
  // Lists that a new file has inherited give way to the source's, also when that has none.
  if (copy.options->copyACL && (!copy.into || copy.into->inherits))
    for (const char *list : {"system.posix_acl_access", "system.posix_acl_default"})
      if (fgetxattr(source, list, nullptr, 0) < 0) fremovexattr(target, list);
  return room;
}

}  // namespace

void KeepAccess(const CopyJob &copy, const Spot &old, mode_t mode, int target) {
  const std::string from = old.Reach(), to = Reach(target);
  struct stat now {};
  fstat(target, &now);
  if (!copy.options->copyACL) {
    std::string list(XATTR_SIZE_MAX, '\0');
    const ssize_t length = lgetxattr(from.c_str(), kAccessList, list.data(), list.size());
    list.resize(static_cast<size_t>(std::max<ssize_t>(length, 0)));
    ForEachEntry(list, [&](char tag, char &rights) {  // to the new file, whom the old one names are others
      if (tag == ACL_USER || tag == ACL_GROUP) rights = static_cast<char>(rights & static_cast<char>(now.st_mode & 7));
    });
    if (length < 0)
      fremovexattr(target, kAccessList);
    else if (fsetxattr(target, kAccessList, list.data(), list.size(), 0) != 0)
      LOG(LOG_ERR, "Failed to keep the access-control list of %s, errno=%m", old.path.c_str());
    if (TEBOACLCopy(from.c_str(), to.c_str()) < 0 || TEBOACLArchiveCopy(from.c_str(), to.c_str()) < 0)
      LOG(LOG_ERR, "Failed to copy ACL from [%s] to [%s]", from.c_str(), to.c_str());
  }
  if (fchmod(target, mode & now.st_mode & 01777) != 0)
    LOG(LOG_ERR, "Failed to keep the mode of %s, errno=%m", old.path.c_str());
}

bool CopyAttributes(const CopyJob &copy, const TLIBCSTAT &from, int source, int target, bool isNew) {
  struct stat now {};
  fstat(target, &now);
  const Owner owner = NewOwner(copy, from.uid, from.gid).value_or(Owner{now.st_uid, now.st_gid});
  const bool owned = (owner.uid == now.st_uid && owner.gid == now.st_gid) || fchown(target, owner.uid, owner.gid) == 0;
  if (!owned) LOG(LOG_ERR, "failed to fchown destination to uid=%u, gid=%u, errno=%d/%m", owner.uid, owner.gid, errno);
  const bool sameOwner = owned && copy.options->keepOwner == 1;
  // Only with its owner does a program keep the right to act as that, by its mode or an attribute, and only where it had it.
  const auto mayAct = [&] { return sameOwner && !copy.isMetadata && !IsMountedWithout(source, ST_NOSUID); };
  // A folder's group goes on to what is made in it.
  mode_t mode = from.mode & (S_ISDIR(from.mode) ? (sameOwner ? 07777 : 03777) : 01777);
  if (!S_ISDIR(from.mode) && from.mode & 06000 && mayAct()) mode = from.mode & 07777;
  if (S_ISDIR(from.mode) && !sameOwner) mode |= now.st_mode & S_ISGID;
  // Before the mode, which may forbid it.
  bool hasList = false;
  const bool room = CopyExtendedAttributes(copy, source, target, mayAct, &mode, &hasList);
  for (const auto &dos : kDosAttributes)
    if (from.attributes & dos.attribute && fcntl(target, dos.command) != 0)
      LOG(LOG_DEBUG, "%s: (errno:%d %m)", dos.name, errno);
  // What was there before keeps its own mode, which a list would widen.
  if (!isNew) mode &= now.st_mode;
  if ((isNew || hasList) && fchmod(target, mode & 07777) != 0) LOG(LOG_DEBUG, "fchmod: (errno:%d %m)", errno);
  const std::string file = Reach(source), self = Reach(target);
  if (copy.options->copyACL &&
      (TEBOACLCopy(file.c_str(), self.c_str()) < 0 || TEBOACLArchiveCopy(file.c_str(), self.c_str()) < 0))
    LOG(LOG_ERR, "Failed to copy ACL from [%s] to [%s]", file.c_str(), self.c_str());
  int result = TLIBCFileUTime(self.c_str(), 3, &from);
  if (result != 0 && errno == EPERM) {
    const AsRoot root;
    result = TLIBCFileUTime(self.c_str(), 3, &from);
  }
  if (result != 0 && errno != EOPNOTSUPP) LOG(LOG_ERR, "TLIBCFileUTime (errno:%d %m)", errno);
  return room;
}

void SetOwner(const CopyJob &copy, const struct stat &from, int folder, const char *name) {
  const auto owner = NewOwner(copy, from.st_uid, from.st_gid);
  if (owner && fchownat(folder, name, owner->uid, owner->gid, AT_SYMLINK_NOFOLLOW) != 0)
    LOG(LOG_ERR, "failed to chown destination to uid=%u, gid=%u, errno=%d/%m", owner->uid, owner->gid, errno);
}
