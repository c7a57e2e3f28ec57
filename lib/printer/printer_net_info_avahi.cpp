#include "common/common.h"

#include <strings.h>
#include <tebosdk/service.h>

#include "common/time_limit.h"
#include "common/tool_at.h"
#include "printer/printer_internal.h"

namespace {

// A service that was found: nine fields, whose names have no ";" in them, and its text, which may have some.
struct Announced {
  std::string_view type, address, port, text;
};
std::optional<Announced> ParseService(std::string_view line) {
  std::string_view fields[9];
  if (!line.starts_with('=')) return std::nullopt;
  for (std::string_view &field : fields) {
    const size_t end = line.find(';');
    if (end == std::string_view::npos) return std::nullopt;
    field = line.substr(0, end);
    line.remove_prefix(end + 1);
  }
  return Announced{fields[4], fields[7], fields[8], line};
}

// A printer's web page has the same port as its IPP. Types have names where the system knows them.
bool IsPrinter(std::string_view type) {
  constexpr std::string_view kTypes[] = {"_ipp._tcp", "_ipps._tcp", "_printer._tcp", "_pdl-datastream._tcp"};
  return type.ends_with("Printer") || type.find("bjnp") != std::string_view::npos ||
         std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

// The value of a key among quoted pairs, "usb_MFG=ACME" "usb_MDL=Laser 9"; empty when it is absent.
std::string ValueIn(std::string_view text, std::string_view key) {
  for (size_t quote; (quote = text.find('"')) != std::string_view::npos;) {
    text.remove_prefix(quote + 1);
    const std::string pair = TakeToQuote(&text);
    if (pair.size() > key.size() && pair[key.size()] == '=' && strncasecmp(pair.data(), key.data(), key.size()) == 0)
      return pair.substr(key.size() + 1);
  }
  return {};
}

void PrinterNetAvahiTxtParse(std::string_view text, NP_INFO *info) {
  const auto fill = [text](auto &field, std::string_view key) {
    const std::string value = ValueIn(text, key);
    if (!value.empty()) CopyText(field, sizeof field, value);
  };
  fill(info->brand, "usb_MFG");
  fill(info->model, "usb_MDL");
  if (*info->deviceId) return;
  if (!*info->brand || !*info->model) {
    for (auto *field : {&info->brand, &info->model}) CopyText(*field, sizeof *field, "Not Found");
    LOG(LOG_ERR, "Failed to make printer string ID. Info: %s", std::string(text).c_str());
  }
  const auto inField = [](std::string value) {  // which ends with a semicolon
    std::replace(value.begin(), value.end(), ';', ',');
    return value;
  };
  const std::string brand = inField(info->brand), model = inField(info->model),
                    commands = inField(ValueIn(text, "usb_CMD"));
  CopyText(info->deviceId, sizeof info->deviceId,
           Format("MFG:%s;CMD:%s;MDL:%s;CLS:PRINTER;DES:%s %s;", brand.c_str(), commands.c_str(), model.c_str(),
                  brand.c_str(), model.c_str()));
}

}  // namespace

int TEBOPrinterNetAvahiInfoGet(const char *ip, NP_INFO *info) {
  const AsRoot root;
  if (INVALID(!IsIPv4(ip) || !info)) return -1;
  if (!TLIBCBlProcessIsAlive("avahi-daemon")) TLIBServiceStart("avahi", 0);
  const ToolOutput output =
      RunForOutput(WithinSeconds(60, {ToolAt("/usr/tebo/sbin/avahi-browse", "/usr/bin/avahi-browse"), "-arpt"}));
  if (output.status < 0) return RECORD(kErrOpen);
  constexpr std::pair<const char *, const char *> kBackends[] = {
      {"8611", "bjnp"}, {"9100", "socket"}, {"515", "lpd"}, {"631", "ipp"}};  // the best first
  for (const auto &[port, backend] : kBackends) {
    std::optional<Announced> last;
    for (const std::string_view line : output.Lines())
      if (const auto service = ParseService(line);
          service && service->address == ip && service->port == port && IsPrinter(service->type))
        last = service;
    if (!last) continue;
    CopyText(info->backend, sizeof info->backend, backend);
    const std::string_view name = backend;
    if (name == "ipp" || name == "lpd")
      CopyText(info->remoteQueue, sizeof info->remoteQueue, ValueIn(last->text, "rp"));
    PrinterNetAvahiTxtParse(last->text, info);
    return 0;
  }
  return 1;
}
