#include "common/common.h"

#include <strings.h>

#include "base/change.h"
#include "common/numbers.h"
#include "common/run_with_input.h"
#include "common/time_limit.h"
#include "common/tool_at.h"
#include "printer/printer_internal.h"

namespace {

constexpr std::string_view kUsbUri = "usb:/dev/usb/";
constexpr int kAnswerSeconds = 30, kTimedOut = 124;  // what WithinSeconds gives then, or more

std::string Decoded(std::string_view uri) {
  std::string text;
  while (!uri.empty()) {
    const auto letter = uri[0] == '%' && uri.size() > 2 ? ParseNumber<unsigned>(uri.substr(1, 2), 16) : std::nullopt;
    text += letter ? static_cast<char>(*letter) : uri[0];
    uri.remove_prefix(letter ? 3 : 1);
  }
  return text;
}

// Letters that mean something in a URI, or nothing, are written as numbers.
std::string Encoded(std::string uri, std::string_view text, std::string_view kept) {
  for (const char letter : text) {
    const auto code = static_cast<unsigned char>(letter);
    const bool isPlain = isalnum(code) || std::string_view("-._~/:").find(letter) != std::string_view::npos;
    if (isPlain || kept.find(letter) != std::string_view::npos)
      uri += letter;
    else
      uri += Format("%%%02X", code);
  }
  return uri;
}

// CUPS ends when it loses the queue while it asks, so the file that a killed process has left counts for some minutes.
bool IsAsking(const std::string &queue) {
  constexpr time_t kLongest = 300;
  struct stat note;
  return stat(("/run/" + queue).c_str(), &note) == 0 && time(nullptr) - note.st_mtime < kLongest;
}

void Forget(const std::string &queue, Place caller) {
  const AsRoot root;
  if (TellCups({CupsTool("lpadmin"), "-x", queue}, 60, caller) == 0) TellSambaOfPrinters();
}

}  // namespace

std::string UsbQueueUri(std::string_view printerId) { return Encoded(std::string(kUsbUri), printerId, ""); }
std::string NetQueueUri(const NP_CONF &conf) {  // the queue on the printer may be encoded already
  return Encoded(Format("%s://%s/", conf.backend, conf.address), conf.remoteQueue, "%?&=+,;@");
}

std::string_view CupsQueue::Host() const {
  const std::string_view text = uri;
  const size_t scheme = text.find("://");
  if (scheme == std::string_view::npos || text.starts_with("usb:")) return {};
  return text.substr(scheme + 3, text.find_first_of(":/?", scheme + 3) - scheme - 3);
}

std::string CupsQueue::PrinterId() const {
  if (uri.starts_with(kUsbUri)) return Decoded(std::string_view(uri).substr(kUsbUri.size()));
  const std::string host(Host());
  return host.empty() ? host : host + "-" + name;
}

std::string CupsTool(const char *name) {
  return ToolAt(Format("/usr/bin/%s", name).c_str(), Format("/usr/sbin/%s", name).c_str());
}

int TellCups(const Arguments &command, int seconds, Place caller) {
  return Run(WithinSeconds(seconds, command), caller);
}
ToolOutput AskCups(const Arguments &command, Place caller) {
  return RunForOutputAndErrors(WithinSeconds(kAnswerSeconds, command), caller);
}

int StartCups(Place caller) {
  constexpr char kScript[] = "/usr/tebo/etc/rc.d/S55cupsd.sh";
  const ChangeLock starting(kScript, 60);  // a second daemon would start beside the first one
  if (TLIBCIsProcAlive("/cupsd") || Run({kScript, "start"}, caller) >= 0) return 0;
  return FAIL_AT(caller, kErrCommand, "start cups daemon error");
}

std::optional<std::vector<CupsQueue>> CupsQueues(Place caller) {
  for (int tries = 10;; Pause(1'000'000)) {
    const ToolOutput output = AskCups({CupsTool("lpstat"), "-v"}, caller);
    if (output.status == 0 || output.text.find("No destinations added") != std::string::npos) {
      std::vector<CupsQueue> queues;
      for (std::string_view line : output.Lines()) {
        constexpr std::string_view kStart = "device for ";
        const size_t colon = line.find(": ");
        if (!line.starts_with(kStart) || colon == std::string_view::npos) continue;
        const std::string name(line.substr(kStart.size(), colon - kStart.size()));
        if (!NumberAfter(kAskingQueue, name))
          queues.push_back({name, std::string(Trim(line.substr(colon + 2)))});
        else if (!IsAsking(name))
          Forget(name, caller);
      }
      return queues;
    }
    if (output.status < 0 || output.status >= kTimedOut || --tries == 0)
      return FAIL_AT(caller, kErrCommand, "CUPS doesn't answer");
  }
}

// For CUPS "Office" is "office".
const CupsQueue *FindQueue(const std::vector<CupsQueue> &queues, const std::string &name) {
  for (const CupsQueue &queue : queues)
    if (strcasecmp(queue.name.c_str(), name.c_str()) == 0) return &queue;
  return nullptr;
}
