/*
 * Asks the server for an sb token by sending what identifies this device: model, version, serial
 * number, MAC address and API key. The helpers turn each failure into an empty optional, which
 * goes into the list beside its error message. The token is not taken out of the answer here; the
 * caller finds it in the reply. When the service doesn't know the key, a new one is registered but
 * the call still fails, so the caller has to call again.
 */
#include "common/common.h"

#include <tebosdk/sbinfo.h>

#include "common/time_limit.h"
#include "pushservice/pushservice_internal.h"

namespace {

// The first line that the cloud service's tool gives, with its end; the service expects it so.
std::optional<std::string> ApiKey(const char *action) {
  const ToolOutput tool =
      RunForOutputAndErrors(WithinSeconds(60, {"/usr/tebo/sbin/tebocloudserviceauth", "-a", action, "-f"}));
  const size_t start = tool.text.find_first_not_of('\n');
  if (tool.status != 0 || start == std::string::npos) return std::nullopt;
  // For "\n\nabc\nxyz\n" the start is 2 and the next line end is at 5, so 5 - 2 + 1 = 4 characters
  // are taken: "abc\n".
  return tool.text.substr(start, tool.text.find('\n', start) - start + 1);
}

std::optional<std::string> MacAddress() {
  // Six pairs of digits, five separators and the closing zero make 18.
  char mac[18];
  if (TLIBCloudServiceGetMac(mac, sizeof mac) < 0) return std::nullopt;
  return mac;
}

std::optional<std::string> Serial() {
  char serial[36];
  if (TEBOPushserviceGetSbSerial(serial, sizeof serial) < 0) return std::nullopt;
  return serial;
}

}  // namespace

int TEBOPushserviceUpdateSbToken(char *reply, size_t size) {
  const AsRoot root;
  if (INVALID(!reply || size == 0)) return -1;
  // Building this list already runs the tool for the key, so the call may wait for that before
  // anything is sent.
  const QpdParameters parameters = {{"action", "update_sb_token", ""},
                                    {"model", KeyValue(kDefaults, "unique"), "Cant get model name"},
                                    {"sb_version", SbVersion(), "Cant get build version"},
                                    {"sb_sn", Serial(), "Cant set serial number"},
                                    {"hostname", SbHostName(), "TEBOLnxGetHostname failed."},
                                    {"api_key", ApiKey("get"), "Can't set api key"},
                                    {"mac_address", MacAddress(), "Can't set MAC address"},
                                    {"product_name", KeyValue(kDefaults, "upnpmodelname"), "Can't set product name"},
                                    {"lan", SbLanguage(), ""}};
  if (SendQpdParameters("register.php", parameters, reply, size) < 0) return -1;
  if (IsConfirmed(reply)) return 0;
  if (!strstr(reply, "\"message\":\"ERR_NOTFOUND\""))
    return FAIL(kErrMalformed, "Failed to get sb token, response: %s", reply);
  // Its result is not looked at, since this call fails either way; kErrNotFound tells the caller
  // this case from other refusals.
  ApiKey("register");  // the next request has the new one
  return FAIL(kErrNotFound, "Api key is not found in service, re-registering ...");
}
