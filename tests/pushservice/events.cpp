#include <json-c/json.h>
#include <time.h>

#include "tests/pushservice/service.h"

namespace {

constexpr char kKnown[] =
    "pushservice_sbtoken=\"T\"\npushservice_sbserial=\"1230ABC000001234567\"\npushservice_sb_info_updated=\"yes\"\n";

// A field of a request's body, decoded.
std::string Field(int number, const std::string &name) {
  const std::string body = "&" + PushBody(number);
  const size_t start = body.find("&" + name + "=") + name.size() + 2;
  const std::string_view value = std::string_view(body).substr(start, body.find('&', start) - start);
  std::string text;
  for (size_t i = 0; i < value.size(); i++) {
    const bool isCode = value[i] == '%';
    if (isCode)
      text += static_cast<char>(std::stoi(std::string(value.substr(i + 1, 2)), nullptr, 16));
    else
      text += value[i] == '+' ? ' ' : value[i];
    i += isCode ? 2 : 0;
  }
  return text;
}

}  // namespace

TEST("an event reaches the push service in the user's language and with all that belongs to it") {
  StartPushService("200 {\"success\":true,\"interval\":0}\n", kKnown);
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Disk]\nSubject: Platte %N%\n\nHallo\n");
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[Disk]\nCategory: Storage\nSubject: Disk %N%\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8), extra = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%N%", "\"1\"/\xFF");
  TLIBCSzHashSetValue(&extra, "space", "3");
  TLIBCSzHashSetValue(&extra, "hostname", "mine");
  TEBOPushserviceSendNotificationEx("router", "mobile,mail", "Disk", &values, &extra, nullptr, 1);
  EQUAL(PushPage(1), "POST /event.php");
  EQUAL(Field(1, "target_filter"), "mobile,mail");
  EQUAL(Field(1, "sb_token"), "T");
  const std::string rest =
      R"("extra_data":{"space":"3","hostname":"store1","serial":"1230ABC000001234567","event_type":"Disk",)"
      R"("category":"Storage"},"ios":{"aps":{"alert":{"title":"store1"},"mutable-content":1}}})";
  EQUAL(Field(1, "event_content"), R"({"lan":"ger","raw_data":"Platte \"1\"/?","raw_context":"Hallo\n",)" + rest);

  Put("/usr/tebo/etc/notification/mails", "[Disk]\nSubject: weg\n");
  TEBOPushserviceSendNotification("router", "mobile", "Disk", &values, nullptr);
  CHECK(Appears("/tmp/requests/2"));
  CHECK(Field(2, "event_content").starts_with(R"({"lan":"ger","raw_data":"weg","extra_data":{"hostname")"));
  Put("/opt/texts/ger/mails", "[Disk]\nSubject: fort\n");
  TEBOPushserviceSendNotificationCustomized("router", "Disk", "/opt/texts/ger/mails", "mobile", &values, nullptr,
                                            nullptr, 1);
  CHECK(Field(3, "event_content").starts_with(R"({"lan":"ger","raw_data":"fort",)"));
  TEBOPushserviceSendNotificationCustomized("router", "Disk", nullptr, "", &values, nullptr, nullptr, 1);
  TEBOPushserviceSendNotificationCustomized("router", nullptr, nullptr, "mobile", &values, nullptr, nullptr, 1);
  CHECK(!IsSent(4));
  TLIBCSzHashFree(values);
  TLIBCSzHashFree(extra);
}

TEST("a long event is shortened, and stays one that the push service can read") {
  StartPushService("200 {}\n", kKnown);
  std::string body;
  for (int i = 0; i < 3000; i++) body += "ü\n";
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Disk]\nSubject: Platte\n\n" + body);
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TEBOPushserviceSendNotificationEx("router", ",mail", "Disk", &values, nullptr, nullptr, 1);
  TLIBCSzHashFree(values);
  const std::string content = Field(1, "event_content");
  CHECK(content.size() > 3900 && content.size() <= 4081);
  json_object *object = json_tokener_parse(content.c_str());
  CHECK(object);
  json_object *text = nullptr;
  CHECK(json_object_object_get_ex(object, "raw_context", &text));
  CHECK(body.starts_with(json_object_get_string(text)));
  json_object_put(object);
}

TEST("the push service learns who sends an event; one that it refuses goes out again with a new token") {
  StartPushService(
      "200 {\"success\":true}\n200 {\"success\":true}\n200 {\"message\":\"ERR_UNAUTHORIZED\"}\n"
      "200 {\"success\":true,\"sb_token\":\"T2\"}\n200 {\"success\":true,\"interval\":0}\n",
      "pushservice_sbtoken=\"T\"\npushservice_sbserial=\"1230ABC000001234567\"\npushservice_msn_account=\"joe\"\n");
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Disk]\nSubject: Platte\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TEBOPushserviceSendNotificationEx("router", "mobile,msn", "Disk", &values, nullptr, nullptr, 1);
  EQUAL(Field(1, "action"), "sb_info");
  EQUAL(Field(2, "account"), "joe");
  EQUAL(Field(3, "sb_token"), "T");
  EQUAL(Field(4, "action"), "update_sb_token");
  EQUAL(Field(5, "action"), "sb_info");
  EQUAL(PushPage(6), "POST /event.php");
  EQUAL(Field(6, "sb_token"), "T2");
  TEBOPushserviceSendNotificationEx("router", "skype", "Disk", &values, nullptr, nullptr, 1);  // there is no account
  CHECK(!IsSent(7));
  TLIBCSzHashFree(values);
}

TEST("events keep the distance that the push service wants") {
  const auto wait = [](int64_t last, int pause) {
    Put("/etc/teboinfo.conf", Format("pushservice_last_sending_time=\"%lld\"\npushservice_sending_interval=\"%d\"\n",
                                     static_cast<long long>(last), pause));
    CheckSendingInterval();
  };
  const int64_t last = time(nullptr) - 28;
  wait(last, 30);
  CHECK(time(nullptr) >= last + 30);
  const int64_t now = time(nullptr);
  wait(now + 5000, 2);  // the clock was set back
  CHECK(time(nullptr) >= now + 2);
  wait(now - 3600, 9999999);  // no alert waits for months
  Put("/etc/teboinfo.conf", "");
  CheckSendingInterval();
}

TEST("a refused token doesn't take along the one that another process has got meanwhile") {
  StartPushService("200 {\"message\":\"ERR_UNAUTHORIZED\"}\n200 {\"success\":true}\n200 {\"success\":true}\n", kKnown);
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Disk]\nSubject: Platte\n");
  Shell("mv /usr/bin/curl /tmp/curl");
  Put("/usr/bin/curl", "#!/bin/sh\n/tmp/curl \"$@\"\nsed -i 's/\"T\"/\"T3\"/' /etc/teboinfo.conf\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TEBOPushserviceSendNotificationEx("router", "mobile", "Disk", &values, nullptr, nullptr, 1);
  TLIBCSzHashFree(values);
  EQUAL(Field(2, "action"), "sb_info");
  EQUAL(Field(3, "sb_token"), "T3");
}
