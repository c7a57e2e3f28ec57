/*
 * Creates, changes, deletes and reads back connections, each spread over a file for the dialling
 * scripts, an options file for pppd, a section of the index and a line in the secrets files. A
 * change goes through IsValid, then Write composes the new texts from the present ones and
 * replaces them together. This happens under the lock of the journal, which is taken before the
 * present state is read. Reading takes the reverse way, from the same files into one structure.
 * ModifyConfig stands apart and edits a line of a file that its caller names.
 */
#include "common/common.h"

#include <tebosdk/steps/pppoe.h>

#include <arpa/inet.h>

#include "common/config_text.h"
#include "common/lines.h"
#include "pppoe/pppoe_internal.h"

namespace {

constexpr char kIpv6On[] = "+ipv6 ipv6cp-use-persistent", kIpv6Off[] = "-ipv6";
constexpr char kFileOption[] = "file ";

// Empty text, text that is no number, zero and negative numbers all give the other value.
int PositiveOr(const char *text, int other) {
  const int number = ParseNumber(text).value_or(0);
  return number > 0 ? number : other;
}

bool IsIpv4(const char *text) {
  in_addr address;
  return inet_pton(AF_INET, text, &address) == 1;
}

// The files are read by shells, and by pppd: each field has to be what it is for, and no more.
bool IsNumberOrEmpty(const char *text) { return strspn(text, "0123456789") == strlen(text); }
// Within double quotes a shell still acts on these characters, and a control character could end
// the line. The cast keeps bytes above 127 from looking negative, and so like control characters,
// where char is signed.
bool IsPlain(const char *text) {
  return std::none_of(text, text + strlen(text),
                      [](char each) { return static_cast<unsigned char>(each) < ' ' || strchr("\"$`\\", each); });
}
// One word of the dialler's command, which pppd gives to another shell.
bool IsPlainWord(const char *text) {
  // # and ~ mean something to a shell only at the start of a word, so they are refused just there.
  // An empty text passes.
  return IsPlain(text) && !strpbrk(text, " &|;<>()'*?[]{}") && *text != '#' && *text != '~';
}
// A line break in one of these fields would begin a line of its own in the secrets files or the
// index.
bool IsOneLine(const char *text) { return !strpbrk(text, "\r\n"); }

// IsText comes first, since the checks after it read each field up to its ending zero.
bool IsValid(const TEBO_PPPOE_CONF &conf) {
  const auto areTexts = [](const auto &...fields) { return (IsText(fields) && ...); };
  if (!areTexts(conf.portId, conf.profile, conf.interface, conf.user, conf.password, conf.dns, conf.mtu, conf.mru,
                conf.serviceName, conf.acName, conf.lcpInterval, conf.lcpFailure, conf.connectTimeout, conf.pppdExtra,
                conf.localAddress, conf.netmask, conf.gateway, conf.idle))
    return false;
  for (const char *number : {conf.mtu, conf.mru, conf.lcpInterval, conf.lcpFailure, conf.connectTimeout, conf.idle})
    if (!IsNumberOrEmpty(number)) return false;
  // The extra options may hold blanks, as they are several words; the two names may not.
  if (!IsPlainWord(conf.serviceName) || !IsPlainWord(conf.acName) || !IsPlain(conf.pppdExtra)) return false;
  for (const char *text : {conf.user, conf.password, conf.portId, conf.profile})
    if (!IsOneLine(text)) return false;
  // An empty interface or name server is allowed and means that none was given.
  if (*conf.interface && !IsInterfaceName(conf.interface)) return false;
  if (*conf.dns && !IsIpv4(conf.dns)) return false;
  // A static connection needs all three addresses; otherwise they aren't checked here and
  // OptionsText doesn't write them.
  return !conf.isStatic || (IsIpv4(conf.localAddress) && IsIpv4(conf.gateway) && IsIpv4(conf.netmask));
}

std::string Quoted(const char *text) { return Format("\"%s\"", text); }

std::string ConfigText(const std::string &old, const TEBO_PPPOE_CONF &conf) {
  // An interval of 10 gives a PPPOE_TIMEOUT of 40; an empty or zero one counts as 6 and gives 24.
  const int interval = PositiveOr(conf.lcpInterval, 6);
  // The script passes the name on word by word; a longer one stands among pppd's options.
  std::string_view user = conf.user;
  // For the user "anna home" USER becomes 'anna', while OptionsText writes the whole name. Without
  // a blank the search gives npos, and the name stays whole.
  user = user.substr(0, user.find_first_of(" \t"));
  // The file option stands last in PPPD_EXTRA, where TEBOPPPoEConfigGet finds it and cuts it off
  // again. A given name server turns PEERDNS off; an idle limit turns RETRY_ON_FAILURE off.
  return WithKeys(old,
                  {{"ETH", conf.interface},
                   {"MTU", conf.mtu},
                   {"MRU", conf.mru},
                   {"SERVICENAME", Quoted(conf.serviceName)},
                   {"ACNAME", Quoted(conf.acName)},
                   {"LCP_INTERVAL", std::to_string(interval)},
                   {"LCP_FAILURE", std::to_string(PositiveOr(conf.lcpFailure, 10))},
                   {"PPPOE_TIMEOUT", std::to_string(interval * 4)},
                   {"CONNECT_TIMEOUT", std::to_string(PositiveOr(conf.connectTimeout, 180))},
                   {"PPPD_EXTRA", Format("\"%s %s%s\"", conf.pppdExtra, kFileOption, PppoeOptions(conf.id).c_str())},
                   {"DEFAULTROUTE", conf.defaultRoute ? "yes" : "no"},
                   {"PEERDNS", *conf.dns ? "no" : "yes"},
                   {"DNSTYPE", *conf.dns ? "SPECIFY" : "SERVER"},
                   {"DNS1", conf.dns},
                   {"USER", QuoteForShell(user)},
                   {"RETRY_ON_FAILURE", PositiveOr(conf.idle, 0) ? "no" : "yes"}},
                  {});
}

// A line of pppd's options that this system sets; others stay.
bool IsOwnOption(std::string_view line) {
  const auto words = Split(line);
  if (words.empty()) return false;
  for (const char *own : {"+ipv6", "-ipv6", "noip", "netmask", "idle", "ipparam", "user"})
    if (words[0] == own) return true;
  return words.size() == 1 && isdigit(static_cast<unsigned char>(words[0][0])) &&
         words[0].find(':') != std::string_view::npos;
}

// Own lines are dropped first and written anew at the end, so saving twice doesn't pile them up,
// and an option that was switched off disappears.
std::string OptionsText(const std::string &old, const TEBO_PPPOE_CONF &conf) {
  std::string text;
  for (const std::string_view line : Split(std::string_view(old), "\n"))
    if (!IsOwnOption(line)) text.append(line).append("\n");
  text.append(conf.ipv6 ? kIpv6On : kIpv6Off).append("\n");
  if (!conf.ipv4) text += "noip\n";
  if (conf.isStatic) text += Format("%s:%s\nnetmask %s\n", conf.localAddress, conf.gateway, conf.netmask);
  if (PositiveOr(conf.idle, 0)) text += Format("idle %s\n", conf.idle);
  // A name with blanks needs double quotes to stay one word for pppd, and within them quotes and
  // backslashes need a backslash. PppoeUser takes both off again.
  if (strpbrk(conf.user, " \t")) {
    std::string escaped;
    for (const char *at = conf.user; *at; at++) escaped.append(strchr("\"\\", *at) ? "\\" : "").append(1, *at);
    text += Format("user \"%s\"\n", escaped.c_str());
  }
  // pppd hands ipparam on to its ip-up and ip-down scripts, which can tell the connection by it.
  return text + Format("ipparam %d\n", conf.id);
}

// When the port leads to no interface, the one already in the structure stays.
void TakeInterface(TEBO_PPPOE_CONF *conf) {
  const std::string interface = InterfaceOfPort(conf->portId);
  if (!interface.empty()) CopyText(conf->interface, sizeof conf->interface, interface);
}

// The index with another section of a connection, or without it.
std::string IndexText(std::string_view old, int id, const std::string &section) {
  // Each heading decides whether the lines after it belong to the connection; those that do are
  // left out. The new section goes where the old one began, or to the end if there was none. A
  // second section with the same number is dropped, and an empty new section removes the
  // connection.
  const std::string head = Format("[%d]", id);
  std::string text;
  bool isOwn = false, isPlaced = false;
  for (const std::string_view line : Split(old, "\n")) {
    if (Trim(line).starts_with('[')) {
      isOwn = Trim(line) == head;
      if (isOwn && !isPlaced) text += section, isPlaced = true;
    }
    if (!isOwn) text.append(line).append("\n");
  }
  return isPlaced ? text : text + section;
}

// A connection's files, its section and its account change together. The files are composed from those of the connection,
// or of the system; without a configuration the connection goes. 0 or -1.
int Write(int id, const TEBO_PPPOE_CONF *conf, bool isNew, const AccountTexts &accounts, Place caller = Here()) {
  // The accounts couldn't be composed, so nothing is touched.
  if (!accounts) return -1;
  std::vector<NewText> texts = *accounts;
  const auto read = [&](const std::string &path, bool mayBeAbsent) {
    auto text = ReadFile(path);
    if (!text && mayBeAbsent && errno == ENOENT) text = "";
    if (!text) FAIL_AT(caller, kErrOpen, "Failed to open %s, errno=%m", path.c_str());
    return text;
  };
  // The index may be absent, as before the first connection; the files of a connection, or the
  // defaults for a new one, may not.
  const auto index = read(kPppoeIndex, true);
  if (!index) return -1;
  std::string section;
  if (conf) {
    // A new connection begins with the system's defaults, a changed one with its own files, so
    // options that aren't set here outlast a change.
    const auto config = read(isNew ? "/etc.defaults/ppp/pppoe.conf" : PppoeConfig(id), false),
               options = read(isNew ? "/etc.defaults/ppp/options" : PppoeOptions(id), false);
    if (!config || !options) return -1;
    texts.push_back({PppoeConfig(id), ConfigText(*config, *conf), 0600});
    texts.push_back({PppoeOptions(id), OptionsText(*options, *conf), 0600});
    // A change without a port keeps the stored one; a new connection takes what it was given, even
    // if empty.
    const std::string port = *conf->portId || isNew ? conf->portId : PppoeIndexValue(id, "port_id");
    // A new connection is disabled until TEBOPPPoEEnable; a change carries the present setting
    // over, because the whole section is written anew.
    section = Format("[%d]\n\tpppoe_enable=%s\n\tport_id=%s\n\tprofile=%s\n", id,
                     isNew ? "no" : PppoeIndexValue(id, "pppoe_enable").c_str(), port.c_str(), conf->profile);
  }
  // For a deletion the section is still empty here, which takes it out of the index.
  texts.push_back({kPppoeIndex, IndexText(*index, id, section), 0644});
  for (const NewText &account : *accounts) chmod(account.path.c_str(), 0600);  // an older one may be open to others
  return ReplaceTogether(kPppoeJournal, texts, {}, caller);
}

void RemoveFiles(int id) {
  for (const std::string &path : {PppoeConfig(id), PppoeOptions(id)}) unlink(path.c_str());
}

// The size comes from the array itself, so this works for the structure's arrays but not for a
// pointer.
template <size_t size>
void Take(const std::string &config, const char *key, char (&text)[size]) {
  CopyText(text, size, KeyOf(config, key));
}

// What pppd's options say.
void ReadOptions(const std::string &options, TEBO_PPPOE_CONF *conf) {
  // IPv4 is on unless noip is found. The other fields count on the caller having zeroed the
  // structure.
  conf->ipv4 = 1;
  for (std::string_view line : Split(std::string_view(options), "\n")) {
    const auto words = Split(line);
    // Of the own options, user and ipparam are passed over below: the name comes from PppoeUser,
    // and the number is known already. -ipv6 needs no case either, since ipv6 is 0 from the start.
    if (words.empty() || !IsOwnOption(line)) continue;
    const std::string_view value = words.size() > 1 ? words[1] : "";
    if (words[0] == "+ipv6")
      conf->ipv6 = 1;
    else if (words[0] == "noip")
      conf->ipv4 = 0;
    else if (words[0] == "netmask")
      CopyText(conf->netmask, sizeof conf->netmask, value);
    else if (words[0] == "idle")
      CopyText(conf->idle, sizeof conf->idle, value);
    else if (words[0].find(':') != std::string_view::npos) {
      conf->isStatic = 1;
      CopyText(conf->localAddress, sizeof conf->localAddress, words[0].substr(0, words[0].find(':')));
      CopyText(conf->gateway, sizeof conf->gateway, words[0].substr(words[0].find(':') + 1));
    }
  }
}

}  // namespace

// The options come first, since a name with blanks is whole only there; USER then holds just its
// first word. A connection with neither gives an empty name.
std::string PppoeUser(int id) {
  const std::string options = ReadFile(PppoeOptions(id)).value_or("");
  for (std::string_view line : Split(std::string_view(options), "\n"))
    if (TakeWord(&line, false) == "user")
      if (auto user = TakeWord(&line, false)) return *user;
  const std::string config = ReadFile(PppoeConfig(id)).value_or("");
  for (std::string_view line : Split(std::string_view(config), "\n"))
    if (line.starts_with("USER=")) {
      line.remove_prefix(strlen("USER="));
      // This file is written for a shell, so the word is read by a shell's rules, unlike the one
      // in the options.
      return TakeWord(&line, true).value_or("");
    }
  return {};
}

// Gives the new connection's number, which is above 0, or -1. The number in the structure passed
// in is ignored.
int TEBOPPPoECreate(TEBO_PPPOE_CONF conf) {
  const AsRoot root;
  if (INVALID(!IsValid(conf))) return -1;
  // Held from before the numbers are read until the files are written; otherwise two callers could
  // pick the same number.
  const TogetherLock change(kPppoeJournal);
  const auto ids = change ? PppoeIds() : std::nullopt;
  if (!ids) return FAILED("Failed to generate PPPoE service ID\n");
  // Takes the smallest free number: with 1, 2 and 4 in use it is 3.
  for (conf.id = 1; std::find(ids->begin(), ids->end(), conf.id) != ids->end();) conf.id++;
  TakeInterface(&conf);
  if (Write(conf.id, &conf, true, WithPppoeAccount(conf.user, conf.password)) == 0) return conf.id;
  return FAILED_BY("Failed to set PPPoE config files\n");
}

int TEBOPPPoEDelete(int id) {
  const AsRoot root;
  const TogetherLock change(kPppoeJournal);
  if (!change || !HasPppoe(id)) return -1;
  // WithoutPppoeAccount looks the user up in the connection's own files, so they must still be
  // there at this point.
  if (Write(id, nullptr, false, WithoutPppoeAccount(id)) < 0)
    return FAILED("Failed to remove %s\n", PppoeConfig(id).c_str());
  RemoveFiles(id);  // without its section there is no such connection, whatever files are left
  return 0;
}

int TEBOPPPoEConfigGet(TEBO_PPPOE_CONF *conf, int id) {
  const AsRoot root;
  if (!conf || id < 0) return FAIL(kErrBadParameter, "Bad parameters");
  *conf = {};
  conf->id = id;
  const auto config = ReadFile(PppoeConfig(id)), options = ReadFile(PppoeOptions(id));
  // HasPppoe has logged the reason by now.
  if (!HasPppoe(id)) return -1;
  if (!config || !options) return FAIL(kErrRead, "Failed to get PPPoE config[%d]\n", id);
  CopyText(conf->portId, sizeof conf->portId, PppoeIndexValue(id, "port_id"));
  CopyText(conf->profile, sizeof conf->profile, PppoeIndexValue(id, "profile"));
  Take(*config, "ETH", conf->interface);
  Take(*config, "MTU", conf->mtu);
  Take(*config, "MRU", conf->mru);
  Take(*config, "SERVICENAME", conf->serviceName);
  Take(*config, "ACNAME", conf->acName);
  Take(*config, "LCP_INTERVAL", conf->lcpInterval);
  Take(*config, "LCP_FAILURE", conf->lcpFailure);
  Take(*config, "CONNECT_TIMEOUT", conf->connectTimeout);
  const std::string extra = KeyOf(*config, "PPPD_EXTRA"), file = kFileOption + PppoeOptions(id);
  // "noccp file /etc/ppp/options_3" gives "noccp". Without the file option rfind gives npos, and
  // the whole text is taken.
  CopyText(conf->pppdExtra, sizeof conf->pppdExtra, Trim(std::string_view(extra).substr(0, extra.rfind(file))));
  conf->defaultRoute = KeyOf(*config, "DEFAULTROUTE") == "yes";
  // A missing PEERDNS counts as manual too; DNS1 is read only then.
  conf->manualDns = KeyOf(*config, "PEERDNS") != "yes";
  if (conf->manualDns) Take(*config, "DNS1", conf->dns);
  ReadOptions(*options, conf);
  CopyText(conf->user, sizeof conf->user, PppoeUser(id));
  // The password itself isn't given out. TEBOPPPoEConfigSet keeps the stored one only for an empty
  // field, so who saves this structure again has to clear these stars first, as
  // TEBOPPPoEOnIfaceChangeEvent does.
  if (*conf->user) CopyText(conf->password, sizeof conf->password, "*******");
  return 0;
}

// Gives the number of connections and an array from calloc that the caller has to free. With no
// connections it gives 0 and a null pointer.
int TEBOPPPoEConfigGetAll(TEBO_PPPOE_CONF **confs) {
  const AsRoot root;
  if (INVALID(!confs)) return -1;
  *confs = nullptr;
  const auto ids = PppoeIds();
  if (!ids) return FAILED("Failed to get PPPoE service IDs.\n");
  if (ids->empty()) return 0;
  Heap<TEBO_PPPOE_CONF> all(static_cast<TEBO_PPPOE_CONF *>(calloc(ids->size(), sizeof(TEBO_PPPOE_CONF))));
  if (!all) return FAIL(kErrNoMemory, "Failed to allocate memory.\n");
  // One connection that can't be read fails the whole call; the array is then freed and *confs
  // stays null.
  for (size_t i = 0; i < ids->size(); i++)
    if (TEBOPPPoEConfigGet(all.get() + i, (*ids)[i]) < 0) return -1;
  *confs = all.release();
  return static_cast<int>(ids->size());
}

int TEBOPPPoEConfigSet(TEBO_PPPOE_CONF conf) {
  const AsRoot root;
  const TogetherLock change(kPppoeJournal);
  if (!change || !HasPppoe(conf.id) || INVALID(!IsValid(conf))) return -1;
  // Without a port the stored ETH stays, whatever interface the caller gave. With one, the port's
  // present interface goes before the caller's.
  if (!*conf.portId)
    CopyText(conf.interface, sizeof conf.interface, KeyOf(ReadFile(PppoeConfig(conf.id)).value_or(""), "ETH"));
  else
    TakeInterface(&conf);
  // Compares with the old user and password, so it has to run before Write replaces the files that
  // hold them.
  const auto accounts = WithPppoeAccountOf(conf.id, conf.user, conf.password);
  return Write(conf.id, &conf, false, accounts) < 0 ? FAILED("Failed to set PPPoE config files.\n") : 0;
}

// Replaces a matching line, or adds the line when the count of replaced ones is 0. It takes no
// lock of the journal.
int ModifyConfig(const char *path, const char *match, const char *line) {
  const AsRoot root;
  if (INVALID(!path || !match || !line)) return -1;
  const int count = TLIBCFileSetLine(path, match, line, 1);
  if (count < 0) return FAILED("Failed to set line [%s]", line);
  return count > 0 || TLIBCFileAddLine(path, line, 0x200) >= 0 ? 0 : FAILED("Failed to add line [%s]", line);
}
