/* The Windows domain that the machine takes accounts from. */
#ifndef TEBOSDK_WINS_H
#define TEBOSDK_WINS_H

#include <tebocore.h>
#include <tebosdk/api.h>

struct sqlite3;

TEBO_API_BEGIN

int TEBOWinsIsJoined(void); /* 1 while the machine is a member of a domain, else 0 */
/* The workgroup, or the realm of an Active Directory; whether the machine is a member; and, unless winbind is NULL,
 * whether the service that maps its accounts is enabled. 0 or -1. */
int WINIQuery1(char *domain, int size, int *joined, int *winbind);
/* Whether accounts of other domains that the domain trusts are used: 1 or 0; 1 and 0xD900 where the model can't. */
int TEBOWinIsEnableTrustDomain(void);

/* The identifier of the domain: 1; 0 when the machine is no member, or without the service that maps its accounts; -1. */
int TEBOWinsDomSIDGet(char *sid, int size);
/* The name of the account that has an identifier, as DOMAIN\name. 0 or -1. */
int TEBODomainNameGetBySid(const char *sid, char *name, int size);

/* Appends a page of the users (type 0) or groups (type 1) that the lists of the domain hold, those whose names begin with
 * a pattern (prefix 1) or have it in them; NULL: all. A limit of -1 has no end, an order of 1 ascends and 2 descends. The
 * first one takes the accounts of one domain, or of all for NULL; the second one those whose distinguished name ends
 * with a text, or all for NULL and for the machine's own domain. The number of all matches, or -1: 0xE500 while the lists
 * are being built, 0x0700 when there are none. */
int TEBOWinsDomainUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern,
                               const char *domain, int prefix, int order);
int TEBOWinsDNUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern, const char *dn,
                           int prefix, int order);

/* Looks DOMAIN\name up in one of the lists, and copies it as it is spelled there: 1; 0 when it is unknown; or -1. */
int WinsDBCheckDomainUserExist(struct sqlite3 *database, const char *name, char *realName, int size);

TEBO_API_END
#endif
