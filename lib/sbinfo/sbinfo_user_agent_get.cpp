#include "common/common.h"

#include <tebosdk/sbinfo.h>

int TLIBSbinfoUserAgentGet(const char *client, char *text, size_t size) {
  const AsRoot root;
  if (!client || !*client) return RECORD(kErrBadParameter);
  constexpr char kVersion[] = "/etc.defaults/VERSION";
  std::string model, build, major, minor, update;
  const std::pair<const char *, std::string *> values[] = {{"unique", &model},
                                                           {"buildnumber", &build},
                                                           {"majorversion", &major},
                                                           {"minorversion", &minor},
                                                           {"smallfixnumber", &update}};
  for (const auto &[key, value] : values) {
    char buffer[128];
    if (TLIBCFileGetKeyValue(value == &model ? kDefaults : kVersion, key, buffer, sizeof buffer, 0) < 0)
      return FAILED_BY("Get %s Fail", key);
    *value = buffer;
  }
  std::string agent = model + " PXM" + major + "." + minor + "-" + build;
  if (!update.empty() && update != "0") agent += " Update " + update;
  agent.append(" (").append(client).append(")");
  if (!text || size <= agent.size()) return RECORD(kErrFailure);
  CopyText(text, size, agent);
  return 0;
}
