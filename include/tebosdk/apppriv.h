/* Who may use which application, and from where: rules for users, for groups and for everybody. */
#ifndef TEBOSDK_APPPRIV_H
#define TEBOSDK_APPPRIV_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/plugin.h>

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

/* ---- Changing rules. 0; or -1 and all are as they were. The plug-ins of "user_privilege_set" hear which users gain an
 *      application everywhere, and which lose one ---- */

int TLIBAppPrivRuleSet(PTLIBCDLIST rules); /* each in place of the one for the same account and application */
int TLIBAppPrivRuleSetOne(const APPPRIV_RULE *rule);
int TLIBAppPrivRuleDel(PTLIBCDLIST rules); /* those for the same accounts and applications, whatever the addresses */
int TLIBAppPrivRuleDelOne(const APPPRIV_RULE *rule);

/* Everywhere allowed, everywhere denied, or without a rule of the account's own; and without any. */
int TLIBAppPrivUserAddOne(const char *user, const char *app);
int TLIBAppPrivUserDenyOne(const char *user, const char *app);
int TLIBAppPrivUserDelOne(const char *user, const char *app);
int TLIBAppPrivUserDel(const char *user);
int TLIBAppPrivGroupAddOne(const char *group, const char *app);
int TLIBAppPrivGroupDenyOne(const char *group, const char *app);
int TLIBAppPrivGroupDelOne(const char *group, const char *app);
int TLIBAppPrivGroupDel(const char *group);

/* These don't tell the plug-ins. */
int TLIBAppPrivUidDel(const uint32_t *uids, int count); /* all rules of users, also of deleted ones; 0 is passed over */
int TLIBAppPrivRuleDelPure(PTLIBCDLIST rules, struct sqlite3 *db);
int AppPrivRuleStore(const APPPRIV_RULE *rule, struct sqlite3 *db);
int AppPrivRuleDelete(const APPPRIV_RULE *rule, struct sqlite3 *db);

/* What the plug-ins hear of a change. */
typedef struct USER_PRIVILEGE_PLUGIN {
  PTLIBPLUGIN plugin;
  int result;
  int nItem;                           /* how many users */
  char **names, **enabled, **disabled; /* applications joined with commas, or NULL */
} USER_PRIVILEGE_PLUGIN;

int UserPrivilegePluginAction(int stage,
                              USER_PRIVILEGE_PLUGIN *event); /* SDK_PLUGIN_PRE or _POST; without users none */
int UserPrivilegePluginSetArgList(PTLIBPLUGIN run, const char *prefix, char *const *values, int count);
int UserPrivilegePluginExit(USER_PRIVILEGE_PLUGIN *event, int size); /* releases what lists of this size hold */

/* ---- What somebody may use. The client's address is "0.0.0.0" when there is none ---- */

/* From applications to "allow", "deny" or "custom", which means that it depends on the address. NULL on failure, and for
 * "admin", who may use all, and "guest", who may use nothing. */
PTLIBSZHASH TLIBAppPrivUserHashGet(const char *user, const char *client);
PTLIBSZHASH TLIBAppPrivGroupPreviewHashGet(PTLIBSZLIST groups, const char *client, int includeDefault);
PTLIBSZLIST TLIBAppPrivUserListGet(const char *user, const char *client);      /* the allowed ones, sorted */
int TLIBAppPrivUserHas(const char *user, const char *app, const char *client); /* 1 or 0 */

/* Whether an entry in full, such as "0000:…:C0A8:0100/120", holds an address in full: 1, 0, or -1 without arguments. */
int AppPrivIPMatch(const char *entry, const char *client);
/* Takes one more rule into account. 0 or -1. */
typedef struct APPPRIV_EVALUATION {
  PTLIBSZHASH verdicts;
  const char *client; /* in full */
} APPPRIV_EVALUATION;
int AppPrivRuleApply(const APPPRIV_RULE *rule, APPPRIV_EVALUATION *evaluation);

TEBO_API_END
#endif
