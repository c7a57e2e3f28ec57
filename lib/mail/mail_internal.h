// What the operations on mails share.
#pragma once

#include <tebosdk/mail.h>

// Holds a password: only root reads it.
inline constexpr char kMailSettings[] = "/usr/tebo/etc/tebosmtp.conf";

// Makes the settings from the model's defaults when there are none, and closes them to others.
void PrepareMailSettings();

// Fills the places of a mail's text, also with what the system knows itself, which is added to the values. 0 or -1.
int MailTemplateConvert(std::string *subject, std::string *body, PTLIBSZHASH *values, const char *language);
