#include "tests/caller.h"
#include "tests/pushservice/service.h"

namespace {

struct Pairs {
  explicit Pairs(int count = 0) : hash(TLIBCSzHashAlloc(0)) {
    for (int i = 0; i < count; i++) TLIBCSzHashSetValue(&hash, Format("p%d", i).c_str(), "v");
  }
  ~Pairs() { TLIBCSzHashFree(hash); }
  Pairs(const Pairs &) = delete;
  Pairs &operator=(const Pairs &) = delete;
  PTLIBSZHASH hash;
};

}  // namespace

TEST("the push service gets all of a request, and its last reply counts") {
  StartPushService("503 busy\n200 {\"interval\":30}\n201 no\n500 no\n");
  Pairs data, files;
  char reply[20];
  TLIBCSzHashSetValue(&data.hash, "text", "a&b=\"c\\d\"\nü @e");
  EQUAL(TEBOSendQpdRequest("event.php", data.hash, nullptr, reply, sizeof reply), 0);
  EQUAL(reply, "{\"interval\":30}\n");
  EQUAL(PushPage(2), "POST /event.php");
  EQUAL(PushBody(2), "text=a%26b%3D%22c%5Cd%22%0A%C3%BC+%40e");

  Put("/tmp/a,b;c\"d", "content");
  TLIBCSzHashSetValue(&data.hash, "text", "@/etc/passwd;type=x");
  TLIBCSzHashSetValue(&files.hash, "log", "/tmp/a,b;c\"d");
  EQUAL(TEBOSendQpdRequest("event.php", data.hash, &files.hash, reply, sizeof reply), -1);  // not 200
  const std::string upload = PushBody(3);
  CHECK(upload.find("name=\"text\"\r\n\r\n@/etc/passwd;type=x\r\n") != std::string::npos);
  CHECK(upload.find("\r\n\r\ncontent\r\n") != std::string::npos);
  CHECK(upload.find("filename=\"a,b;c") != std::string::npos);
}

TEST("a phone that the service keeps is not gone, and a reply without end is none") {
  StartPushService(("200 {\"success\":false}\n200 {\"success\":true}\n200 " + std::string(2 << 20, 'x') + '\n').c_str(),
                   "pushservice_sbtoken=\"T\"\npushservice_sbserial=\"1230ABC000001234567\"\n");
  for (const int result : {-1, 0, -1}) EQUAL(TEBOPushserviceUnpairMobile("router", "7"), result);
}

TEST("nothing leaves the machine that the caller may not read") {
  CallAsItself();
  StartPushService("200 ok\n200 ok\n");
  Pairs data(1), files;
  char reply[8];
  Put("/tmp/secret", "content");
  chmod("/tmp/secret", 0600);
  TLIBCSzHashSetValue(&files.hash, "log", "/tmp/secret");
  CHECK(seteuid(1) == 0);
  EQUAL(TEBOSendQpdRequest("a", data.hash, &files.hash, reply, sizeof reply), -1);
  CHECK(seteuid(0) == 0);
  CHECK(!IsSent(1));
  EQUAL(TEBOSendQpdRequest("a", data.hash, &files.hash, reply, sizeof reply), 0);
}

TEST("a request that the push service can't take is not sent") {
  StartPushService("200 ok\n");
  char reply[8];
  EQUAL(TEBOSendQpdRequest(nullptr, nullptr, nullptr, reply, sizeof reply), -1);
  EQUAL(TEBOSendQpdRequest("a", Pairs().hash, nullptr, reply, sizeof reply), -1);
  EQUAL(TLIBCErrGet(), kErrCommand);
  EQUAL(TEBOSendQpdRequest("a", Pairs(25).hash, nullptr, reply, sizeof reply), -1);
  CHECK(!IsSent(1));
  EQUAL(TEBOSendQpdRequest("a", Pairs(24).hash, nullptr, reply, sizeof reply), 0);
  EQUAL(reply, "ok\n");
  Put("/etc.defaults/teboinfo.conf", "");
  EQUAL(TEBOSendQpdRequest("a", Pairs(1).hash, nullptr, reply, sizeof reply), -1);
}

TEST("values of a reply are read as texts") {
  const char *reply = R"({"i":30,"d":1.5,"b":true,"s":"T1","n":null,"o":{}})";
  const struct {
    const char *key, *value;
    int result;
  } cases[] = {{"i", "30", 1},     {"d", "1.500000", 1}, {"b", "true", 1},   {"s", "T1", 1},
               {"x", "before", 0}, {"n", "before", -1},  {"o", "before", -1}};
  for (const auto &each : cases) {
    char value[16] = "before";
    EQUAL(TEBOPushserviceGetResponseValue(reply, each.key, value, sizeof value), each.result);
    EQUAL(value, each.value);
  }
  char value[3];
  EQUAL(TEBOPushserviceGetResponseValue("<html>", "i", value, sizeof value), -1);
}

TEST("a token is asked for once, and given up when the disks are in another appliance") {
  StartPushService("200 {\"success\":true,\"sb_token\":\"T1\"}\n");
  char serial[16], whole[32], token[46];
  EQUAL(TEBOPushserviceGetSbToken(serial, sizeof serial, token, sizeof token), 0);
  EQUAL(token, "T1");
  EQUAL(serial, "1230ABC00000123");
  EQUAL(PushPage(1), "POST /register.php");
  EQUAL(PushBody(1),
        "action=update_sb_token&model=box&sb_version=7&sb_sn=1230ABC000001234567&hostname=store1&api_key=key%0A&"
        "mac_address=02%3A1a%3A0b%3Ac3%3A00%3A4d&product_name=Box&lan=ger");
  EQUAL(TEBOPushserviceGetSbToken(whole, sizeof whole, token, sizeof token), 0);
  EQUAL(whole, "1230ABC000001234567");
  Shell("sed -i 's/1230ABC000001234567/1230ABC00000123/' /etc/teboinfo.conf");  // as it was once stored
  EQUAL(TEBOPushserviceGetSbToken(serial, sizeof serial, token, sizeof token), 0);
  CHECK(!IsSent(2));

  Shell("echo 'pushservice_mobile_enabled=\"yes\"' >> /etc/teboinfo.conf");
  Put("/proc/sys/kernel/tebo_serial", "1230ABC000001234568\n");
  EQUAL(TEBOPushserviceGetSbToken(whole, sizeof whole, token, sizeof token), 0);  // the cut one fits this one, too
  Shell("sed -i 's/1230ABC00000123/1230ABC000001234567/' /etc/teboinfo.conf");
  EQUAL(TEBOPushserviceGetSbToken(whole, sizeof whole, token, sizeof token), -1);
  const std::string settings = Text("/etc/teboinfo.conf");
  CHECK(settings.find("pushservice_mobile_enabled=\"no\"") != std::string::npos);
  CHECK(settings.find("T1") == std::string::npos);
  EQUAL(TEBOPushserviceGetSbToken(whole, sizeof whole, token, sizeof token), 0);
  CHECK(IsSent(2));
}

TEST("an api key that the push service doesn't know is registered") {
  StartPushService("200 {\"success\":false,\"message\":\"ERR_NOTFOUND\"}\n200 {\"success\":true,\"sb_token\":\"T\"}\n");
  char reply[100];
  EQUAL(TEBOPushserviceUpdateSbToken(reply, sizeof reply), -1);
  EQUAL(Text("/tmp/auth"), "-a get -f\n-a register -f\n");
  EQUAL(TEBOPushserviceUpdateSbToken(reply, sizeof reply), 0);
}

TEST("the push service learns of accounts and mobiles, and the settings what it knows") {
  const std::string token = "pushservice_sbtoken=\"T\"\npushservice_sbserial=\"1230ABC000001234567\"\n";
  StartPushService("200 {\"success\":true}\n", token.c_str());
  const auto flag = [](const std::string &name) {
    return Shell("sed -n 's/^pushservice_" + name + "_updated=//p' /etc/teboinfo.conf");
  };
  char reply[100];
  EQUAL(TEBOPushserviceUpdateMailAccount("a@b", "router", 1, reply, sizeof reply), 0);
  EQUAL(PushPage(1), "POST /connect.php");
  EQUAL(PushBody(1),
        "target_type=mail&action=update_account&account=a%40b&event_category=router&resend_verify=true&sb_token=T&"
        "lan=ger&hostname=store1");
  EQUAL(flag("mail_account"), "\"yes\"\n");
  EQUAL(TEBOPushserviceUpdateMsnAccount("joe", "router", reply, sizeof reply), 0);
  EQUAL(PushPage(2), "POST /im.php");
  EQUAL(PushBody(2), "action=update_msn_account&bot_name=true&event_category=router&account=joe&sb_token=T");
  EQUAL(TEBOPushserviceUpdateSkypeAccount(nullptr, "router", reply, sizeof reply), 0);
  EQUAL(PushBody(3), "action=cancel_skype_account&event_category=router&sb_token=T");
  EQUAL(TEBOPushserviceUpdateMsnAccount("joe", nullptr, reply, sizeof reply), -1);
  EQUAL(TEBOPushserviceUnpairMobile("router", "7"), 0);
  EQUAL(PushBody(4), "action=unpair_mobile&event_category=router&sb_token=T&target_id=7");
  EQUAL(TEBOPushserviceGetMobileList("router", reply, sizeof reply), 0);
  EQUAL(TEBOPushserviceGetAuthToken(reply, sizeof reply), 0);
  EQUAL(PushBody(6), "action=get_auth_token&sb_token=T");
  EQUAL(TEBOPushserviceUpdateSbInfo(reply, sizeof reply), 0);
  EQUAL(PushBody(7),
        "action=sb_info&model=box&sb_version=7&sb_token=T&sb_sn=1230ABC000001234567&hostname=store1&lan=ger");
  EQUAL(flag("sb_info"), "\"yes\"\n");

  Put("/tmp/answers", "200 {\"success\":false,\"message\":\"ERR_UNAUTHORIZED\"}\n");
  EQUAL(TEBOPushserviceUpdateSbInfo(reply, sizeof reply), -1);
  EQUAL(flag("sb_info"), "\"no\"\n");
  CHECK(Text("/etc/teboinfo.conf").find("pushservice_sbtoken") == std::string::npos);
}
