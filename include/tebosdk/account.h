/* What users and groups are kept in: text files of lines with colons, and the key/value caches below /tmp that answer
 * in their place. */
#ifndef TEBOSDK_ACCOUNT_H
#define TEBOSDK_ACCOUNT_H

#include <stdio.h>
#include <sys/types.h>
#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Takes a line for itself. Lengths count the ending NUL. Below 0: stop with a failure; 0: the line was passed over. */
typedef int (*TEBODB_LOAD)(PTLIBCBDB cache, const char *key, int keyLength, const char *line, int lineLength,
                           void *argument);
/* Writes a record in its own way. Below 0: stop with a failure. */
typedef int (*TEBODB_DUMP)(FILE *file, const char *key, int keyLength, const char *value, int valueLength,
                           void *argument);

/* Stores every line of at least so many fields under its first one in upper case. Comments and shorter lines are passed
 * over. 0 or -1. */
int TEBODbBuildFromConf(PTLIBCBDB cache, const char *path, int fields, TEBODB_LOAD load, void *argument);
/* Writes every record in the order of the keys, each value as a line. 0 or -1. */
int TEBODbDumpToConf(PTLIBCBDB cache, FILE *file, TEBODB_DUMP dump, void *argument);

/* 1 when all files of a list that ends with NULL are root's own, can be changed by nobody else and are whole; else 0. */
int TEBODbHealthCheck(const char *const *paths);
/* 1 when the text file has changed since it was read into the cache, 0 when not, or -1. */
int TEBODbSyncTimeCompare(PTLIBCBDB cache, const char *path);

/* Gives a file its mode and moves it over the target. 0 or -1. */
int TEBOFileReplace(const char *target, const char *path, mode_t mode);
/* Opens a new file beside each path of a list that ends with NULL, which only its owner may read. -1: call the next
 * function to discard those that are open. */
int TEBOTmpFilesOpen(FILE **files, const char *const *paths, const char *suffix);
/* Closes them and, when each is complete on the disk, moves them over their paths; or discards them all. 0 or -1. */
int TEBOTmpFilesRename(FILE **files, const char *const *paths, const char *suffix, const mode_t *modes, int discard);

TEBO_API_END
#endif
