// The tools of Samba and Kerberos that ask domains and join them.
#pragma once

#include "common/common.h"
#include "common/run_with_input.h"
#include "common/time_limit.h"
#include "common/tool_at.h"

inline constexpr char kNet[] = "/usr/bin/net";
// What a join has found: the controller that is asked about passwords, all controllers, and the domain's short name.
inline constexpr char kControllerFile[] = "/usr/tebo/etc/private/pdc_ip",
                      kControllersFile[] = "/usr/tebo/etc/private/kdc_ip",
                      kWorkgroupFile[] = "/usr/tebo/etc/private/workgroup";
inline constexpr char kOperationState[] = "/var/log/winlock.state";  // how a join goes

// Whether tools take the text for an account's name: not for an option, whose success would be taken for a login's, and
// not for a name and its password, NAME%PASSWORD.
inline bool IsAccountForTools(std::string_view name) {
  return !name.empty() && name[0] != '-' && name.find_first_of("%\r\n") == std::string_view::npos;
}

// Runs net. A controller that takes connections and says nothing would hold it for ever: joining and leaving, which may try
// several, take minutes at most.
inline constexpr int kQuestionSeconds = 60, kJoinSeconds = 300;
inline ToolOutput AskNet(Arguments arguments, Place caller = Here()) {
  arguments.insert(arguments.begin(), kNet);
  return RunForOutput(WithinSeconds(kQuestionSeconds, arguments), caller);
}

// The same as an account of the domain: the arguments go on with "-U" and the name. Output and errors are one text.
inline ToolOutput RunNetAs(const char *user, const char *password, Arguments arguments, int seconds = kQuestionSeconds,
                           Place caller = Here()) {
  arguments.insert(arguments.begin(), kNet);
  arguments.insert(arguments.end(), {"-U", user});
  return RunWithVariable(WithinSeconds(seconds, arguments), std::string("PASSWD=") + password, caller);
}

// A fact in an answer of "Key: value" lines; empty when it isn't there.
inline std::string FactIn(std::string_view answer, std::string_view key) {
  for (const std::string_view line : Split(answer, "\n"))
    if (line.starts_with(key) && line.size() > key.size() && line[key.size()] == ':')
      return std::string(Trim(line.substr(key.size() + 1)));
  return "";
}

// The controllers in a list with commas, without their ports, which the tools don't understand. "*" stands for others that
// they find themselves.
inline std::vector<std::string> ControllersIn(std::string_view list) {
  std::vector<std::string> controllers;
  for (const std::string_view item : Split(list, ",")) {
    std::string address(Trim(item.substr(0, item.find(':'))));
    const auto isPart = [](unsigned char letter) { return isalnum(letter) || strchr("-_.", letter); };
    if (!address.empty() && address[0] != '-' && std::all_of(address.begin(), address.end(), isPart))
      controllers.push_back(std::move(address));
  }
  return controllers;
}
