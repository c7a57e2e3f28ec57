/* Copying and moving files and folders with all they carry: owner, mode, times, attributes, access-control lists.
 *
 * A file stands under its name only when it is whole: whoever looks, also after a crash, finds the old file or the new
 * one. A move removes its source only when the copy is on the disk, and no file that somebody has open for writing (-1).
 * While a copy runs, the umask of the process is 0.
 *
 * The metadata of a file (ea.h) arrives with it, or the file is a failure, and a new one is removed again. Where a
 * destination can't hold it at all, a copy does without, and a move keeps the source. What a caller who isn't root may not
 * touch of it stays where it is, and the system log tells. From a disk that is mounted without devices, or without programs
 * that act for their owner, none of these comes. */
#ifndef TEBOSDK_COPY_H
#define TEBOSDK_COPY_H

#include <stddef.h>
#include <stdint.h>
#include <sys/stat.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* The bytes of this step, and those done with it. */
typedef void (*TEBO_COPY_PROGRESS)(uint64_t step, uint64_t done);
typedef int (*TEBO_COPY_CANCELLED)(void); /* not 0 to cancel */

/* How to copy; NULL stands for a record of zeros. */
typedef struct TEBOCopyArgs {
  int overwrite; /* 1 replaces an existing destination; 0 keeps it, and the file counts as done, unless a power cut has
                      left only the beginning of an earlier copy there; -1 fails */
  int move;      /* removes the source */
  int stopOnError; /* ends a folder copy at the first entry that fails; else the others are copied before it fails */
  int keepOwner;   /* 1: the source's owner; else, when root copies, uid and gid below */
  int copyACL;
  int enforceInherit;  /* a copied file inherits the access-control list of its new folder */
  int clearArchiveBit; /* of the source, once it is copied */
  TEBO_COPY_PROGRESS progress;
  void (*failed)(const char *path, int code);
  TEBO_COPY_CANCELLED cancelled;
  int (*newName)(const char *path, char *name, int size); /* 0 with a free name for a destination that exists */
  int eaOption;                                           /* carries the older metadata streams, too */
  uid_t uid;                                              /* 0 stands for 1024 */
  gid_t gid;                                              /* 0 stands for 100 */
  int eaMode;                                             /* 1 keeps the copy from the media index */
} TEBOCopyArgs;

/* Steps that a caller does in the library's place; a NULL pointer keeps the library's own. */
typedef struct TEBOCopyArgsEx TEBOCopyArgsEx;
/* The size of the next step, from that of the last one and the bytes done; 8 MiB at most, which 0 stands for. */
typedef uint64_t (*TEBO_COPY_READ_SIZE)(uint64_t last, uint64_t done);
/* Copies a file's content from one descriptor to the other. The destination has no name yet. Negative on failure. */
typedef int (*TEBO_COPY_DATA)(const char *source, const char *destination, int *from, int *to, uint64_t size,
                              TEBO_COPY_PROGRESS progress, TEBO_COPY_CANCELLED cancelled, TEBOCopyArgsEx *steps);
typedef int (*TEBO_COPY_FILE)(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                              int destinationType, int belowShare, TEBOCopyArgsEx *steps);
/* Copies one file of metadata. The destination may have another name until its file is there. */
typedef int (*TEBO_COPY_EA)(const char *source, const char *destination);
typedef uint64_t (*TEBO_COPY_DIR_SIZE)(const char *source, const char *destination);

struct TEBOCopyArgsEx {
  TEBO_COPY_READ_SIZE GetReadSize;
  TEBO_COPY_DATA ReadWriteData;
  TEBO_COPY_FILE CopyFile; /* in place of TEBOCopyFileExI() */
  TEBO_COPY_EA CopyEA;
  TEBO_COPY_DIR_SIZE GetDirSize; /* for the progress of a folder that is moved at once */
};

TEBO_API_BEGIN

/* Copies a file. 0, also when it was cancelled (kErrCancelled is recorded then) or an existing destination was kept; -1.
 * A destination that is a link stays one, and the file it leads to is replaced; but a move within a volume replaces the link. */
int TEBOFileCopy(const char *source, const char *destination, const TEBOCopyArgs *options);
int TEBOFileCopyEx(const char *source, const char *destination, const TEBOCopyArgs *options, TEBOCopyArgsEx *steps);

/* Copies a folder with all below it but the system's hidden folders and names that begin with "._"; an existing
 * destination is filled up. 0, also when it was cancelled; -1 when anything could not be copied, with the first failure
 * recorded. A move removes of the source what has arrived. */
int TEBOFileCopyDirectory(const char *source, const char *destination, const TEBOCopyArgs *options);
int TEBOFileCopyDirectoryEx(const char *source, const char *destination, const TEBOCopyArgs *options,
                            TEBOCopyArgsEx *steps);

/* Moves a share's folder to another volume, by way of "@tmp" beside the new place. The old folder stays when it is to be
 * kept, when the copy was cancelled, and when something in it did not arrive. 0 or -1. */
int TEBOCopyDirToExternal(const char *oldPath, const char *newPath, int keepOld, const TEBOCopyArgs *options);

/* The single steps. Types are those of TEBOGetFSType(), -1 to find them out; belowShare tells that the source lies
 * inside a shared folder. 0 or -1. */
int TEBOCopyFileI(const char *source, const char *destination, const TEBOCopyArgs *options, int destinationType,
                  int belowShare);
int TEBOCopyFileExI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                    int destinationType, int belowShare, TEBOCopyArgsEx *steps);
int TEBOCopyDirectoryI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                       int destinationType, int belowShare);
int TEBOCopyDirectoryExI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                         int destinationType, int belowShare, TEBOCopyArgsEx *steps);

/* Copies up to `size` bytes between two descriptors, from where they stand; holes stay holes. 0, also when the source
 * ends earlier; -1, also when it was cancelled. */
int TEBOCopyFileFd(int from, int to, uint64_t size, TEBO_COPY_PROGRESS progress, TEBO_COPY_CANCELLED cancelled);
int TEBOCopyFileFdEx(int from, int to, uint64_t size, TEBO_COPY_PROGRESS progress, TEBO_COPY_CANCELLED cancelled,
                     TEBOCopyArgsEx *steps);

/* Writes the whole buffer. Its length, or -1. */
ssize_t TEBOWriteFileFd(int fd, const void *buffer, size_t length);

/* Opens a regular file and fills one of the two records; the other may be NULL. The descriptor, or -1. */
int TEBOCopyOpenAndCheckIsRegular(const char *path, int flags, mode_t mode, struct stat *status, TLIBCSTAT *record);

/* Writes the path with what a FAT name can't hold replaced by hyphens. 0 or -1. */
int TEBOStrReplaceFATReservedChar(const char *path, char *buffer, int size);

/* Finds a free name like "name (1).txt" for a path that exists. 0; -1 when all up to 98 exist. */
int Default_GenerateNewName(const char *path, char *buffer, int size);

TEBOCopyArgsEx *TEBOCopyArgsExAlloc(void); /* all steps are the library's own */
void TEBOCopyArgsExFree(TEBOCopyArgsEx *steps);
int TEBOCopyArgsExSetGetReadSize(TEBOCopyArgsEx *steps, TEBO_COPY_READ_SIZE function);
int TEBOCopyArgsExSetReadWriteData(TEBOCopyArgsEx *steps, TEBO_COPY_DATA function);
int TEBOCopyArgsExSetCopyFile(TEBOCopyArgsEx *steps, TEBO_COPY_FILE function);
int TEBOCopyArgsExSetCopyEA(TEBOCopyArgsEx *steps, TEBO_COPY_EA function);
int TEBOCopyArgsExSetGetDirSize(TEBOCopyArgsEx *steps, TEBO_COPY_DIR_SIZE function);

TEBO_API_END
#endif
