// What the operations on short messages share.
#pragma once

#include <tebosdk/sms.h>

#include "common/turn.h"

// The user's settings and providers; it holds a password, so only root reads it. The defaults are the system's providers.
inline constexpr char kSmsSettings[] = "/usr/tebo/etc/tebosms.conf";
inline constexpr char kSmsDefaults[] = "/usr/tebo/etc.defaults/tebosms.conf";
inline constexpr char kSmsSection[] = "tebosms";  // the others are a provider each
inline constexpr char kSmsServer[] = "server";    // its key for the provider in use
inline constexpr char kSmsLine[] = "\t%s=\"%s\"\n";

// Held from the reading of a section to its writing.
struct SmsLock : Turn {
  explicit SmsLock(Place caller = Here()) : Turn(kSmsSettings, 30, caller) {}
};

using SmsConf = Owned<TEBOSMS_CONF, TEBOSmsConfFree>;
using SmsProvider = Owned<TEBOSMS_PROVIDER, TEBOSmsProviderFree>;

// Whether a section has all these keys; recorded when not.
bool HasSmsKeys(const StringHash &section, std::initializer_list<const char *> keys, const char *file,
                Place caller = Here());

// Gives fields of a record copies of texts. False, recorded, when memory runs out.
bool CopySmsTexts(std::initializer_list<std::pair<char **, const char *>> texts, Place caller = Here());

bool HasSmsSection(const char *file, const char *name);

// Replaces a section of the settings, or adds it where there is none. A new name must be free. 0 or -1, recorded.
int WriteSmsSection(const char *oldName, const char *name, const StringHash &section);
