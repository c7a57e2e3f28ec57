// What the operations on the push service share.
#pragma once

#include <tebosdk/pushservice.h>

#include "common/settings.h"

inline constexpr char kSbTokenKey[] = "pushservice_sbtoken", kSbSerialKey[] = "pushservice_sbserial";
inline constexpr char kSbInfoFlag[] = "pushservice_sb_info_updated";  // whether the server has the appliance's facts

// A parameter of a request. Without a value the request fails, and the log says why.
struct QpdParameter {
  const char *name;
  std::optional<std::string> value;
  const char *missing;
};
using QpdParameters = std::vector<QpdParameter>;

// Posts the parameters to a page; 0 with the reply's first line, or -1.
int SendQpdParameters(const char *page, const QpdParameters &parameters, char *reply, size_t size,
                      PTLIBSZHASH *files = nullptr, Place caller = Here());

inline bool IsConfirmed(const char *reply) { return strstr(reply, "\"success\":true"); }
// Whether the server no longer knows the token that a request had. It then goes, unless another process has replaced it
// meanwhile: the next request gets a new one.
bool DropRefusedToken(const char *reply, const std::optional<std::string> &token);

// Values of parameters; nothing when they can't be had.
std::optional<std::string> SbHostName();
std::optional<std::string> SbToken(std::string *serial = nullptr);
std::string SbLanguage();
inline std::optional<std::string> SbVersion() { return KeyValue("/etc.defaults/VERSION", "buildnumber"); }
