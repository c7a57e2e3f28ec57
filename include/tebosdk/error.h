/* Codes of the error record, which TLIBCErrGet() reads after a failed call. */
#ifndef TEBOSDK_ERROR_H
#define TEBOSDK_ERROR_H

enum {
  kErrFailure = 0x0100,
  kErrNoMemory = 0x0200,
  kErrPermission = 0x0300, /* also: a storage layer that does not apply to the space */
  kErrLock = 0x0400,
  kErrUnlock = 0x0500,
  kErrNotFound = 0x0600,
  kErrVanished = 0x0700,
  kErrExists = 0x0800,
  kErrOpen = 0x0900,
  kErrRead = 0x0A00,
  kErrWrite = 0x0B00,
  kErrBadParameter = 0x0D00,
  kErrHostDown = 0x1100,
  kErrNoSuchUser = 0x1D00,
  kErrKeyAbsent = 0x2000,
  kErrKeyExists = 0x2100,
  kErrSectionAbsent = 0x2200,
  kErrQuota = 0x2400,
  kErrStat = 0x2700,
  kErrRename = 0x2800,
  kErrNoSpace = 0x2900,
  kErrCommand = 0x2A00,
  kErrNotOffered = 0x2D00,
  kErrTimeout = 0x2E00,
  kErrChecksum = 0x3300,
  kErrSocket = 0x3400, /* also: a disk that can't be opened for commands */
  kErrIoctl = 0x3600,
  kErrUnlink = 0x3900,
  kErrMove = 0x3A00,
  kErrCopy = 0x3B00,
  kErrMakeFolder = 0x3C00,
  kErrMalformed = 0x4000,
  kErrNoDisk = 0x6100, /* also: an array without members */
  kErrDevice = 0x6C00,
  kErrStep = 0x8000,  /* a kernel request or a step of a longer operation failed */
  kErrQuery = 0x8100, /* the state of something could not be found out */
  kErrReadOnly = 0x8400,
  kErrFork = 0x9700,
  kErrNoFolder = 0xA000,
  kErrIsFolder = 0xA200,
  kErrTargetExists = 0xA300,
  kErrTooLarge = 0xA400,  /* for the file system */
  kErrCancelled = 0xA600, /* with the result 0 */
  kErrInterrupted = 0xA700,
  kErrPortType = 0xB600,
  kErrTooSmall = 0xBE00, /* also: a path that is no md path */
  kErrNameTooLong = 0xC300,
  kErrNotSupported = 0xD900,
  kErrSpaceBuilding = 0xDD00, /* a storage task runs */
  kErrRecovery = 0xDF00,      /* an array recovers */
  kErrEncryptedShare = 0xE000,
  kErrServiceLoop = 0xE900, /* services that require each other */
  kErrSecureErase = 0xF000,
  kErrUpdate = 0xF200
};

#endif
