/*
 * Entry points for copying one file, which end in TEBOCopyFileExI unless the caller's steps bring
 * a CopyFile of their own. TEBOFileCopyEx also does what follows a successful copy: clearing the
 * source's archive bit and enforcing inherited ACLs.
 */
#include "common/common.h"

#include <teboacl.h>
#include <tebosdk/backup.h>

#include "copy/copy_internal.h"

int TEBOFileCopyEx(const char *source, const char *destination, const TEBOCopyArgs *options, TEBOCopyArgsEx *steps) {
  int result;
  {
    const NoUmask noUmask;
    const TEBO_COPY_FILE copyFile = steps && steps->CopyFile ? steps->CopyFile : TEBOCopyFileExI;
    result = copyFile(source, destination, options, -1, -1, 1, steps);
  }
  if (result != 0 || !options) return result;
  // After a move there is no source; after a cancel it still has to be backed up.
  if (options->clearArchiveBit && !options->move && !(options->cancelled && options->cancelled()))
    TEBOBackupCleanFileArchiveBit(source);
  // The copy already stands under its name, so a failure here is logged and the result stays 0.
  if (options->enforceInherit && TEBOACLEnforceInherit(destination) < 0)
    LOG(LOG_ERR, "Failed to enforce ACL inheritance into [%s]", destination);
  return 0;
}

int TEBOFileCopy(const char *source, const char *destination, const TEBOCopyArgs *options) {
  return TEBOFileCopyEx(source, destination, options, nullptr);
}

int TEBOCopyFileI(const char *source, const char *destination, const TEBOCopyArgs *options, int destinationType,
                  int belowShare) {
  return TEBOCopyFileExI(source, destination, options, -1, destinationType, belowShare, nullptr);
}
