#include "common/common.h"

#include <tebosdk/mail.h>
#include <tebosdk/net.h>
#include <tebosdk/pushservice.h>
#include <tebosdk/sms.h>

#include "common/alerts/mail_texts.h"
#include "common/background.h"
#include "common/spare_descriptors.h"
#include "common/tmp_files.h"
#include "sysnotify/sysnotify_internal.h"

namespace {

// What the central management passes on to its members: they neither give it back nor show it.
constexpr char kRelayedTag[] = "krl_relaying_tag";

bool IsOn(const char *key) { return TLIBCFileCheckKeyValue(kSettings, key, "yes", 0) == 1; }

struct Notification {
  const char *tag, *textFolder;
  std::string textFile;
  PTLIBSZHASH values, *extraData;
  int phoneMode;
  std::string targets;
  bool IsFor(const char *target) const { return targets.find(target) != std::string::npos; }
  bool IsRelayed() const { return strcmp(tag, kRelayedTag) == 0; }
};

// A copy for each way: they add what they know, in languages of their own.
class OwnValues : public StringHash {
 public:
  explicit OwnValues(const Notification &event) {
    StringList places;
    if (event.values) TLIBCSzHashEnumKey(event.values, &places.get);
    for (const char *place : places) Set(place, TLIBCSzHashGetValue(event.values, place));
  }
};

bool Relay(const Notification &event) {
  const std::string file = Format("/tmp/tempparams.%d", getpid());
  OwnValues values(event);
  StringList places;
  TLIBCSzHashEnumKey(values.get, &places.get);
  for (const char *place : places) values.Set(place, OneLine(values[place]).c_str());
  if (event.values && (!MakeOwnFile(file.c_str()) || TLIBCFileSetPair(file.c_str(), values.get, 0) < 0))
    LOG(LOG_ERR, "Set parametes to %s error", file.c_str());
  const bool isTold =
      RunForNotification({"/usr/tebo/bin/tebonclient_send", std::string("tag=") + event.tag, "hashfile=" + file,
                          std::string("textdir=") + (event.textFolder ? event.textFolder : "")});
  unlink(file.c_str());
  return isTold;
}

void ShowOnDesktops(const Notification &event) {
  if (event.IsRelayed()) return;
  OwnValues values(event);
  const std::string language = KeyValue(kSettings, "maillang").value_or("enu");
  char subject[4096], *body = nullptr;
  const int result = TEBOMailReadByTagAndConvertRealEx(language.c_str(), event.tag, subject, sizeof subject, &body,
                                                       &values.get, event.textFolder);
  free(body);
  if (result < 0) return;
  const char *title = TEBOSysNotifyGetTitleKeyByTag(event.tag);
  RunForNotification({"/usr/tebo/bin/tebopxmnotify", "@administrators",
                      title ? title : TEBOSysNotifyGetTitleKeyByGroup(nullptr), subject});
}

void SendMail(const Notification &event) {
  if (!event.IsFor("mail") || KeyValue(kSettings, "smtp_mail_enabled") != "yes") return;
  TEBOMAIL mail;
  if (TEBOMailGet(&mail) < 0) return LOG(LOG_ERR, "TEBOMailGet failed");
  OwnValues values(event);
  if (!event.textFolder || TEBOMailSetTextDir(&mail, event.textFolder) == 0)
    TEBOMailSendMessage(event.tag, &values.get, nullptr, &mail);
  TEBOMailFree(&mail);
}

void SendSms(const Notification &event) {
  if (!event.IsFor("sms") || !TEBOSmsIsEnabled()) return;
  TEBOSMS sms;
  if (TEBOSmsGet(&sms) < 0) return LOG(LOG_ERR, "TEBOSmsGet failed");
  OwnValues values(event);
  if (!event.textFolder || TEBOSmsSetTextDir(&sms, event.textFolder) == 0)
    TEBOSmsSendMessage(event.tag, &values.get, &sms, SMS_SOURCE_MANAGEMENT, event.phoneMode);
  TEBOSmsFree(&sms);
}

void Push(const Notification &event) {
  std::string targets;
  if (event.IsFor("mobile") && KeyValue(kSettings, "pushservice_mobile_enabled") == "yes") targets = "mobile";
  if (event.IsFor("mail") && KeyValue(kSettings, "pushservice_mail_enabled") == "yes") targets += ",mail";
  if (targets.empty()) return;
  OwnValues values(event);
  if (!event.values) {
    char host[64];
    constexpr char kSystem[] = "Tebomark Storbrick";
    values.Set("%HOSTNAME%", TEBOLnxGetHostname(host) > 0 ? host : kSystem);
    values.Set("%COMPANY_NAME%", KeyValue(kSettings, "mailfrom").value_or(kSystem).c_str());
  }
  TEBOPushserviceSendNotificationCustomized("router", event.tag, event.textFolder ? event.textFile.c_str() : nullptr,
                                            targets.c_str(), &values.get, event.extraData, nullptr, 1);
}

// Each way has a process of its own, unless the caller waits: one that hangs holds up no other.
void Deliver(Notification &event, const char *filterFile, bool hasText, bool blocking) {
  const auto take = [&](const auto &way) {
    if (blocking || InBackground([&] { way(event); }) < 0) way(event);
  };
  event.targets = NotificationTargets(event.tag, filterFile).value_or(kEverybody);
  if (!event.IsRelayed() && IsOn("notification_krl_enable") && IsOn("join_pxm_krl")) {
    // Where the central management is here, it tells the others, unless it can't.
    if (IsOn("pxm_krl_self_join"))
      event.targets = Relay(event) ? "krl" : event.targets;
    else if (event.IsFor("krl"))
      take(Relay);
  }
  if (!hasText) return;
  const char *targets = event.values ? TLIBCSzHashGetValue(event.values, "FILTER_SETTING") : nullptr;
  if (targets) event.targets = targets;
  for (const auto way : {ShowOnDesktops, SendMail, SendSms, Push}) take(way);
}

const char *OwnTextFolder(const char *tag) { return tag && HasOwnMailText(tag) ? kOwnMailTexts : nullptr; }

}  // namespace

int TEBOSysNotifySendNotificationCustomizedExWithExtraData(const char *tag, const char *textFolder,
                                                           const char *filterFile, PTLIBSZHASH *values, int blocking,
                                                           int phoneMode, PTLIBSZHASH *extraData) {
  const AsRoot root;
  if (!tag || !filterFile) return FAIL(kErrBadParameter, "Wrong parameters");
  const SpareDescriptors spare;
  const std::string language = MailLanguage(KeyValue(kSettings, "maillang").value_or(""));
  const std::string folder = textFolder ? textFolder : "", file = MailsFile(folder, language);
  const bool hasText = HasSubject(EventSection(folder, language, tag));
  Notification event = {tag, textFolder, file, values ? *values : nullptr, extraData, phoneMode, {}};
  const auto deliver = [&] { Deliver(event, filterFile, hasText, blocking); };
  const auto leave = [&] {
    if (chdir("/") == 0) deliver();  // the caller's folder may lie on a volume that is to go
  };
  if (blocking || InBackground(leave) < 0) deliver();
  return hasText ? 0 : FAIL(kErrNotFound, "Failed to get mail content of %s in %s.", tag, file.c_str());
}

int TEBOSysNotifySendNotificationCustomizedEx(const char *tag, const char *textFolder, const char *filterFile,
                                              PTLIBSZHASH *values, int blocking) {
  return TEBOSysNotifySendNotificationCustomizedExWithExtraData(tag, textFolder, filterFile, values, blocking,
                                                                SMS_PHONE_BY_SETTINGS, nullptr);
}

int TEBOSysNotifySendNotificationCustomized(const char *tag, const char *textFolder, const char *filterFile,
                                            PTLIBSZHASH *values, int blocking) {
  return TEBOSysNotifySendNotificationCustomizedEx(tag, textFolder, filterFile, values, blocking);
}

int TEBOSysNotifySendNotifictionEx(const char *tag, PTLIBSZHASH *values, int blocking) {
  const AsRoot root;
  return TEBOSysNotifySendNotificationCustomized(tag, OwnTextFolder(tag), kFilterFile, values, blocking);
}

int TEBOSysNotifySendNotifictionWithExtraData(const char *tag, PTLIBSZHASH *values, PTLIBSZHASH *extraData) {
  const AsRoot root;
  return TEBOSysNotifySendNotificationCustomizedExWithExtraData(tag, OwnTextFolder(tag), kFilterFile, values, 0,
                                                                SMS_PHONE_BY_SETTINGS, extraData);
}

int TEBOSysNotifySendNotifiction(const char *tag, PTLIBSZHASH *values) {
  return TEBOSysNotifySendNotifictionEx(tag, values, 0);
}
