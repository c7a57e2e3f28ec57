/* Who may use which application, and from where: rules for users, for groups and for everybody. */
#ifndef TEBOSDK_APPPRIV_H
#define TEBOSDK_APPPRIV_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

struct sqlite3;

/* Whom a rule is for. */
enum { APPPRIV_USER = 0, APPPRIV_GROUP = 1, APPPRIV_DEFAULT = 2 };

/* An entry of a list is an address, such as "192.168.1.0/24", "10.0.0.0/255.0.0.0" or "fe80::/10"; "0.0.0.0" is
 * everywhere. */
typedef struct APPPRIV_RULE {
  int32_t type; /* APPPRIV_... */
  uint32_t id;  /* the uid or gid; 0 for everybody */
  char *app;    /* such as "TEBO.FTP" */
  PTLIBSZLIST allow, deny;
} APPPRIV_RULE;

/* A rule as the database keeps it: the addresses joined with commas, as people write them and in full. */
typedef struct APPPRIV_RECORD {
  int32_t type;
  uint32_t id;
  char *app, *allowIP, *allowIPStd, *denyIP, *denyIPStd; /* NULL for an empty list */
} APPPRIV_RECORD;

TEBO_API_BEGIN

/* ---- Rules ---- */

APPPRIV_RULE *TLIBAppPrivRuleAlloc(void); /* with empty lists */
void TLIBAppPrivRuleFree(APPPRIV_RULE *rule);
int TEBOAppPrivRuleCheck(const APPPRIV_RULE *rule); /* 0 when it is one that can be stored, else -1 */
PTLIBCDLIST TLIBAppPrivDListAlloc(void);            /* a list that copies what it gets */
/* What a rule says without an address: 0 nothing, 1 it allows, 2 it denies everywhere. */
int TEBOAppPrivLooseGetByRule(const APPPRIV_RULE *rule);

/* ---- The database. 0 or -1 ---- */

int TEBOAppPrivDbOpen(struct sqlite3 **db);
void TEBOAppPrivDBClose(struct sqlite3 *db);
int TEBOAppPrivDbSet(struct sqlite3 *db, const APPPRIV_RECORD *record); /* in place of one for the same application */
APPPRIV_RECORD *TEBOAppPrivRecordAlloc(const APPPRIV_RULE *rule);
void TEBOAppPrivRecordFree(APPPRIV_RECORD *record);

/* The two forms of an address without a mask; buffers have at least 46 bytes. 0 or -1. */
int TEBOAppPrivIPToPresentFormat(const char *address, char *text, int size);
int TEBOAppPrivIPToStandardFormat(const char *address, char *text, int size);
/* Appends both forms of each entry. -1 when one can't be read. */
int TEBOAppPrivRuleGetIPList(PTLIBSZLIST entries, PTLIBSZLIST *present, PTLIBSZLIST *standard);
/* The same as two heap texts, in place of the old ones; NULL for an empty list. */
int convertIPListToStr(PTLIBSZLIST entries, char **present, char **standard);

/* ---- Reading rules into a list. 0 or -1 ---- */

int TLIBAppPrivRuleList(PTLIBCDLIST rules);
int TLIBAppPrivRuleListByApp(const char *app, PTLIBCDLIST rules);
/* app may be NULL; standard: 1 gives the addresses in full. */
int TLIBAppPrivRuleGet(struct sqlite3 *db, int type, uint32_t id, const char *app, int standard, PTLIBCDLIST rules);
int TLIBAppPrivRuleUserGet(const char *user, PTLIBCDLIST rules);
int TLIBAppPrivRuleGroupGet(const char *group, PTLIBCDLIST rules);
int TLIBAppPrivRuleDefaultGet(PTLIBCDLIST rules);

/* ---- What somebody may use. The client's address is "0.0.0.0" when there is none ---- */

/* From applications to "allow", "deny" or "custom", which means that it depends on the address. NULL on failure, and for
 * "admin", who may use all, and "guest", who may use nothing. */
PTLIBSZHASH TLIBAppPrivUserHashGet(const char *user, const char *client);
PTLIBSZHASH TLIBAppPrivGroupPreviewHashGet(PTLIBSZLIST groups, const char *client, int includeDefault);
PTLIBSZLIST TLIBAppPrivUserListGet(const char *user, const char *client);      /* the allowed ones, sorted */
int TLIBAppPrivUserHas(const char *user, const char *app, const char *client); /* 1 or 0 */

/* Whether an entry in full, such as "0000:…:C0A8:0100/120", holds an address in full: 1, 0, or -1 without arguments. */
int AppPrivIPMatch(const char *entry, const char *client);

TEBO_API_END
#endif
