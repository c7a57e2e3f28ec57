/* The directory (LDAP) that the machine takes accounts from. Their names are user@suffix. */
#ifndef TEBOSDK_LDAP_H
#define TEBOSDK_LDAP_H

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Functions that give an int return 0 or -1, with the error recorded, unless their comment says more. */

/* 1 while the machine is bound to a directory and its client runs, whose process id is stored unless pid is NULL. */
int TEBOLDAPIsBinded(pid_t *pid);

/* ---- Distinguished names: pieces between commas, each a type, "=" and a value. ---- */

/* The type and the value of a piece; either buffer may be NULL, with size 0. */
int TEBOLDAPRDNPairExtract(const char *rdn, char *type, size_t typeSize, char *value, size_t valueSize);
int TEBOLDAPRDNListExtract(const char *dn, PTLIBSZLIST *rdns);                      /* adds the pieces; their number */
int TEBOLDAPRDNExtract(const char *dn, unsigned int index, char *rdn, size_t size); /* one piece, counted from 1 */
int TEBOLDAPDNDomainName(const char *dn, char *domain, size_t size);                /* DC=Corp,DC=Test: corp.test */
int TEBOLDAPDNFirstDomainComponent(const char *dn, char *component, size_t size);   /* DC=Corp,DC=Test: corp */

/* ---- Names of accounts ---- */

int TEBOLDAPDomainName(char *domain, size_t size); /* of the directory that nslcd.conf names */
int TEBOLDAPLoginSuffixGet(char *suffix, uint32_t size);
/* Takes a name apart at its first "@": 1; without one it is all name, and 0. A buffer may be NULL, with size 0. */
int TEBOLDAPSplitName(const char *account, char *suffix, size_t suffixSize, char *name, size_t nameSize);
/* Joins a user's name and a suffix, the directory's own for NULL. */
int TEBOLDAPCatName(char *name, size_t size, const char *suffix, const char *user);
/* 1 when an account has this suffix, or that of the directory; else 0. */
int TEBOLDAPCheckNameGivenDomainName(const char *account, const char *suffix);
int TEBOLDAPCheckName(const char *account);

/* ---- The client's configuration, nslcd.conf: lines of a key and a value ---- */

int TEBOLDAPInfoGetFromConf(const char *file, const char *key, char *value, size_t size); /* 1; 0 when it is absent */
int TEBOLDAPBaseDNGet(char *dn, size_t size);
int TEBOLDAPUriGet(char *uri, size_t size);
int TEBOLDAPBindDNGet(char *dn, size_t size);

/* How the connection is kept secret: 0 not at all, 1 "yes" by SSL, 2 "start_tls". */
int TEBOLDAPSSLTypeGetFromNslcd(void);
int TEBOLDAPSSLToType(const char *text);
int TEBOLDAPSSLToString(int type, char *text, size_t size);

/* Sets all keys of a hash at once, or removes them. A missing file starts as its template, which may be NULL. */
int TEBOLDAPConfSet(const char *file, const char *fileTemplate, PTLIBSZHASH values, int remove);
int TEBOLDAPConfSetOne(const char *file, const char *fileTemplate, const char *key, const char *value, int remove);
int TEBOLDAPNslcdConfSetOne(const char *key, const char *value, int remove);
int TEBOLDAPClientConfSet(const char *uri, const char *baseDN, const char *bindDN);
/* Copies a configuration, its template, or nothing, into a new file beside it, and tells that one's name. */
int TEBOLDAPGenTmpConf(const char *file, const char *fileTemplate, char *copy, size_t size);

/* The password that the client binds with; NULL removes it. The buffer needs two characters more than it has. */
int TEBOLDAPSecretSet(const char *password);
int TEBOLDAPSecretGet(char *password, size_t size);

/* Adds a service to a database's line of nsswitch.conf (1), or removes it (0). */
int TEBOLDAPNssSet(const char *database, const char *service, int add);
/* Has users and groups looked up in the directory, or no more. Those of a joined domain stay. */
int TEBOLDAPModuleSet(int on);

int TEBOLDAPHomeCreate(void); /* the folder of the homes of the directory's users */
/* The home of one of them, as TEBOServiceHomePathGet has it. */
int TEBOLDAPUserHomePathGet(const char *user, char *path, int size);
int TEBOLDAPUserHomePathGetEx(const char *user, int unused, int unusedToo, char *path, int size);

/* ---- Which entries are users and groups, and which attributes name them ---- */

/* The lines "filter" and "map" of a configuration: "passwd" to a filter without its parentheses, and "passwd uid" to what
   stands for that attribute. Both hashes belong to the caller. Keys that the file doesn't have are empty. */
int TEBOLDAPNslcdProfileGet(const char *file, PTLIBSZHASH *filters, PTLIBSZHASH *maps);
/* Replaces them all. The old filter stays where the new one's parentheses don't match. */
int TEBOLDAPNslcdProfileSet(const char *file, PTLIBSZHASH filters, PTLIBSZHASH maps);

typedef struct {
  char *szFilter; /* without its parentheses */
  char *szAttr;   /* holds an account's name */
} LDAP_SEARCH_OPTION;

LDAP_SEARCH_OPTION *TEBOLDAPSearchOptionAlloc(void); /* empty; NULL on failure */
void TEBOLDAPSearchOptionFree(LDAP_SEARCH_OPTION *option);
int TEBOLDAPSearchOptionGet(LDAP_SEARCH_OPTION *option, int kind); /* 0 users, else groups */

/* ---- The address of a domain's directory server, from its DNS records ---- */

int TEBOLDAPServerIPLookup(char *address, size_t size, const char *domain); /* by either of these */
int TEBOLDAPSRVRecordLookup(char *address, size_t size, const char *domain);
int TEBOLDAPHostRecordLookup(char *address, size_t size, const char *host);

/* ---- Samba and the directory's users ---- */

/* They log in to Samba by the passwords that the directory holds, but for those with a local user's name. Needs a bind with
 * a password. */
int TEBOLDAPSetSMBSupportLdapsam(void);
int TEBOLDAPSetSMBSupportPAM(void); /* always refused: with passwords in the clear, Samba lets nobody in */
int TEBOLDAPSetSMBSupportDisable(void);
int TEBOLDAPIsSMBSupportEnable(void); /* 0 off, 1 passwords in the clear, 2 by the directory's */

/* ---- The lists of the directory's users and groups, which the caches of accounts are built from ---- */

/* Downloads a list, of users (0) or groups (1): how many it has. On failure, -1, the old one stays. */
int TEBOLDAPBuildUGList(int type);
/* Downloads it and builds the cache anew: always, or when the list is older than five minutes. */
int TLIBLdapRefreshUser(int force);
int TLIBLdapRefreshGroup(int force);
int TEBOLDAPIsListNeedToUpdate(const char *list); /* 1 when it is older, or missing */
/* The age of the lists that a cache was built from, noted in it. */
int TEBOLDAPBdbExpireTimeSet(PTLIBCBDB db);
int TEBOLDAPBdbExpireTimeGet(PTLIBCBDB db, void **value); /* 4 bytes, released with TLIBCBdbFree */
int TEBOLDAPBdbExpireTimeDelete(PTLIBCBDB db);
int TEBOLDAPBdbIsNeedToRebuild(PTLIBCBDB db); /* 1 when they were older than five minutes, or there is no note */

/* ---- Binding the machine to a directory ---- */

/* ssl is as for TEBOLDAPSSLToType; the name and the password come together, or both are NULL. Replaces another
 * binding, unless the server refuses the login (-1); one that doesn't answer may come back. */
int TEBOLDAPBind(const char *ssl, const char *host, const char *baseDN, const char *bindDN, const char *password);
int TEBOLDAPUnBind(void);
int TEBOLDAPResetConfig(void); /* the same without a word to plug-ins */

TEBO_API_END
#endif
