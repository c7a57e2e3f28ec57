/* The metadata of a file that its file system can't hold: extended attributes, Finder info and resource fork.
 *
 * They lie in the hidden folder "@eaDir" beside the file, in one file for each stream; on FAT and NTFS in one file beside
 * it, whose name begins with "._"; HFS+ keeps them itself. */
#ifndef TEBOSDK_EA_H
#define TEBOSDK_EA_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* Where a file's streams lie: each in a file of the file's own folder, as older releases had it, or each in a file. */
enum { EA_LAYOUT_FOLDER = 0, EA_LAYOUT_FILE = 1 };

#define EA_STREAM "TeboEAStream"   /* the extended attributes */
#define EA_RESOURCE "TeboResource" /* Finder info and resource fork */

/* Copies one file of metadata; negative on failure. */
typedef int (*TEBO_EA_COPIER)(const char *source, const char *destination);

/* Which index services are to hear of a change; NULL stands for both. */
typedef struct TEBO_EA_INDEX {
  int file, media;
} TEBO_EA_INDEX;

/* The head of a stream of attributes. In the file its numbers are big-endian. */
typedef struct TEBOEAS_PART {
  uint32_t id, offset, length;
} __attribute__((packed)) TEBOEAS_PART;

typedef struct TEBOEAS_HEADER {
  uint32_t magic, version;
  char filler[16];
  uint16_t parts;
  TEBOEAS_PART finder, fork; /* Finder info with the attributes (id 9), resource fork (id 2) */
  uint8_t finderInfo[32];
  uint16_t padding;
  uint32_t attributeMagic, debugTag, totalSize, dataStart, dataLength, reserved[3];
  uint16_t flags, count;
} __attribute__((packed)) TEBOEAS_HEADER;

typedef struct TEBOEAS_ENTRY {
  uint32_t offset, length; /* of the value */
  uint16_t flags;
  uint8_t nameLength; /* with its end */
  char *name;
} TEBOEAS_ENTRY;

enum { EAS_LOCK_READ = 0, EAS_LOCK_WRITE = 1, EAS_LOCK_NONE = 2 };

/* An open stream of attributes. Used by one thread at a time. */
typedef struct TEBOEAS {
  TEBOEAS_HEADER header;
  TEBOEAS_ENTRY *entries;
  int fd; /* the caller's */
  int slots;
  int lock;
} TEBOEAS;

enum { EAS_REPLACE = 1, EAS_ONLY_EXISTING = 2 };

/* An AppleDouble header in memory, zeroed by the caller. Parts 1 to 15 have their ids as index; then four private ones
 * follow. */
typedef struct TEBOEA_ADOUBLE {
  uint32_t magic, version;
  char filler[16];
  struct {
    uint64_t offset; /* in the image; 0 when the part is missing */
    uint32_t length;
  } parts[20];
  uint8_t image[1024];
} TEBOEA_ADOUBLE;

struct flock;
TEBO_API_BEGIN

/* --- Names and places. 0 or -1, where nothing else is said. --- */

/* 1 when a name, or the last part of an absolute path, is one of the system's hidden folders; 0; -1 for NULL. */
int TEBOEAIsHiddenDir(const char *path);
int TEBOEAIsHiddenDirName(const char *name);
/* Adds the hidden folders' names to a list. */
int TEBOEAHiddenDirGet(PTLIBSZLIST *names);
/* 1 for names that Windows would take for a stream; for those that no client may use; for those and what Macs leave. */
int TEBOEAIsHiddenName(const char *name);
int TEBOEAIsVetoFile(const char *name);
int TEBOEAIsHiddenFile(const char *name);

/* The folder of a file's streams, the path of a stream, and that of the "._" file. */
int TEBOEADirPath(int layout, const char *path, char *buffer, int size);
int TEBOEAPathNoADFS(int layout, const char *path, const char *stream, char *buffer, int size);
int TEBOEAADPath(const char *path, char *buffer, int size);
/* The path of a stream, or with appleDouble 1 of the "._" file. */
int TEBOEAPath(int layout, const char *path, const char *stream, char *buffer, int size, int appleDouble);

/* Makes an "@eaDir" or a folder in it, and with parent the folder above first. */
int TEBOEAMKDir(int parent, const char *path);

/* Opens a stream, that of an older release converted first. With O_CREAT its folder is made, too. A descriptor or -1. */
int TEBOEAOpen(int layout, const char *path, const char *stream, int flags, int appleDouble);
int TEBOEAOpenNoADFS(int layout, const char *path, const char *stream, int flags);

/* --- A stream of attributes, on a descriptor of the caller's. --- */

/* Takes the lock at once or not at all (kErrLock). An empty file is a stream without attributes. NULL on failure. */
TEBOEAS *TEBOEASOpen(int fd, int lock);
int TEBOEASClose(TEBOEAS *stream);
int TEBOEASLockSet(TEBOEAS *stream, int lock);
int TEBOEASLockGet(TEBOEAS *stream, struct flock *lock);

/* The index of an attribute; -1 with kErrKeyAbsent when there is none. */
int TEBOEASSearch(TEBOEAS *stream, const char *name);
/* Adds all names to a list: their number or -1. */
int TEBOEASEnum(TEBOEAS *stream, PTLIBSZLIST *names);
/* The number of bytes read; with size 0 the value's length. */
int TEBOEASRead(TEBOEAS *stream, const char *name, void *buffer, size_t size, size_t offset);

/* Changes are in the file, and on the disk, when these return. After a failure the handle is only good for closing. All
 * values together have up to 256 MB. */
int TEBOEASWrite(TEBOEAS *stream, const char *name, const void *data, size_t size, size_t offset, int flags); /* size */
int TEBOEASRemove(TEBOEAS *stream, const char *name); /* 0 also when there is none */
int TEBOEASTruncate(TEBOEAS *stream, const char *name, size_t length);
int TEBOEASFlush(TEBOEAS *stream);

int EASWriteFinderInfo(const TEBOEAS *stream); /* only the handle's Finder info */

/* What changes are made of: room for more entries (0: five); header and table written, the file then stands at its values;
 * an entry moved behind all others, or dropped, with the values read into the buffer in their new order. */
int TEBOEASAllocEntry(TEBOEAS *stream, int slots);
int TEBOEASWriteHeader(TEBOEAS *stream);
int TEBOEASUpdateEntry(TEBOEAS *stream, int index, void *buffer, size_t size, int drop);

/* --- Extended attributes as the file system keeps them; "com.apple.ResourceFork" is a file's resource fork. --- */

int TEBOEAXattrEnum(const char *path, PTLIBSZLIST *names);
int TEBOEAXattrGet(const char *path, const char *name, void *value, int size); /* its length; size 0 only asks for it */
int TEBOEAXattrSet(const char *path, const char *name, const void *value, int size, int flags);
int TEBOEAXattrRemove(const char *path, const char *name);

/* --- AppleDouble files --- */

/* Whether a "._" file is sound: 0; -2 for another name, -3 for other content, -4 when it is nobody's. */
int TEBOEACheckADFile(const char *path);
/* Takes an image apart. */
int TEBOEAAdoubleRead(const void *image, int length, TEBOEA_ADOUBLE *adouble);
/* The same for what the Apple file server keeps of a file, in its attribute or its resource file; 1 when it has none. */
int TEBOEAFileEAAdoubleRead(const char *path, TEBOEA_ADOUBLE *adouble);
int TEBOEAEADirAdoubleRead(const char *path, TEBOEA_ADOUBLE *adouble);
/* Stores an image there. In a resource file what follows it stays. */
int TEBOEAFileEAAdoubleFlush(const void *image, int length, const char *path);
int TEBOEAEADirAdoubleFlush(const void *image, int length, const char *path);
/* Puts 32 bytes of Finder info into a file's resource file. */
int TEBOEAEADirFSFInfoWrite(const char *path, const void *finderInfo);
/* Takes the Finder info from the resource file into the attribute, and notes the time there. With check only on ext4. */
int TEBOEAFileEAFSFinfoEASync(const char *path, int check);
int TEBOEAFileEAWriteFlushTime(const char *path, int check);

/* --- What a file's metadata needs when something happens to the file. File systems are those of TEBOGetFSType(), -1
 * unknown. --- */

/* Copies a file's or folder's metadata, or moves it, to that of another one, whatever the two file systems keep it in;
 * with streamFolder also a copy carries the folder of older streams, as a move always does. The copier may be NULL.
 * 0; -2 when a copy would have to read metadata that is spoiled; -3 for a name that is too long; -4 when the source's file
 * system knows no metadata; negative on other failures. */
int TEBOEACopyEx(const char *source, const char *destination, int move, int streamFolder, int sourceType,
                 int destinationType, int fileIndex, int mediaIndex, TEBO_EA_COPIER copier);
int TEBOEACopy(const char *source, const char *destination, int move, int streamFolder, int sourceType,
               int destinationType, int fileIndex, int mediaIndex);
/* Locks a file for Macs as another one is. 0; -2 when the source's file system knows no such lock; -1. */
int TEBOEACopyLock(const char *source, const char *destination, int sourceType, int destinationType);

/* Removes the metadata of a file or folder that is gone. 0 or -1. */
int TEBOEARemove(const char *path, int type, const TEBO_EA_INDEX *index);
int TEBOEARemoveWithoutEAStream(const char *path, int type); /* its attributes stay */
int EARemove(int layout, const char *path);                  /* only what one layout keeps */
int EARemoveEADir(const char *path); /* the "@eaDir" in a path, when it is empty; -1 also when it isn't */
/* Renames the metadata of a file or folder that was renamed. 0 or negative. */
int TEBOEARename(const char *oldPath, const char *newPath, int type, const TEBO_EA_INDEX *index);

/* Sets the archive attribute that Windows clients see. -1 when there is no such file. */
int EASetSmbArchive(const char *path);

/* Converts a stream of an older release: 0; 1 when today's exists, 2 when there is none; -1. */
int TEBOEAUpgrade(const char *path, const char *stream);
/* Moves attributes that got into a resource file to where they belong. */
int TEBOEAFixErrorAD(const char *path);
/* Removes an "@eaDir" that is alone in its folder. */
void TEBOEARemoveDanglingEADir(const char *folder);

TEBO_API_END
#endif
