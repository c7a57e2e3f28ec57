#include "common/common.h"

#include <tebosdk/mail.h>

#include "common/alerts/mail_texts.h"
#include "common/background.h"
#include "common/json.h"
#include "common/local_time.h"
#include "common/utf8.h"
#include "pushservice/pushservice_internal.h"

namespace {

struct Event {
  const char *category, *tag, *mailsFile, *targets;
  PTLIBSZHASH *values, *extraData, *files;
  bool IsFor(const char *target) const { return strstr(targets, target); }
};

struct EventText {
  std::string subject, body;
};

// From a file "mails", which lies in the folder of its language or in that of what administrators have written themselves.
std::optional<EventText> ReadText(const Event &event) {
  std::string language = SbLanguage(), folder;
  if (event.mailsFile) {
    folder = event.mailsFile;
    folder.resize(std::min(folder.rfind('/'), folder.size()));
    while (folder.ends_with('/')) folder.pop_back();
    const size_t name = folder.rfind('/') + 1;
    if (folder + "/" == kOwnMailTexts) {
      folder = kOwnMailTexts;
    } else {
      language = folder.substr(name);
      folder.resize(name);
    }
  }
  char subject[4096], *body = nullptr;
  const int result = TEBOMailReadByTagAndConvertRealEx(language.c_str(), event.tag, subject, sizeof subject, &body,
                                                       event.values, folder.empty() ? nullptr : folder.c_str());
  const Heap<char> owner(body);
  if (result < 0)
    return FAILED("Fail to get mail content, lan: %s, tag: %s, dir: %s", language.c_str(), event.tag, folder.c_str()),
           std::nullopt;
  return EventText{subject, body};
}

std::string Category(const Event &event) {
  char value[1024];
  const bool isFound =
      TEBOMailReadValueByTagAndKey(event.tag, "Category", value, sizeof value, event.mailsFile, nullptr) == 0;
  return isFound ? value : "";
}

void AddText(json_object *object, const char *key, const std::string &text) {
  json_object_object_add(object, key, json_object_new_string(ValidUtf8(text).c_str()));
}

json_object *AddObject(json_object *object, const char *key) {
  json_object *added = json_object_new_object();
  json_object_object_add(object, key, added);
  return added;
}

std::string ContentOf(const Event &event, const EventText &text, const std::string &serial) {
  const std::string host = SbHostName().value_or("Tebomark Router");
  const Json content(json_object_new_object());
  AddText(content.get(), "lan", SbLanguage());
  AddText(content.get(), "raw_data", text.subject);
  if (event.IsFor("mail")) AddText(content.get(), "raw_context", text.body);
  json_object *extra = AddObject(content.get(), "extra_data");
  StringList keys;
  if (event.extraData && *event.extraData) TLIBCSzHashEnumKey(*event.extraData, &keys.get);
  for (const char *key : keys) AddText(extra, ValidUtf8(key).c_str(), TLIBCSzHashGetValue(*event.extraData, key));
  AddText(extra, "hostname", host);
  AddText(extra, "serial", serial);
  AddText(extra, "event_type", event.tag);
  AddText(extra, "category", Category(event));
  json_object *aps = AddObject(AddObject(content.get(), "ios"), "aps");
  AddText(AddObject(aps, "alert"), "title", host);
  json_object_object_add(aps, "mutable-content", json_object_new_int(1));
  return json_object_to_json_string_ext(content.get(), JSON_C_TO_STRING_PLAIN | JSON_C_TO_STRING_NOSLASHESCAPE);
}

// What the service takes at most. A content that is merely cut there is none: its text is shortened.
std::string ShortContent(const Event &event, EventText text, const std::string &serial) {
  constexpr size_t kMost = 4095 - sizeof "event_content";
  std::string content = ContentOf(event, text, serial);
  for (std::string *part : {&text.body, &text.subject})
    while (content.size() > kMost && !part->empty()) {  // half of what is too much: letters may need several there
      const size_t less = std::min(part->size(), (content.size() - kMost + 1) / 2);
      part->resize(CutUtf8(*part, part->size() - less).size());
      content = ContentOf(event, text, serial);
    }
  return content;
}

std::string Now() {
  const tm local = LocalTime(time(nullptr));
  char text[64] = "";
  strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S %z", &local);
  return text;
}

// Whether the server knows an account that is to get the event; it is told if need be.
bool KnowsAccount(const Event &event, const std::string &name,
                  int (*update)(const char *account, const char *category, char *reply, size_t size)) {
  const std::string key = "pushservice_" + name + "_account";
  if (!event.IsFor(name.c_str()) || KeyValue(kSettings, (key + "_updated").c_str()) == "yes") return true;
  const auto account = KeyValue(kSettings, key.c_str());
  char reply[4096];
  return account && update(account->c_str(), event.category, reply, sizeof reply) == 0;
}

// 0, or -1 with the server's reply if it gave one, and the token that it was for.
int Post(const Event &event, char *reply, size_t size, std::optional<std::string> *token) {
  *reply = '\0';
  if (KeyValue(kSettings, kSbInfoFlag) != "yes" && TEBOPushserviceUpdateSbInfo(reply, size) < 0) return -1;
  if (!KnowsAccount(event, "msn", TEBOPushserviceUpdateMsnAccount) ||
      !KnowsAccount(event, "skype", TEBOPushserviceUpdateSkypeAccount))
    return -1;
  const auto text = ReadText(event);
  if (!text) return -1;
  std::string serial;
  *token = SbToken(&serial);
  const QpdParameters parameters = {{"local_time", Now(), ""},
                                    {"target_filter", event.targets, ""},
                                    {"event_category", event.category, ""},
                                    {"sb_token", *token, "Failed to set sb token."},
                                    {"sb_version", SbVersion(), "Cant get build version"},
                                    {"event_content", ShortContent(event, *text, serial), ""}};
  CheckSendingInterval();
  return SendQpdParameters("event.php", parameters, reply, size, event.files);
}

void Send(const Event &event) {
  char reply[4096];
  std::optional<std::string> token;
  int result = Post(event, reply, sizeof reply, &token);
  // The server has refused it, and knows a new token only with the appliance's facts.
  if (DropRefusedToken(reply, token) && SetSetting(kSbInfoFlag, "no") == 0)
    result = Post(event, reply, sizeof reply, &token);
  if (result < 0 || SetSetting("pushservice_last_sending_time", std::to_string(time(nullptr))) < 0) return;
  char pause[8];
  if (TEBOPushserviceGetResponseValue(reply, "interval", pause, sizeof pause) < 1 ||
      SetSetting("pushservice_sending_interval", pause) < 0)
    LOG(LOG_ERR, "Failed to set interval.");
}

}  // namespace

void TEBOPushserviceSendNotificationCustomized(const char *category, const char *tag, const char *mailsFile,
                                               const char *targets, PTLIBSZHASH *values, PTLIBSZHASH *extraData,
                                               PTLIBSZHASH *files, int blocking) {
  const AsRoot root;
  if (!category || !tag || !targets || !values)
    return LOG(LOG_ERR, "TEBOPushserviceSendNotificationForToken failed: wrong parameter");
  if (!*targets) return;
  const Event event = {category, tag, mailsFile, targets, values, extraData, files};
  if (blocking) return Send(event);
  InBackground([&event] { Send(event); });
}

void TEBOPushserviceSendNotificationEx(const char *category, const char *targets, const char *tag, PTLIBSZHASH *values,
                                       PTLIBSZHASH *extraData, PTLIBSZHASH *files, int blocking) {
  const AsRoot root;
  const char *mailsFile = tag && HasOwnMailText(tag) ? kOwnMails : nullptr;
  TEBOPushserviceSendNotificationCustomized(category, tag, mailsFile, targets, values, extraData, files, blocking);
}

void TEBOPushserviceSendNotificationWithFile(const char *category, const char *targets, const char *tag,
                                             PTLIBSZHASH *values, PTLIBSZHASH *extraData, PTLIBSZHASH *files) {
  TEBOPushserviceSendNotificationEx(category, targets, tag, values, extraData, files, 0);
}

void TEBOPushserviceSendNotification(const char *category, const char *targets, const char *tag, PTLIBSZHASH *values,
                                     PTLIBSZHASH *extraData) {
  TEBOPushserviceSendNotificationWithFile(category, targets, tag, values, extraData, nullptr);
}
