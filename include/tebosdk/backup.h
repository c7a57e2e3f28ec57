/* Backups: archive bits, and the server that takes backups from other machines. */
#ifndef TEBOSDK_BACKUP_H
#define TEBOSDK_BACKUP_H

#include <tebosdk/api.h>
#include <tebosdk/share.h>

TEBO_API_BEGIN

/* The appliance's kernel sets an archive bit on each file and folder that changes, and a backup clears it. This clears that
 * of a file or of a folder itself, where the kernel knows it. 0; -1 when it can't be opened. */
int TEBOBackupCleanFileArchiveBit(const char *file);
int TEBOBackupCleanDirArchiveBit(const char *folder);

/* ---- The backup server, an rsync daemon, and its accounts. "admin" is "root" there. 0 or -1 where nothing else is said ---- */

int TEBONetBkpIsEnabled(void); /* 1 or 0 */
int TEBONetBkpEnable(int enable);
int TEBONetBkpIsAuthUser(const char *name); /* 1 for "root", "admin" and "rsync", which always have one; else 0 */

enum { NETBACKUP_ADD = 1, NETBACKUP_CHANGE = 2, NETBACKUP_REMOVE = 3 };

/* Adds an account, or changes or removes the one of the old name; what a mode doesn't need may be NULL. The server is as
 * it was, on or off. -1 and nothing has changed. */
int TEBONetBackupSetServerPasswd(const char *oldName, const char *newName, const char *password, int mode);
int TEBONetBackupGetServerPasswd(const char *name, char *buffer, int size);
int TEBONetBkpCryptPass(const char *password, char *buffer, int size); /* the hash that clients send for a password */
/* These two only change the file of the passwords. */
int NetBackupSetRsyncdSecrets(const char *oldName, const char *newName, const char *password);
int NetBackupDelSecret(const char *name);

/* ---- Shares that are kept in step with another machine, by tools that only some models have ---- */

/* Tells them that a share is gone or has changed. 0, also without them; or -1. */
int TEBOBackupS2SWatchedshareDelete(const TEBOSHARE *share);
int TEBOBackupS2SWatchedshareUpdate(const TEBOSHARE *old, const TEBOSHARE *now);
int TEBOS2SIsSyncedShare(const char *name); /* 1 or 0 */
/* Switches it on or off for this machine; the other one's names may be NULL. 0; 1 when the backup server's own configuration
 * is in use: then it stays as it is; or -1. */
int TEBOUISetS2S(int enable, const char *clientId, const char *serverName);

TEBO_API_END
#endif
