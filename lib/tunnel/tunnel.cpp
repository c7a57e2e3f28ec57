#include "common/common.h"

#include <tebosdk/crypt.h>
#include <tebosdk/net.h>
#include <tebosdk/service.h>
#include <tebosdk/servicecfg.h>
#include <tebosdk/tunnel.h>

#include "common/lines.h"
#include "common/turn.h"

namespace {

constexpr char kConfig[] = "/etc/sysconfig/network-scripts/ifcfg-tun", kPassword[] = "/usr/tebo/etc/.tunnel_passwd",
               kClientConfig[] = "/usr/tebo/gogoc/bin/gogoc.conf", kClient[] = "/usr/tebo/gogoc/bin/gogoc";
constexpr size_t kPasswordFile = 64;

// The file is filled up with zeros. A byte of the cipher may be one, too: the last other byte is the end.
void ReadPassword(TEBO_TUNNEL_CONF *conf) {
  std::string stored = ReadFile(kPassword).value_or("");
  stored.resize(stored.find_last_not_of('\0') + 1);
  char plain[kPasswordFile] = "";
  unsigned int size = sizeof plain;
  if (stored.empty() || stored.size() > sizeof conf->password ||
      TEBOBufCrypt(stored.data(), static_cast<int>(stored.size()), plain, &size) < 0)
    return;
  CopyText(conf->password, sizeof conf->password, std::string_view(plain, strnlen(plain, size)));
}

int WritePassword(const char *password) {
  char enciphered[kPasswordFile] = "";
  unsigned int size = sizeof enciphered;
  // With the final zero, so that the end can be told whatever the cipher makes of the last letter.
  if (TEBOBufCrypt(password, static_cast<int>(strlen(password)) + 1, enciphered, &size) < 0)
    return FAILED("failed to set passwd");
  const int code = ReplaceFile(kPassword, {enciphered, sizeof enciphered}, 0600, Links::kReplace);
  return code ? FAIL(code, "failed to save tunnel password") : 0;
}

bool ReadSettings(TEBO_TUNNEL_CONF *conf) {
  *conf = {};
  char login[32];
  if (TLIBCFileGetKeyValue(kConfig, "SERVER", conf->server, sizeof conf->server, 0) < 0 ||
      TLIBCFileGetKeyValue(kConfig, "LOGIN", login, sizeof login, 0) < 0)
    return *conf = {}, false;
  conf->anonymous = !*login || strcasecmp(login, "anonymous") == 0;
  if (conf->anonymous) return true;
  TLIBCFileGetKeyValue(kConfig, "USERID", conf->userId, sizeof conf->userId, 0);
  ReadPassword(conf);
  return true;
}

bool IsValid(const TEBO_TUNNEL_CONF &conf) {
  constexpr char kShell[] = "\r\n \t\"'$`\\;&|<>()";  // the scripts of the network read the file
  return IsText(conf.server) && IsText(conf.userId) && IsText(conf.password) && !strpbrk(conf.server, kShell) &&
         !strpbrk(conf.userId, kShell) && !strpbrk(conf.password, "\r\n");
}

std::string ClientConfig(const TEBO_TUNNEL_CONF &conf, bool isRestart) {
  std::string text =
      "host_type=host\nprefixlen=64\nif_prefix=\ndns_server=\ngogoc_dir=/usr/tebo/gogoc\nkeepalive=yes\n"
      "keepalive_interval=30\ntunnel_mode=v6udpv4\nif_tunnel_v6v4=sit1\nif_tunnel_v6udpv4=tun\nif_tunnel_v4v6=sit0\n"
      "client_v4=auto\nclient_v6=auto\ntemplate=linux\nproxy_client=no\nbroker_list=tsp-broker-list.txt\n"
      "last_server=tsp-last-server.txt\nalways_use_same_server=no\nlog_file=0\nlog_filename=gogoc.log\n"
      "log_rotation=yes\nlog_rotation_size=32\nlog_rotation_delete=no\nsyslog_facility=USER\n";
  text += Format("auto_retry_connect=%s\nretry_delay=%d\nretry_delay_max=%d\n", isRestart ? "no" : "yes",
                 isRestart ? 3 : 10, isRestart ? 5 : 30);
  return text + Format("server=%s\nauth_method=%s\nuserid=%s\npasswd=%s\n", conf.server,
                       conf.anonymous ? "anonymous" : "any", conf.anonymous ? "" : conf.userId,
                       conf.anonymous ? "" : conf.password);
}

// In a process of its own: the script may take longer than anybody waits.
[[noreturn]] void RunScript(int action, const TEBO_TUNNEL_CONF *conf) {
  constexpr const char *kActions[] = {"start", "stop", "restart"};
  bool isReady = action == TUNNEL_STOP;
  if (!isReady) {
    TEBO_TUNNEL_CONF stored;
    if (!conf && !ReadSettings(&stored)) LOG(LOG_ERR, "unable to get Tunnel config, file crashed or not set.");
    const std::string text = ClientConfig(conf ? *conf : stored, action == TUNNEL_RESTART);
    isReady = ReplaceFile(kClientConfig, text, 0600, Links::kReplace) == 0;
  }
  if (isReady)
    Run({"/usr/tebo/etc/rc.tun", kActions[action]});
  else
    LOG(LOG_ERR, "Failed to make tunnel config file.");
  if (action != TUNNEL_STOP) unlink(kClientConfig);  // the password stands in it
  _exit(0);
}

}  // namespace

int TEBOTunnelConfigGet(TEBO_TUNNEL_CONF *conf) {
  const AsRoot root;
  int runKey;
  if (INVALID(!conf) || TLIBServicecfgRunKeyGet("tebotunnel", &runKey) < 0 || !ReadSettings(conf)) return -1;
  if (runKey == TLIB_SERVICE_RUNKEY_ENABLE) return 1;
  return runKey == TLIB_SERVICE_RUNKEY_DISABLE ? 0 : -1;
}

int TEBOTunnelConfigSet(const TEBO_TUNNEL_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf || !IsValid(*conf))) return -1;
  TEBO_TUNNEL_CONF now;
  const Turn lock(kConfig, 30);  // of two accounts each keeps its own password
  if (!lock) return -1;
  if (access(kConfig, F_OK) != 0)
    now = {};  // the first time
  else if (!ReadSettings(&now))
    return FAILED("failed to get Tunnel Config");
  if (!conf->anonymous && strcmp(now.password, conf->password) != 0 && WritePassword(conf->password) < 0) return -1;
  StringHash keys;
  int changes = 0;
  const auto change = [&](bool isNew, const char *key, const char *value) {
    if (isNew) changes++, keys.Set(key, value);
  };
  change(access(kConfig, F_OK) != 0 || now.anonymous != conf->anonymous, "LOGIN",
         conf->anonymous ? "anonymous" : "login");
  change(*conf->server && strcmp(now.server, conf->server) != 0, "SERVER", conf->server);
  change(strcmp(now.userId, conf->userId) != 0, "USERID", conf->userId);
  if (changes == 0 || TLIBCFileSetKeys(kConfig, keys.get, nullptr, "%s=%s\n") >= 0) return 0;
  return FAILED("failed to write configs");
}

int TEBOTunnelExecute(int action, const TEBO_TUNNEL_CONF *conf) {
  const AsRoot root;
  if (INVALID(action < TUNNEL_START || action > TUNNEL_RESTART || (conf && !IsValid(*conf)))) return -1;
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child < 0) return RECORD(kErrFailure);
  if (child == 0) RunScript(action, conf);
  for (Deadline end(45); TLIBCProcAlive(child) == 1;)
    if (!end.Sleep()) {
      LOG(LOG_ERR, "connecting to tunnel broker timeout");
      break;
    }
  NET_V6_ADDR_INFO address;
  const bool isUp = TEBOLnxV6IPGet("tun", &address, 1) > 0;
  if (isUp && action == TUNNEL_STOP) return FAIL(kErrFailure, "gogoc still alive, failed to stop");
  if (!isUp && action != TUNNEL_START && TLIBCBlProcessIsAlive(kClient)) {
    TLIBCKill("gogoc", 0);
    unlink(kClientConfig);
    return FAIL(kErrFailure, "gogoc hangs, terminate it.");
  }
  const KeepRecord keep;
  if (TLIBServiceIsRunning("teborelayd") == 1) TLIBServiceReload("teborelayd");
  return 0;
}
