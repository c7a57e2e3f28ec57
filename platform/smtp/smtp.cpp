/*
 * Sends a mail by running curl, which gets the message and its options as two files in memory. The
 * server and the sender are checked before anything is built, since the later steps use both
 * without looking again. Recipients that can't be used are dropped in the same way for the header
 * and for the delivery. The message is put together with plain line feeds and gets its CR LF in
 * one last step. A failure travels back as a text, which is empty on success, and reaches the
 * caller through a callback.
 */
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <limits.h>
#include <net/if.h>
#include <stdlib.h>
#include <sys/random.h>
#include <tebocore.h>
#include <tebosmtp.h>
#include <time.h>

#include "base/curl_option.h"
#include "base/memory_file.h"
#include "base/system.h"

namespace {

constexpr char kCurl[] = "/usr/bin/curl";

std::string Text(const char *text) { return text ? text : ""; }

std::string Base64(std::string_view bytes) {
  constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string text;
  for (size_t i = 0; i < bytes.size(); i += 3) {
    unsigned int group = 0;
    for (size_t j = i; j < i + 3; j++) group = group << 8 | (j < bytes.size() ? static_cast<uint8_t>(bytes[j]) : 0U);
    // A group that isn't full is padded: the single byte "M" gives "TQ==", as only the third and
    // fourth digits lie past the end.
    for (size_t j = 0; j < 4; j++) text += i + j > bytes.size() ? '=' : kDigits[group >> (18 - 6 * j) & 63];
  }
  return text;
}

// What would end a header, an address or a server's name, and go on as something else.
bool IsPlain(std::string_view text, std::string_view refused) {
  // The cast matters where char is signed: bytes of UTF-8 would be negative there, and be refused
  // as if they were control characters. An empty text is refused too.
  return !text.empty() && std::none_of(text.begin(), text.end(), [refused](char letter) {
    return static_cast<uint8_t>(letter) <= ' ' || letter == 0x7F || refused.find(letter) != std::string_view::npos;
  });
}
bool IsAddress(const TEBOSMTPADDRESS *address) { return address && IsPlain(Text(address->address), "<>,;\"\\"); }

// An invalid address doesn't keep the mail from the other recipients.
std::vector<std::string> Recipients(const TEBOSMTP &mail) {
  std::vector<std::string> recipients;
  for (const TEBOSMTPADDRESS *each = mail.recipients; each; each = each->next)
    if (IsAddress(each)) recipients.emplace_back(each->address);
  return recipients;
}

std::string Date() {
  constexpr const char *kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  constexpr const char *kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  // Written in UTC and with names of its own, so neither the time zone nor the locale changes the
  // header.
  const time_t seconds = time(nullptr);
  tm now = {};
  gmtime_r(&seconds, &now);
  return Format("%s, %d %s %d %02d:%02d:%02d +0000", kDays[now.tm_wday], now.tm_mday, kMonths[now.tm_mon],
                now.tm_year + 1900, now.tm_hour, now.tm_min, now.tm_sec);
}

// Servers refuse longer lines, and with them the whole mail.
constexpr size_t kLongestLine = 998;

bool HasLongLine(std::string_view text) {
  for (const std::string_view line : Split(text, "\n"))
    if (line.size() > kLongestLine) return true;
  return false;
}

// Carriage returns are dropped first, so "a\r\nb" stays as it is and isn't given a second one.
std::string WithLineEnds(std::string_view text) {  // CR LF, whatever the text had
  std::string lines;
  for (const char letter : text)
    if (letter != '\r') lines.append(letter == '\n' ? "\r\n" : std::string(1, letter));
  return lines;
}

std::string Headers(std::string_view given, bool isEncoded) {
  std::string headers;
  for (const std::string_view line : Split(given, "\n"))
    if (!isEncoded || strncasecmp(line.data(), "Content-Transfer-Encoding:", 26) != 0) headers.append(line) += '\n';
  return headers + (isEncoded ? "Content-Transfer-Encoding: base64\n" : "");
}

std::string Body(const std::string &text, bool isEncoded) {
  if (!isEncoded) return text;
  constexpr size_t kWidth = 76;
  // The line ends are made before encoding, as Message can't reach them afterwards. A text of 1000
  // bytes becomes 1336 digits, in 18 lines.
  const std::string encoded = Base64(WithLineEnds(text));
  std::string lines;
  for (size_t i = 0; i < encoded.size(); i += kWidth) lines.append(encoded, i, kWidth) += '\n';
  return lines;
}

std::string Message(const TEBOSMTP &mail) {
  const std::string sender = mail.sender->address, name = Text(mail.sender->name);
  uint64_t number[2] = {};
  while (getrandom(number, sizeof number, 0) < 0 && errno == EINTR) continue;
  std::string to;
  for (const std::string &each : Recipients(mail)) to += (to.empty() ? "<" : ", <") + each + ">";
  std::string subject = Text(mail.subject);
  // A line end in the subject would begin another header: "Hi\nBcc: x" becomes "HiBcc: x".
  std::erase_if(subject, [](char letter) { return letter == '\r' || letter == '\n'; });
  const std::string body = Text(mail.body);
  const bool isEncoded = HasLongLine(body);
  // The name is encoded, so no quote or line end in it can break the header. The empty line after
  // the headers begins the body. A sender without "@" is used whole in the Message-ID, since npos
  // + 1 is 0.
  const std::string text = "Date: " + Date() + "\nFrom: " + (name.empty() ? "" : "=?UTF-8?B?" + Base64(name) + "?= ") +
                           "<" + sender + ">\nTo: " + to + "\nSubject: " + subject +
                           Format("\nMessage-ID: <%016llx%016llx@", static_cast<unsigned long long>(number[0]),
                                  static_cast<unsigned long long>(number[1])) +
                           sender.substr(sender.rfind('@') + 1) + ">\nMIME-Version: 1.0\n" +
                           Headers(Text(mail.headers), isEncoded) + "\n" + Body(body, isEncoded);
  return WithLineEnds(text);
}

// How this machine greets: by its full name, or else by an address in brackets, which every server takes.
std::string OwnName() {
  char name[HOST_NAME_MAX + 1] = "";
  gethostname(name, sizeof name - 1);
  const bool isWhole = strchr(name, '.') && name[0] != '.' && std::all_of(name, name + strlen(name), [](char letter) {
                         return isalnum(static_cast<uint8_t>(letter)) || letter == '-' || letter == '.';
                       });
  if (isWhole) return name;
  ifaddrs *first = nullptr;
  // After a failure the pointer has no defined value, and both the owner and the loop would use
  // it.
  if (getifaddrs(&first) != 0) first = nullptr;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, freeifaddrs);
  std::string own = "127.0.0.1";
  for (const ifaddrs *each = first; each; each = each->ifa_next) {
    // An interface may have no address at all, so null is tested before the family. The first IPv4
    // address outside the loopback wins.
    if (!each->ifa_addr || each->ifa_addr->sa_family != AF_INET || each->ifa_flags & IFF_LOOPBACK) continue;
    char text[INET_ADDRSTRLEN];
    own = inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in *>(each->ifa_addr)->sin_addr, text, sizeof text);
    break;
  }
  return "[" + own + "]";
}

// Encodes letters too, "a@b" as "%61%40%62", so nothing in a user's name or password can end its
// part of the URL.
std::string Percent(std::string_view text) {
  std::string encoded;
  for (const char letter : text) encoded += Format("%%%02X", static_cast<uint8_t>(letter));
  return encoded;
}

std::string Options(const TEBOSMTP &mail) {
  std::string login;
  // With auth 2 the password is a bearer token: it goes into an option of its own below, and the
  // URL has the user alone.
  if (mail.auth && mail.user)
    login = Percent(mail.user) + (mail.auth == 2 ? "" : ":" + Percent(Text(mail.password))) + "@";
  const std::string server = mail.server;
  // Without brackets the colons of an IPv6 address would run into that of the port: "::1" becomes
  // "[::1]".
  const bool isV6 = server.find(':') != std::string::npos && server[0] != '[';
  const std::string host = isV6 ? "[" + server + "]" : server;
  // Port 465 speaks TLS from the first byte. On others the connection starts in the clear, and
  // ssl-reqd has curl give up unless it can be encrypted. The path of the URL is the name curl
  // greets with.
  std::string options = CurlOption("url", (mail.ssl && mail.port == 465 ? "smtps://" : "smtp://") + login + host + ":" +
                                              std::to_string(mail.port) + "/" + Percent(OwnName()));
  if (mail.ssl) options += "ssl-reqd\n";
  if (mail.auth == 2) options += CurlOption("oauth2-bearer", Text(mail.password));
  options += CurlOption("mail-from", mail.sender->address);
  for (const std::string &each : Recipients(mail)) options += CurlOption("mail-rcpt", each);
  return options + "noproxy = *\nmail-rcpt-allowfails\nmax-time = 60\n";
}

// Why the mail has not gone out; empty when it has.
std::string Send(const TEBOSMTP &mail) {
  if (!IsPlain(Text(mail.server), "/?#@\"\\%")) return "Bad SMTP server.";
  if (!IsAddress(mail.sender)) return "Bad sender address.";
  if (Recipients(mail).empty()) return mail.recipients ? "Bad recipient address." : "No recipient.";
  // The options hold the password, which would show in the process list as an argument. Both files
  // have to live until curl has ended.
  const MemoryFile message(Message(mail)), options(Options(mail));
  if (!message || !options) return Format("Failed to write the mail, errno=%m");
  // "-q" keeps curl from reading its own configuration, and works only as the first argument.
  // Errors go to standard output, which is the pipe read below.
  const char *const arguments[] = {
      kCurl, "-q", "-sS", "--stderr", "-", "-T", message.Path().c_str(), "-K", options.Path().c_str(), nullptr};
  FILE *curl = TLIBCPopenv(kCurl, arguments, "r");
  if (!curl) return Format("Failed to run %s, errno=%m", kCurl);
  const std::string output = ReadAll(fileno(curl)).value_or("");
  const int status = TLIBCPclose(curl);
  if (status == 0) return {};
  const size_t reason = output.find("curl: (");  // advice may follow
  if (reason == std::string::npos) return Format("Failed to run %s, status=0x%x", kCurl, status);
  // Keeps one line, such as "curl: (67) Login denied". Without a line feed the length is huge, and
  // substr stops at the end.
  return output.substr(reason, output.find('\n', reason) - reason);
}

void Free(TEBOSMTPADDRESS *address) {
  while (address) {
    free(address->name);
    free(address->address);
    // The exchange reads the next entry and moves on before this one is freed.
    free(std::exchange(address, address->next));
  }
}

}  // namespace

// Returns 0 or -1. The reason is valid only during the callback, and a null mail fails without
// one.
int TEBOSMTPSendEmail(const TEBOSMTP *mail, void (*tellFailure)(const char *message)) {
  if (!mail) return -1;
  const std::string reason = Send(*mail);
  if (reason.empty()) return 0;
  if (tellFailure) tellFailure(reason.c_str());
  return -1;
}

// Frees what the mail points to, not the structure, which is emptied so that a second call finds
// nothing to free.
void TEBOSMTPFreeTEBOSMTP(TEBOSMTP *mail) {
  if (!mail) return;
  for (char *text : {mail->server, mail->user, mail->password, mail->subject, mail->body, mail->headers}) free(text);
  Free(mail->recipients);
  Free(mail->sender);
  *mail = {};
}

// The result comes from strdup, so the caller frees it. A length of 0 gives an empty text, a
// negative one null.
char *SzBase64Encode(const char *text, int length) {
  return text && length >= 0 ? strdup(Base64({text, static_cast<size_t>(length)}).c_str()) : nullptr;
}
