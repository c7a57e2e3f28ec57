/* Short messages that tell of what happens to the system: a web service of the user's choice sends them. */
#ifndef TEBOSDK_SMS_H
#define TEBOSDK_SMS_H

#include <tebocore.h>
#include <tebosdk/api.h>

/* What the user has set. */
typedef struct TEBOSMS_CONF {
  int enable;
  int interval; /* minutes from one message to the next; 0: no limit */
  char *server; /* the provider's name */
  char *user;
  char *password; /* in clear, at most 144 characters */
  char *phone1Code;
  char *phone1Number;
  char *phone2Code;
  char *phone2Number;
} TEBOSMS_CONF;

/* How a provider is asked: by the URL of the template with its tokens filled in, such as
 * "https://sms.example/send?user=@@USER@@&password=@@PASS@@&to=@@PHONE@@&text=@@TEXT@@". */
typedef struct TEBOSMS_PROVIDER {
  int port;
  int needSsl;
  char *name;
  char *sepChar; /* what stands for a blank in the text */
  char *url;
  char *urlTemplate;
} TEBOSMS_PROVIDER;

/* All that sending needs. */
typedef struct TEBOSMS {
  char *provider;
  char *urlTemplate;
  char *sepChar;
  char *user;
  char *password;
  char *phone1; /* the country's code and the number */
  char *phone2;
  int port;
  int needSsl;
  int intervalMinutes;
  int intervalOn;
  char *textFolder; /* where the texts are; NULL: the system's own */
} TEBOSMS;

enum { SMS_SOURCE_SURVEILLANCE = 0, SMS_SOURCE_MANAGEMENT = 1 };

/* How the stored phone numbers are dialled. */
enum { SMS_PHONE_AS_STORED = 0, SMS_PHONE_INTERNATIONAL = 1, SMS_PHONE_BY_SETTINGS = 2 };

TEBO_API_BEGIN

/* ---- Settings ---- */

int TEBOSmsIsEnabled(void);
/* Fills the record, whose old content is not looked at. 0, or -1 with the record as it was. */
int TEBOSmsGet(TEBOSMS *sms);
void TEBOSmsFree(TEBOSMS *sms);                          /* frees the record's texts, not the record */
int TEBOSmsSetTextDir(TEBOSMS *sms, const char *folder); /* ends with a slash. 0 or -1 */

TEBOSMS_CONF *TEBOSmsConfGet(void); /* NULL on failure; kErrSectionAbsent: nothing is set yet */
/* A password that is NULL stays as it is stored, other texts become empty. 0 or -1. */
int TEBOSmsConfSet(const TEBOSMS_CONF *conf);
void TEBOSmsConfFree(TEBOSMS_CONF *conf);

/* ---- Providers: those that the system knows, and the user's own or changed ones ---- */

PTLIBSZLIST TEBOSmsProviderEnum(void); /* their names, or NULL; the caller frees the list */
TEBOSMS_PROVIDER *TEBOSmsProviderGet(const char *name);
/* Adds a provider when oldName is NULL, else replaces the one of that name. 0 or -1. */
int TEBOSmsProviderSet(const TEBOSMS_PROVIDER *provider, const char *oldName);
void TEBOSmsProviderFree(TEBOSMS_PROVIDER *provider);

/* Puts another "api_id" into the provider's URLs. 0 or -1. */
int TEBOSmsTemplateReplaceApiId(const char *provider, const char *apiId);
/* The parameters of a URL. The hash is made when it is NULL. 0; -1 when there are less than four. */
int TEBOSmsTemplatePairParse(const char *urlTemplate, PTLIBSZHASH *pairs);
int TEBOSmsTemplatePairValueParse(const char *query, PTLIBSZLIST *values); /* the same, but the values alone */
int TEBOSmsTemplateParamTypeGet(const char *token);                        /* "@@USER@@" 1, ... 6; 0 for others */

/* ---- Sending ---- */

/* Sends an event's message to both phones, unless the last one was a moment ago. Without a record the stored settings hold.
 * The values fill the places of its text and may be NULL. Failures are in the logs. */
void TEBOSmsSendMessage(const char *tag, PTLIBSZHASH *values, const TEBOSMS *sms, int source, int phoneMode);
/* The same in a process of its own, which nobody waits for. */
void TEBOSmsSendMessageWithoutBlock(const char *tag, PTLIBSZHASH *values, const TEBOSMS *sms, int source,
                                    int phoneMode);

/* The text of an event's message, cut to the buffer: its subject, with a separator for each blank. 0 or -1. */
int TEBOSmsReadByTagAndConvert(const char *language, const char *tag, const char *sepChar, char *text, int textSize,
                               PTLIBSZHASH *values, const char *textFolder);

/* Whether a message may go out now, which then counts as sent: 0, else -1. */
int TEBOSmsIntervalCheck(int intervalOn, int intervalMinutes, int source);

TEBO_API_END
#endif
