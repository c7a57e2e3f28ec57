/*
 * Reads and writes the settings for blocking addresses automatically, and asks the teboautoblock
 * tool about single addresses. The table kSettingsOf ties each key of the settings file to a
 * member of the configuration, so reading and writing are both one loop over it. The functions for
 * an address run the tool through Ask and each read its exit status in their own way.
 */
#include "common/common.h"

#include <sys/socket.h>
#include <tebosdk/autoblock.h>
#include <tebosdk/net.h>

#include "common/interface_names.h"

namespace {

// most is the upper limit and also replaces values out of range; absent is used when the key is
// missing.
struct Setting {
  const char *key;
  int32_t TEBO_AUTOBLOCK_CONF::*value;
  int32_t most, absent;
};
// The keys are read and written exactly as spelled here, so a changed spelling would no longer
// find the stored value.
constexpr Setting kSettingsOf[] = {
    {"autoblock_attempts", &TEBO_AUTOBLOCK_CONF::attempts, 9999, 0},
    {"autoblock_attempt_min", &TEBO_AUTOBLOCK_CONF::minutes, 9999999, 0},
    {"autoblock_expriedday", &TEBO_AUTOBLOCK_CONF::days, 9999, 0},
    {"autoblock_size_notified", &TEBO_AUTOBLOCK_CONF::sizeNotified, 1, 0},
    {"autoblock_size_limit", &TEBO_AUTOBLOCK_CONF::sizeLimit, INT32_MAX, 0xA00000},
};

// Also that of a neighbour, as login services have it: "fe80::1%eth0".
bool IsAddress(std::string_view text) {
  const size_t zone = text.find('%');
  const int family = TEBONetGetAddrType(std::string(text.substr(0, zone)).c_str());
  return zone == std::string_view::npos ? family != 0 : family == AF_INET6 && IsInterfaceName(text.substr(zone + 1));
}

// The tool's exit status; negative when it could not be asked.
int Ask(const char *option, const char *address, Place caller = Here()) {
  // Only a text that reads as an address gets onto the tool's command line.
  if (!address || !IsAddress(address))
    return FAIL_AT(caller, kErrBadParameter, "%s is no address", address ? address : "");
  const int status = Run({"/usr/tebo/bin/teboautoblock", option, address}, caller);
  return status < 0 ? RECORD(kErrCommand) : status;
}

}  // namespace

int TEBOAutoBlockConfGet(TEBO_AUTOBLOCK_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf)) return -1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_SHARED, 5);
  if (!lock) return FAILED_BY("TLIBCFileLock() failed!! file=[%s]", kSettings);
  if (access(kSettings, R_OK) != 0) return FAIL(kErrOpen, "TLIBCFileGetKeys() failed!! szFile=[%s]", kSettings);
  for (const Setting &setting : kSettingsOf) {
    const auto text = KeyValue(kSettings, setting.key);
    const int32_t value = text ? atoi(text->c_str()) : setting.absent;
    // A value below 0 or above the limit becomes the limit: -1 or 20000 attempts are read as 9999.
    conf->*setting.value = value < 0 || value > setting.most ? setting.most : value;
  }
  return 0;
}

int TEBOAutoBlockConfSet(const TEBO_AUTOBLOCK_CONF *conf) {
  const AsRoot root;
  TEBO_AUTOBLOCK_CONF now;
  if (INVALID(!conf)) return -1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAILED_BY("TLIBCFileLock() failed!! file=[%s]", kSettings);
  if (TEBOAutoBlockConfGet(&now) < 0)
    return FAILED_BY("Fail to get original auto block configuration from %s", kSettings);
  StringHash changed;
  // Only settings that differ from what is read now are written, so a missing key stays missing
  // while its default is wanted.
  for (const Setting &setting : kSettingsOf)
    if (now.*setting.value != conf->*setting.value) changed.Set(setting.key, std::to_string(conf->*setting.value));
  if (TLIBCFileSetKeys(kSettings, changed.get, nullptr, "%s=\"%s\"\n") >= 0) return 0;
  return FAILED_BY("TLIBCFileSetKeys() failed!! szFile=[%s]", kSettings);
}

int TEBOAutoBlockFailLoginSet(const char *address) {
  const AsRoot root;
  // The tool's status does not matter here as long as it could be asked.
  return Ask("--attempt", address) < 0 ? -1 : 0;
}
int TEBOAutoBlockResetByIP(const char *address) {
  const AsRoot root;
  // Any positive status becomes 0, and only a failure to ask stays negative.
  return std::min(Ask("--reset", address), 0);
}
int TEBOAutoBlockIsDeniedIP(const char *address) {
  const AsRoot root;
  // Status 1 means denied. Any other, also a failure to ask, gives 0.
  return Ask("--deny", address) == 1;
}
int TLIBAutoBlockInWhiteList(const char *address) {
  const AsRoot root;
  // Here the tool says yes with status 0, the other way round from --deny.
  return Ask("--in-white-list", address) == 0;
}
