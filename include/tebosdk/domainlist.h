/* Users, groups and organisational units of the Windows domain and of those that it trusts, as lists that are kept here. */
#ifndef TEBOSDK_DOMAINLIST_H
#define TEBOSDK_DOMAINLIST_H

#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/domainjoin.h>

struct sqlite3;

TEBO_API_BEGIN

/* Functions that give an int return 0 or -1, with the error recorded, unless their comment says more. A type is 0 for users
 * and 1 for groups. Names of accounts are DOMAIN\name. */

/* ---- Fetching the lists. A list that can't be had stays as it was. ---- */

/* Starts to fetch the lists of a domain, or of all for NULL, in the background; 0 also while that is going on already. */
int TEBOWinGetDomainUG(int type, const char *domain);
int TLIBWinsRefreshUser(const char *domain);
int TLIBWinsRefreshGroup(const char *domain);
int TEBOWinGetDomainUGByDomain(int type, PTLIBSZLIST *domains); /* waits for its end */
int TEBOWinsBuildDomainDB(int type);                            /* the database of the names, from the lists */

/* Fetches names alone, from winbind, for those who want all domains in one file; ads: of an Active Directory. */
int WINIGetNTData(const WIN_JOIN_INFO *join, int unused, int ads);

int TEBOWinsIsListNeedToUpdate(const char *list); /* 1 when a list is older than five minutes, or missing */
/* The age of the lists that a cache was built from, noted in it. */
int TEBOWinsBdbExpireTimeSet(PTLIBCBDB db);
int TEBOWinsBdbExpireTimeGet(PTLIBCBDB db, void **value); /* 4 bytes, released with TLIBCBdbFree */
int TEBOWinsBdbExpireTimeDelete(PTLIBCBDB db);
int TEBOWinsBdbIsNeedToRebuild(PTLIBCBDB db); /* 1 when they were older than five minutes, or there is no note */

/* ---- Names in the lists ---- */

/* Appends a page of names: those that begin with a pattern (prefix 1) or have it in them; NULL: all. An order of 1 ascends
 * and 2 descends. The result is the number of all that match, or -1: kErrDomainBusy while the lists are fetched for the first time,
 * kErrVanished when there are none. A limit of -1 has no end. */
int TEBOWinsDomainUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern,
                               const char *domain, int prefix, int order);
/* The same without the names of a list. */
int TEBOWinsDomainUGPagingEnumExclude(PTLIBSZLIST *names, PTLIBSZLIST others, int type, int start, int limit,
                                      const char *pattern, const char *domain, int prefix, int order);
/* Those whose distinguished name ends with a text, or all for NULL and for the machine's own domain. */
int TEBOWinsDNUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern, const char *dn,
                           int prefix, int order);
/* The same, only names of a list. */
int TEBOWinsDNUGPagingEnumInclude(PTLIBSZLIST *names, PTLIBSZLIST only, int type, int start, int limit,
                                  const char *pattern, const char *dn, int prefix, int order);
/* Append all names of a domain, or those that have a text in them: how many. */
int TEBOWinsDomainUserEnum(PTLIBSZLIST *names, const char *domain);
int TEBOWinsDomainUserEnumBySubstr(PTLIBSZLIST *names, const char *text, const char *domain);
int TEBOWinsDomainGroupEnum(PTLIBSZLIST *names, const char *domain);
int TEBOWinsDomainGroupEnumBySubstr(PTLIBSZLIST *names, const char *text, const char *domain);

/* Looks a name up in one of the databases, and copies it as it is spelled there: 1; 0 when it is unknown; or -1. */
int WinsDBCheckDomainUserExist(struct sqlite3 *database, const char *name, char *realName, int size);

/* ---- Domains that the machine's own one trusts ---- */

/* Whether their accounts are used: 1 or 0; 1 and kErrNotSupported where the model can't. */
int TEBOWinIsEnableTrustDomain(void);
int TEBOWinSetTrustDomain(int on);
int TEBOWinsIsOwnDomain(const char *domain);      /* 1 for the short name of the machine's own, else 0 */
int TEBOWinsEnumAllDomains(PTLIBSZLIST *domains); /* appends those with lists: the own one, and others that answered */
int TEBOWinUpdateAllDomains(void);                /* asks which those are, which takes up to a minute for each */
/* From one of a domain's two names to the other, for an Active Directory. */
int TEBOWinsGetDomainFQDN(const char *domain, char *fqdn, int size);
int TEBOWinsGetDomainNetbios(const char *fqdn, char *domain, int size);
/* The same for DNS.NAME\name: 1; 0 where there is no Active Directory, and for what is no such name; -1 for an unknown one. */
int TEBOWINSUserNameFqdn2Netbios(const char *account, char *name, int size);

/* ---- Organisational units, while other domains are not used ---- */

int TEBOWinUpdateOU(void);
int TEBOWinsEnumOU(PTLIBSZLIST *units, PTLIBSZLIST *dns); /* appends their names and their distinguished names */

/* ---- Windows' identifiers ---- */

/* That of the domain: 1; 0 when the machine is no member, or without the service that maps its accounts; -1. */
int TEBOWinsDomSIDGet(char *sid, int size);
int TEBODomainSidGet(const char *account, char *sid, int size);
int TEBODomainNameGetBySid(const char *sid, char *name, int size);

TEBO_API_END
#endif
