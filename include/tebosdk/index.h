/* Indexes of files: the library tells their daemons what has changed. Which services there are depends on the model. */
#ifndef TEBOSDK_INDEX_H
#define TEBOSDK_INDEX_H

#include <tebosdk/api.h>

/* What has happened. */
enum {
  INDEX_ADDED = 1,
  INDEX_DELETED = 2,
  INDEX_FOLDER_ADDED = 3,
  INDEX_RENAMED = 4, /* with the old path */
  INDEX_UPDATED = 5, /* for the index of files alone, and so are the next and the last one */
  INDEX_FOLDER_DELETED = 6,
  INDEX_REBUILD = 8,
  /* For the index of media, which knows the first four, too. */
  INDEX_MEDIA_FOLDER_DELETED = 7,
  INDEX_MEDIA_PASS_O = 8, /* two orders to the daemon, passed on as they are */
  INDEX_MEDIA_PASS_o = 9,
  INDEX_MEDIA_AGAIN = 10,
  INDEX_MEDIA_FOLDER_RENAMED = 11
};

TEBO_API_BEGIN

/* ---- What the model has, found out once by a program: 1 or 0; -1 in the variables until then ---- */

extern int gfSupportPhoto;
extern int gfSupportMedia;
extern int gfSupportVideo;
extern int gfSupportPersonalPhoto;
extern int gfSupportFileIndex;
extern int gfNeedIndex;
int TEBOPhotoServiceIsSupport(void);
int TEBOMediaServiceIsSupport(void);
int TEBOVideoServiceIsSupport(void);
int TEBOPPhotoServiceIsSupport(void);
int TEBOFileIndexIsSupport(void);
int TEBOIndexIsNeed(void); /* whether there is an index of media */
void TEBOInitSupportValue(void);

/* ---- Photos of single users, each in the user's home with a database of its own. 0 or -1, the questions 1 or 0 ---- */

int TEBOIndexQPLIsSupport(void);
int TEBOIndexQPLIsEnable(void);
int TEBOIndexQPLEnable(int on); /* for the system; needs homes */
int TEBOIndexUserQPLIsEnable(const char *user);
int TEBOIndexUserQPLEnable(const char *user, int on);
int TEBOIndexQPLPhotoPathGet(const char *user, char *path, int size);
int TEBOIndexQPLDBPathGet(const char *user, char *path, int size);
/* Whether a path lies in a user's folder of photos. user may hold a name, which tells of which kind of user the home is; it
 * receives the user's name, unless it is NULL. */
int TEBOIndexIsQPLUserPhotoPath(const char *path, char *user, int size);

/* ---- The index of files in shares ---- */

int TEBOFileIndexIsEnabled(const char *path); /* whether the path's share has one */
void TLIBTeboFileIndexAdd(const char *path, const char *oldPath, int what);
int TLIBTeboFileIndexNotify(const char *share, int off); /* a share's index was switched on (0) or off (1). 0 or -1 */
int TLIBTeboFileIndexSpaceEnough(const char *sharePath); /* 1, 0 or -1 */

/* ---- The index of photos, music and videos ---- */

/* Whether a path is indexed; it isn't in a recycle bin, which *recycled tells unless it is NULL. */
int TEBOIndexIsEnabled(const char *path, int *recycled);
void TEBOIndex(const char *path, const char *oldPath, int what);
void TLIBTeboIndexAdd(const char *path, int what); /* whatever is deleted counts as a folder */
/* With a user's name, the daemon gets it with the flag. */
void TLIBTeboIndexAddEx(const char *path, const char *oldPath, int what, const char *user, int flag);
/* Whether a path lies in a folder of that name in a user's home, whose name is given unless user is NULL. */
int TEBOIndexIsPersonalPackagePath(const char *path, const char *folder, char *user, int size);
/* The absolute path, without the link to the homes: the path itself or the buffer; NULL when it can't be told. */
char *TEBOPathResolve(const char *path, char *buffer, int size);

/* ---- Images ---- */

/* Reads the size of an image from its head. 0, also when the name's ending is unknown: then nothing is stored; -1. */
int TEBOIndexImgResGet(const char *path, int *width, int *height);

TEBO_API_END
#endif
