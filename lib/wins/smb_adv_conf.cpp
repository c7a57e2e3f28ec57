// The administrator's advanced options of the Windows file service, which stand apart from the Samba configuration.
#include "common/common.h"

#include "common/turn.h"
#include "wins/wins_internal.h"

namespace {

constexpr char kOptions[] = "/usr/tebo/etc/smbinfo.conf";

// Ties a key to its field, so that TEBOSMBAdvConfGet reads the plain yes/no options in one loop.
// Writing doesn't use this table: a new flag also needs a pair in one of the two functions that
// fill the hash.
struct Flag {
  const char *key;
  int32_t SMB_ADV_CONF::*field;
};

// A missing key matches no text, and the comparison is exact: "Yes" is not "yes".
bool SMBAdvConfKeyIs(const StringHash &options, const char *key, std::string_view text) {
  const char *value = options[key];
  return value && value == text;
}

// Reads digits up to the first other character, so "3 x" gives 3. A missing key and text without a
// leading number both give 0.
int NumberOf(const StringHash &options, const char *key) {
  const char *value = options[key];
  return value ? static_cast<int>(strtol(value, nullptr, 10)) : 0;
}

constexpr Flag kFlags[] = {{"follow symlinks", &SMB_ADV_CONF::blFollowSymlinks},
                           {"wide links", &SMB_ADV_CONF::blWideLinks},
                           {"msdfs root", &SMB_ADV_CONF::blMsdfsRoot},
                           {"enable veto files", &SMB_ADV_CONF::blEnableVetoFiles},
                           {"server signing", &SMB_ADV_CONF::blServerSigning},
                           {"enable nt4 enum", &SMB_ADV_CONF::blEnableNt4Enum},
                           {"reset on zero vc", &SMB_ADV_CONF::blResetOnZeroVc},
                           {"advanced_domain_option", &SMB_ADV_CONF::blAdvancedDomainOption},
                           {"disable domain admins", &SMB_ADV_CONF::blDisableDomainAdmins},
                           {"disable shadow copy", &SMB_ADV_CONF::blDisableShadowCopy}};

using Pairs = std::vector<std::pair<const char *, std::string>>;

const char *YesNo(int32_t flag) { return flag ? "yes" : "no"; }

// Stops at the first pair that can't be set. Earlier pairs stay in the hash, but TEBOSMBAdvConfSet
// then returns before it writes the file.
int SetAll(StringHash &options, const Pairs &pairs) {
  for (const auto &[key, value] : pairs)
    if (!options.Set(key, value.c_str())) return RECORD(kErrCommand);
  return 0;
}

// The options chosen by SMB_ADV_FILE. One field may drive two keys: blWideLinks also sets "allow
// insecure widelinks", which isn't read back, and blDefaultMasks sets both masks.
int SMBAdvConfFileOptionsToHash(const SMB_ADV_CONF &conf, StringHash &options) {
  return SetAll(options, {{"follow symlinks", YesNo(conf.blFollowSymlinks)},
                          {"wide links", YesNo(conf.blWideLinks)},
                          {"allow insecure widelinks", YesNo(conf.blWideLinks)},
                          {"msdfs root", YesNo(conf.blMsdfsRoot)},
                          {"vfs objects", conf.blVfsDirsort ? "dirsort" : ""},
                          {"enable veto files", YesNo(conf.blEnableVetoFiles)},
                          {"reset on zero vc", YesNo(conf.blResetOnZeroVc)},
                          {"create mask", conf.blDefaultMasks ? "0744" : ""},
                          {"directory mask", conf.blDefaultMasks ? "0755" : ""},
                          {"disable shadow copy", YesNo(conf.blDisableShadowCopy)},
                          {"log level", std::to_string(conf.logLevel)},
                          {"veto files", TextIn(conf.szVetoFiles)}});
}

// The options chosen by SMB_ADV_DOMAIN. The interface names are split and checked first, so a
// negative answer from the check ends the call before a domain key is set.
int SMBAdvConfDomainOptionsToHash(const SMB_ADV_CONF &conf, StringHash &options) {
  std::string interfaces;
  if (*conf.szRegisterNic) {
    StringList names;
    if (!names || TLIBCStrSep(TextIn(conf.szRegisterNic).c_str(), ",", &names.get) < 0) return RECORD(kErrNoMemory);
    if (TEBOWinCheckValidNIC(names.get) < 0) return -1;
    // The text is empty only before the first name, so a comma goes before each later one: eth0
    // and eth1 become "eth0,eth1".
    for (const char *name : names) (interfaces.empty() ? interfaces : interfaces += ',') += name;
  }
  return SetAll(options, {{"enable nt4 enum", YesNo(conf.blEnableNt4Enum)},
                          {"server signing", YesNo(conf.blServerSigning)},
                          {"advanced_domain_option", YesNo(conf.blAdvancedDomainOption)},
                          {"disable domain admins", YesNo(conf.blDisableDomainAdmins)},
                          {"register nic", interfaces},
                          {"winbind expand groups", std::to_string(conf.winbindExpandGroups)}});
}

}  // namespace

int TEBOSMBAdvConfGet(SMB_ADV_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf)) return -1;
  *conf = {};
  StringHash options;
  if (!options) return RECORD(kErrNoMemory);
  const KeepRecord keep;
  // A section that is empty or can't be read is no error: the caller gets the zeroed structure and
  // 0.
  if (TLIBCFileGetSection(kOptions, "global", &options.get) < 1) return 0;
  // Only an exact "yes" sets a flag; any other text or a missing key clears it.
  for (const auto &[key, field] : kFlags) conf->*field = SMBAdvConfKeyIs(options, key, "yes");
  conf->blVfsDirsort = SMBAdvConfKeyIs(options, "vfs objects", "dirsort");
  // Both masks must have the values that are written for this flag. If just one was changed by
  // hand, the flag reads as 0.
  conf->blDefaultMasks =
      SMBAdvConfKeyIs(options, "directory mask", "0755") && SMBAdvConfKeyIs(options, "create mask", "0744");
  conf->logLevel = NumberOf(options, "log level");
  const int depth = NumberOf(options, "winbind expand groups");
  // Depths outside 1 to 99 become 1: 99 stays, 100 gives 1, and so does the 0 of a missing key.
  conf->winbindExpandGroups = depth >= 1 && depth <= 99 ? depth : 1;
  if (const char *files = options["veto files"]) CopyText(conf->szVetoFiles, sizeof conf->szVetoFiles, files);
  if (const char *names = options["register nic"]) CopyText(conf->szRegisterNic, sizeof conf->szRegisterNic, names);
  return 0;
}

// Reads the whole section, replaces the keys of the chosen groups in memory and writes everything
// back, so that the other keys return with the values they had.
int TEBOSMBAdvConfSet(SMB_ADV_CONF conf, int what) {
  const AsRoot root;
  // A missing file is refused, not created.
  if (access(kOptions, F_OK) != 0) return RECORD(kErrVanished);
  // what is a set of bits: either group alone or both together.
  if (INVALID(what < SMB_ADV_FILE || what > (SMB_ADV_FILE | SMB_ADV_DOMAIN))) return -1;
  // Taken before the file is read and held until it is written, so that two callers who take this
  // lock can't overwrite each other's changes with old values.
  const Turn lock(kOptions, 10);
  if (!lock) return -1;
  StringHash options;
  if (!options) return RECORD(kErrNoMemory);
  if (TLIBCFileGetSection(kOptions, "global", &options.get) < 0) return FAILED_BY("Failed to read %s", kOptions);
  // Both groups are prepared before the file is touched, so a failure in either leaves it as it
  // was.
  if ((what & SMB_ADV_DOMAIN && SMBAdvConfDomainOptionsToHash(conf, options) < 0) ||
      (what & SMB_ADV_FILE && SMBAdvConfFileOptionsToHash(conf, options) < 0))
    return -1;
  constexpr char kFormat[] = "    %s=%s\n";
  int set = TLIBCFileSetSection(kOptions, "global", nullptr, options.get, kFormat);
  // A 0 leads to adding the section instead. After that only a positive result counts as written,
  // so another 0 is a failure.
  if (set == 0) set = TLIBCFileAddSection(kOptions, "global", options.get, kFormat);
  return set > 0 ? 0 : FAILED_BY("Failed to write %s", kOptions);
}
