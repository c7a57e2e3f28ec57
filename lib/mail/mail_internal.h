// What the operations on mails share.
#pragma once

#include <tebosdk/mail.h>

// Holds a password: only root reads it.
inline constexpr char kMailSettings[] = "/usr/tebo/etc/tebosmtp.conf";

// Makes the settings from the model's defaults when there are none, and closes them to others.
void PrepareMailSettings();
