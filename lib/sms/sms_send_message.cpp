#include "common/common.h"

#include "base/memory_file.h"
#include "common/alerts/mail_texts.h"
#include "common/background.h"
#include "common/run_with_input.h"
#include "common/time_limit.h"
#include "common/utf8.h"
#include "sms/sms_internal.h"

namespace {

// The one provider that takes every language's letters.
constexpr char kUnicodeProvider[] = "clickatell";

// Letters that would begin another parameter, or end the request, become numbers. A "%" stays: a provider's separator and a
// stored password may be written that way.
std::string InUrl(std::string_view text, std::string_view also = "") {
  std::string encoded;
  for (const char letter : text) {
    const auto byte = static_cast<uint8_t>(letter);
    const bool isSpecial = byte < ' ' || byte > '~' || letter == '&' || letter == '#';
    encoded +=
        isSpecial || also.find(letter) != std::string_view::npos ? Format("%%%02X", byte) : std::string(1, letter);
  }
  return encoded;
}

std::string HexOfUtf16(const std::string &text) {
  std::string digits;
  const auto put = [&digits](uint32_t unit) { digits += Format("%04X", unit); };
  const std::string valid = ValidUtf8(text);
  for (const char *at = valid.c_str(); *at;) {
    const auto *start = reinterpret_cast<const unsigned char *>(at);
    const int length = SequenceLength(*start);
    PutUtf16(DecodeCharacter(start, length).value_or('?'), put);
    at += length;
  }
  return digits;
}

using Tokens = std::vector<std::pair<std::string_view, std::string>>;

// Fills a URL in one pass: a value is no template with tokens of its own.
std::string FillTokens(std::string_view url, const Tokens &tokens) {
  std::string filled;
  while (!url.empty()) {
    const auto token =
        std::find_if(tokens.begin(), tokens.end(), [url](const auto &each) { return url.starts_with(each.first); });
    const bool isToken = token != tokens.end();
    filled += isToken ? token->second : url.substr(0, 1);
    url.remove_prefix(isToken ? token->first.size() : 1);
  }
  return filled;
}

// Asks for the URL once: each answer that goes astray would else be one more message.
void Fetch(const std::string &url, const char *which) {
  const Arguments command = {"/usr/tebo/bin/wget", "-O", "-", "-i", "-"};
  const MemoryFile settings("tries = 1\ntimeout = 20\ncheck_certificate = on\n");
  if (!settings) return LOG(LOG_ERR, "Failed to write the settings of %s, errno=%m", command[0].c_str());
  RunWithSecret(WithinSeconds(60, command), url + "\n", "WGETRC=" + settings.Path());
  LOG(LOG_DEBUG, "%s phone cmd: %s", which, CommandLine(command).c_str());
}

void Send(const char *tag, PTLIBSZHASH *values, const TEBOSMS &sms, int source, int phoneMode) {
  const auto given = [](const char *text) { return text ? text : ""; };
  const bool isUnicode = strcmp(given(sms.provider), kUnicodeProvider) == 0;
  const std::string language = isUnicode ? KeyValue(kSettings, "maillang").value_or("enu") : "enu";
  char text[1024];
  if (TEBOSmsReadByTagAndConvert(language.c_str(), tag, isUnicode ? " " : given(sms.sepChar), text, sizeof text, values,
                                 sms.textFolder) < 0)
    return LOG(LOG_ERR, "Failed to get SMS message content.");
  const std::string url = std::string(given(sms.urlTemplate)) + (isUnicode ? "&unicode=1" : "");
  if (url.find("@@TEXT@@") == std::string::npos || url.find("@@PHONE@@") == std::string::npos)
    return LOG(LOG_ERR, "Failed to replace URL template.");
  if (TEBOSmsIntervalCheck(sms.intervalOn, sms.intervalMinutes, source) != 0)
    return LOG(LOG_ERR, "Failed to check interval.");

  const std::string user = InUrl(given(sms.user)), password = InUrl(given(sms.password));
  Tokens tokens = {{"@@USER@@", user},
                   {"@@PASS@@", password},
                   {"@@FROM@@", user},
                   {"@@ID@@", password},
                   {"@@TEXT@@", isUnicode ? HexOfUtf16(text) : InUrl(text)},
                   {"@@PHONE@@", ""}};
  const auto call = [&](std::string_view phone, const char *which) {
    tokens.back().second = InUrl((phoneMode == SMS_PHONE_AS_STORED ? "" : "+") + std::string(phone), "+");
    Fetch(FillTokens(url, tokens), which);
  };
  call(Trim(given(sms.phone1)), "1st");  // hands leave blanks around what they type
  if (const std::string_view second = Trim(given(sms.phone2)); !second.empty()) call(second, "2nd");
}

}  // namespace

void TEBOSmsSendMessage(const char *tag, PTLIBSZHASH *values, const TEBOSMS *sms, int source, int phoneMode) {
  const AsRoot root;
  if (!IsSet(tag)) return;
  if (sms) return Send(tag, values, *sms, source, phoneMode);
  TEBOSMS settings = {};
  if (TEBOSmsGet(&settings) < 0) return LOG(LOG_ERR, "Failed to get SMS setting.");
  Send(tag, values, settings, source, phoneMode);
  TEBOSmsFree(&settings);
}

void TEBOSmsSendMessageWithoutBlock(const char *tag, PTLIBSZHASH *values, const TEBOSMS *sms, int source,
                                    int phoneMode) {
  const AsRoot root;
  if (!IsSet(tag)) return;
  InBackground([=] { TEBOSmsSendMessage(tag, values, sms, source, phoneMode); });
}
