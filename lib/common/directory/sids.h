// Windows' identifiers of accounts. Those of local ones end in their uid or gid; Samba's winbind knows all others.
#pragma once

#include "common/common.h"

// What wbinfo prints. Nothing, recorded, when it can't be started; a failed one has an empty answer.
inline std::optional<std::string> AskWinbind(const char *option, const std::string &value, Place caller = Here()) {
  ToolOutput answer = RunForOutput({"/usr/bin/wbinfo", option, value}, caller);
  if (answer.status == 0) return std::move(answer.text);
  if (answer.status > 0) return "";
  TLIBCErrSetEx(kErrOpen, caller.file, caller.line);
  return std::nullopt;
}

struct SidKind {
  bool (*isLocal)(unsigned id);
  const char *idToSid, *sidToId;             // options of wbinfo
  int noSid, noId, notLocal, noSuchAccount;  // error codes
};

inline constexpr std::string_view kLocalSid = "S-1-5-21-0-0-0-";

inline int SidOfId(const SidKind &kind, unsigned id, char *sid, size_t size, Place caller = Here()) {
  std::string text = std::string(kLocalSid) + std::to_string(id);
  if (!kind.isLocal(id)) {
    const auto answer = AskWinbind(kind.idToSid, std::to_string(id), caller);
    if (!answer) return -1;
    text = answer->substr(0, answer->find('\n'));
    if (text.empty()) return TLIBCErrSetEx(kind.noSid, caller.file, caller.line), -1;
  }
  return CopyText(sid, size, text) ? 0 : (TLIBCErrSetEx(kErrFailure, caller.file, caller.line), -1);
}

inline int IdOfSid(const SidKind &kind, std::string_view sid, uint32_t *id, Place caller = Here()) {
  const auto fail = [&](int code) { return TLIBCErrSetEx(code, caller.file, caller.line), -1; };
  LogLine(LOG_DEBUG, caller.file, caller.line, "sid=%.*s", static_cast<int>(sid.size()), sid.data());
  const bool local = sid.starts_with(kLocalSid);
  std::string number(sid.substr(local ? kLocalSid.size() : 0));
  if (!local) {
    const auto answer = AskWinbind(kind.sidToId, number, caller);
    if (!answer) return -1;
    number = answer->substr(0, answer->find('\n'));
    if (number.empty()) return fail(kind.noId);
  }
  const auto found = ParseNumber<uint32_t>(number);
  if (!found) return fail(kErrMalformed);
  if (local && !kind.isLocal(*found)) return fail(kind.notLocal);
  if (*found == 0) return fail(kind.noSuchAccount);
  *id = *found;
  return 0;
}
