#include "common/common.h"

#include "common/alerts/mail_texts.h"
#include "common/alerts/system_values.h"
#include "common/time_limit.h"
#include "mail/mail_internal.h"

namespace {

std::string SettingOr(const char *key, const char *otherwise) { return KeyValue(kSettings, key).value_or(otherwise); }

// How the appliance is reached from outside.
void AddExternalSites(const std::string &adminPort, AddressList *sites) {
  const std::string host = SettingOr("external_host_ip", ""), port = SettingOr("external_port_pxm_http", "");
  const bool hasNames = SettingOr("ddns_update", "") == "yes";
  if (!host.empty() && (!port.empty() || !hasNames)) return sites->AddSite(host, port.empty() ? adminPort : port);
  if (!hasNames) return;
  const ToolOutput names = RunForOutput(WithinSeconds(5, {"/usr/tebo/sbin/teboddnsinfo", "--get-hostname"}));
  for (const std::string_view name : Split(std::string_view(names.text).substr(0, names.text.find('\n'))))
    sites->AddSite(std::string(name), adminPort);
}

// What every text may name. The caller's values come first.
int AddOwnValues(PTLIBSZHASH *values) {
  const std::string adminPort = SettingOr("admin_port", "8000");
  OwnAddresses addresses(adminPort);
  AddExternalSites(adminPort, &addresses.sites);
  const auto own = SystemValues(addresses);
  if (!own) return -1;
  for (const auto &[place, value] : *own)
    if (!TLIBCSzHashGetValue(*values, place) && TLIBCSzHashSetValue(values, place, value.c_str()) < 0)
      return FAILED_BY("Failed to set %s", place);
  return 0;
}

// The file with the strings of the system or of a package; nothing when there is no such package.
std::optional<std::string> StringsFile(const std::string &app, const std::string &language) {
  if (app == "pxm") return kSystemTexts + language + "/strings";
  const std::string package = "/var/packages/" + app, info = package + "/INFO";
  if (app.empty() || app.find('/') != std::string::npos || access(info.c_str(), F_OK) != 0) return std::nullopt;
  const auto folder = KeyValue(info.c_str(), "pxmuidir");
  if (!folder) return LOG(LOG_ERR, "Cannot read pxmuidir settings in the file:%s", info.c_str()), std::nullopt;
  return package + "/target/" + *folder + "/texts/" + language + "/strings";
}

// The string that a value such as "pxm:volume:crashed" names.
std::optional<std::string> NamedString(const std::string &value, const std::string &language) {
  const size_t first = value.find(':'), second = first == std::string::npos ? first : value.find(':', first + 1);
  if (second == std::string::npos) return std::nullopt;
  const std::string section = value.substr(first + 1, second - first - 1);
  const std::string key = value.substr(second + 1, value.find(':', second + 1) - second - 1);
  const auto file = StringsFile(value.substr(0, first), language);
  char text[512] = "";
  const KeepRecord keep;
  if (!file || TLIBCFileGetSectionValue(file->c_str(), section.c_str(), key.c_str(), text, sizeof text) != 0 || !*text)
    return std::nullopt;
  return text;
}

}  // namespace

int TEBOMailConvertToL10NString(PTLIBSZHASH *values, const char *language) {
  const AsRoot root;
  if (INVALID(!values || !*values)) return -1;
  StringList places;
  if (!places || TLIBCSzHashEnumKey(*values, &places.get) < 0) return FAILED_BY("Failed to get param");
  int result = 0;
  for (const char *place : places) {
    const char *value = TLIBCSzHashGetValue(*values, place);
    auto text = value ? NamedString(value, MailLanguage(language ? language : "")) : std::nullopt;
    if (value && !text) text = NamedString(value, "enu");
    if (text && TLIBCSzHashSetValue(values, place, text->c_str()) < 0)
      result = FAILED_BY("Failed to set value %s %s", place, text->c_str());
  }
  return result;
}

int MailTemplateConvert(std::string *subject, std::string *body, PTLIBSZHASH *values, const char *language) {
  if (AddOwnValues(values) < 0) return -1;
  TEBOMailConvertToL10NString(values, language);  // a value that can't be translated stays
  *subject = OneLine(FillPlaces(*subject, *values));
  *body = FillPlaces(*body, *values);
  return 0;
}
