// What the steps of a join share.
#pragma once

#include <tebosdk/domainjoin.h>

#include "common/common.h"
#include "common/directory/domain_tools.h"
#include "common/lines.h"
#include "common/samba/samba_global.h"

// Whether a request's texts end within their fields, and can stand in the configurations of Samba and Kerberos.
inline bool IsSound(const WIN_JOIN_INFO *info) {
  return info && IsText(info->controllers) && IsText(info->kdcs) && IsText(info->realm) && IsText(info->workgroup) &&
         *info->realm != '-' && !strpbrk(info->realm, "{} \t\r\n") &&
         (!*info->workgroup || BlTLIBIsWorkGroupName(info->workgroup));
}
// Whether the request also has the domain's account that the join logs in with.
inline bool IsSigned(const WIN_JOIN_INFO *info) {
  return IsSound(info) && info->domain && info->user && IsAccountForTools(info->user) && info->password;
}

// Tells how the operation has failed, and is its result.
inline int Stop(const char *function, const char *why) { return ErrWINIState1Set(function, why), -1; }

// What a controller says about its domain: "Realm: LAB.TEST" and so on. The option is "-S" for a controller and "-w" for a
// domain's short name; without one it is the machine's own domain. Empty when nobody answers.
std::string AskDomain(const Arguments &option, Place caller = Here());

// The controllers of a request as Samba wants them: without ports.
std::string PasswordServers(const WIN_JOIN_INFO &info);

// How a domain was joined. Whether an old one has a controller that takes only logins of its time is found out then.
struct JoinWay {
  bool ads = false, sign = false, oldLogins = false;
};
int JoinWithTool(const WIN_JOIN_INFO &info, JoinWay &way);
int WriteDomainKeys(const WIN_JOIN_INFO &info, const JoinWay &way);

inline constexpr char kKerberosConf[] = "/etc/krb5.conf";
inline constexpr char kJoinConf[] = "/usr/tebo/etc/smb.ads";  // Samba's while the machine asks for membership
inline constexpr char kJoinLog[] = "/usr/tebo/etc/private/last_join_info";
inline constexpr char kUnfinished[] = "/usr/tebo/etc/private/.join_unfinished";
inline constexpr char kRangeKey[] = "idmap config * : range";
inline constexpr const char *kDomainKeys[] = {
    "security", "realm", "workgroup", "password server", "client NTLMv2 auth", "client ldap sasl wrapping", kRangeKey};
inline constexpr const char *kSambaServices[] = {"samba", "nmbd", "winbindd"};
inline constexpr char kPauseReason[] = "TEBOWinJoin1";

// Between the first two nothing is final: TakeBack puts the domain's settings back as they were, also for an operation
// that was killed, and does nothing otherwise. 0; or -1, and the next operation tries again.
int BeginToChange();
int EndChange();
int TakeBack();

int PauseSamba();  // 0 or -1, as the next one
int ResumeSamba();

// Finds the domain and asks it for membership. 0; 1 when it is no Active Directory; -1, and the state of the operation tells
// why.
int JoinActiveDirectory(WIN_JOIN_INFO &info, JoinWay &way);
int JoinOlderDomain(WIN_JOIN_INFO &info, JoinWay &way);  // 0 or -1
// The addresses of the controllers that can be asked about passwords, one a line: first one that answers.
std::string FindControllers(const WIN_JOIN_INFO &info);
