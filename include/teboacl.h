/* The access-control lists of the appliance's file systems. On a machine without them no file is under an ACL, and
 * copying or setting one does nothing. Functions return a negative value on failure. */
#ifndef TEBOACL_H
#define TEBOACL_H

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

enum { TEBOACL_KIND_USER = 1, TEBOACL_KIND_SERVICE = 4 };

typedef struct TEBOACLENTRY {
  int kind;
  unsigned int id;
  unsigned int permissions;
  unsigned short flags;
  int allow;
  int level;
} TEBOACLENTRY;

/* Non-zero when the file is under an ACL: a path, or NULL and a descriptor. A negative file-system id is unknown. */
#ifdef __cplusplus
int TEBOACLIsSupport(const char *path, int fd, int unused, int fileSystem = -1);
#else
int TEBOACLIsSupport(const char *path, int fd, int unused, int fileSystem);
#endif
int TEBOACLAdd(const char *path, const TEBOACLENTRY *entry);
TEBOACLENTRY *TEBOACLGet(const char *path, int fd, int unused); /* NULL, with kErrNoAcl when there is no ACL */
int TEBOACLAceNameToID(int kind, const char *name);             /* works without ACLs, too */
int TEBOACLArchiveEnable(const char *path, int fd, int unused);
int TEBOACLCopy(const char *from, const char *to);
int TEBOACLArchiveCopy(const char *from, const char *to);
int TEBOACLEnforceInherit(const char *path);
int TEBOACLSetEADirACL(const char *folder);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
