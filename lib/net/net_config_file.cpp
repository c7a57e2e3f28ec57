#include "common/common.h"

#include "net/net_internal.h"

static std::string_view KeyAt(std::string_view line) { return Trim(line.substr(0, line.find('='))); }

std::string WithKeys(std::string_view text, const ConfigKeys &set, const std::vector<std::string_view> &gone) {
  std::string result;
  for (const std::string_view line : Split(text, "\n")) {
    const std::string_view key = KeyAt(line);
    const auto isKey = [key](const auto &each) { return each.first == key; };
    if (std::find(gone.begin(), gone.end(), key) == gone.end() && std::none_of(set.begin(), set.end(), isKey))
      result.append(line).append("\n");
  }
  for (const auto &[key, value] : set) result.append(key).append("=").append(value).append("\n");
  return result;
}

std::string KeyOf(std::string_view text, std::string_view key) {
  for (const std::string_view line : Split(text, "\n")) {
    if (KeyAt(line) != key || line.find('=') == std::string_view::npos) continue;
    std::string_view value = Trim(line.substr(line.find('=') + 1));
    if (value.size() > 1 && value.starts_with('"') && value.ends_with('"')) value = value.substr(1, value.size() - 2);
    return std::string(value);
  }
  return {};
}

void RunNetworkScript(const char *action, const std::vector<std::string> &interfaces) {
  Arguments command = {"/etc/rc.network", action};
  command.insert(command.end(), interfaces.begin(), interfaces.end());
  Run(command);
}
