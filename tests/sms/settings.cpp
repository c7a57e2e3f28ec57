/*
 * Checks how the settings for short messages are stored and read back together with those of the
 * provider. One file holds what users set, another the defaults, and the server name in the
 * settings picks the provider's section. The tests write these files with Put or through the
 * library, then compare what the calls return with what was set. The last test takes URLs and
 * templates apart without any file.
 */
#include <tebosdk/sms.h>

#include "tests/meanwhile.h"
#include "tests/test.h"

namespace {

constexpr char kSettings[] = "/usr/tebo/etc/tebosms.conf", kDefaults[] = "/usr/tebo/etc.defaults/tebosms.conf";

// Frees the list, so a caller can pass a fresh result straight in. No list gives an empty text.
std::string Names(PTLIBSZLIST list) {
  std::string names;
  for (int i = 0; list && i < list->count; i++) names.append(list->items[i]).append(" ");
  TLIBCSzListFree(list);
  return names;
}

}  // namespace

TEST("what is set for short messages reads back, closed to others") {
  EQUAL(TEBOSmsIsEnabled(), 0);
  Shell("mkdir -p /usr/tebo/etc");
  TEBOSMS_CONF wanted = {};
  EQUAL(TEBOSmsConfSet(&wanted), -1);  // the first settings have a password
  char server[] = "alpha", user[] = "joe", password[] = "a \"secret\" = 1", code[] = "49", phone[] = "1711234567";
  wanted.enable = 1, wanted.interval = 5, wanted.server = server, wanted.password = password;
  wanted.phone1Code = code, wanted.phone1Number = phone;
  EQUAL(TEBOSmsConfSet(&wanted), 0);
  EQUAL(Shell("stat -c %a " + std::string(kSettings)), "600\n");
  // The file must not show the password as it was typed, though TEBOSmsGet gives it back below.
  EQUAL(Text(kSettings).find("secret"), std::string::npos);
  Shell("chmod 644 " + std::string(kSettings));
  // Even reading closes the file again when somebody has opened it to others.
  EQUAL(TEBOSmsIsEnabled(), 1);
  EQUAL(Shell("stat -c %a " + std::string(kSettings)), "600\n");
  wanted.password = nullptr, wanted.user = user;  // the password stays
  Shell("chmod 644 " + std::string(kSettings));
  EQUAL(TEBOSmsConfSet(&wanted), 0);
  EQUAL(Shell("stat -c %a " + std::string(kSettings)), "600\n");
  char tooLong[146] = "";
  // The array began as zeros, so its last byte still ends the text: 145 letters, which is too
  // long.
  memset(tooLong, 'x', sizeof tooLong - 1);
  wanted.password = tooLong;
  EQUAL(TEBOSmsConfSet(&wanted), -1);

  TEBOSMS sms;
  EQUAL(TEBOSmsGet(&sms), -1);  // nobody knows the provider
  Put(kDefaults,
      "[tebosms]\n\tsms_enable=\"no\"\n[alpha]\n\tport=\"80\"\n\turl=\"http://a.test/?api_id=7&x=7\"\n\ttemplate="
      "\"http://a.test/?to=@@PHONE@@&api_id=7&x=7\"\n\tsepchar=\"+\"\n\tneedssl=\"no\"\n[beta]\n\tport=\"1\"\n");
  EQUAL(TEBOSmsGet(&sms), 0);
  EQUAL(sms.provider, "alpha");
  EQUAL(sms.urlTemplate, "http://a.test/?to=@@PHONE@@&api_id=7&x=7");
  EQUAL(sms.sepChar, "+");
  EQUAL(sms.user, user);
  EQUAL(sms.password, password);
  EQUAL(sms.phone1, "491711234567");
  EQUAL(sms.phone2, "");
  EQUAL(sms.port, 80);
  EQUAL(sms.needSsl, 0);
  EQUAL(sms.intervalMinutes, 5);
  EQUAL(sms.intervalOn, 1);
  EQUAL(sms.textFolder, nullptr);
  TEBOSmsFree(&sms);
  // The first call must leave nothing behind that a second one would free again.
  TEBOSmsFree(&sms);
  Shell("sed -i s/yes/YES/ " + std::string(kSettings));
  // YES in capitals doesn't count as yes.
  EQUAL(TEBOSmsIsEnabled(), 0);
}

TEST("a new password for short messages stays, whoever sets the rest at the same moment") {
  Shell("mkdir -p /usr/tebo/etc");
  TEBOSMS_CONF wanted = {};
  char password[] = "00";
  wanted.password = password;
  // There has to be a password already, or the others' settings, which bring none, would be
  // refused.
  EQUAL(TEBOSmsConfSet(&wanted), 0);
  const Meanwhile others([] {
    // A null password keeps the stored one. That takes reading the old settings and writing them
    // back; if another process could write in between, the old password would return.
    constexpr TEBOSMS_CONF kRest = {};
    TEBOSmsConfSet(&kRest);
  });
  for (int i = 0; i < 40; i++) {
    // wanted points to this buffer, so it now asks for the new password. Two digits and the end
    // just fit.
    snprintf(password, sizeof password, "%d", i);
    EQUAL(TEBOSmsConfSet(&wanted), 0);
    usleep(2000);
    TEBOSMS_CONF *found = TEBOSmsConfGet();
    CHECK(found);
    EQUAL(found->password, password);
    TEBOSmsConfFree(found);
  }
}

TEST("users add providers, and change those that the system knows") {
  Put(kDefaults,
      "[tebosms]\n\tsms_enable=\"no\"\n[alpha]\n\tport=\"80\"\n\turl=\"http://a.test/?api_id=7&x=7\"\n\ttemplate="
      "\"http://a.test/?to=@@PHONE@@&api_id=7&x=7\"\n\tsepchar=\" \"\n\tneedssl=\"no\"\n[beta]\n\tport=\"1\"\n");
  Put(kSettings, "[tebosms]\n\tsms_enable=\"no\"\n");
  // The URL and the template both change, but only in api_id: x=7 stays.
  EQUAL(TEBOSmsTemplateReplaceApiId("alpha", "1234"), 0);
  TEBOSMS_PROVIDER *alpha = TEBOSmsProviderGet("alpha");
  CHECK(alpha);
  EQUAL(alpha->url, "http://a.test/?api_id=1234&x=7");
  EQUAL(alpha->urlTemplate, "http://a.test/?to=@@PHONE@@&api_id=1234&x=7");
  EQUAL(alpha->sepChar, " ");
  EQUAL(TEBOSmsProviderGet("beta"), nullptr);  // not whole
  EQUAL(TLIBCErrGet(), kErrKeyAbsent);

  char gamma[] = "gamma", settings[] = "tebosms", *const name = alpha->name;
  alpha->name = gamma;
  EQUAL(TEBOSmsProviderSet(alpha, nullptr), 0);
  // The call before has added gamma, so the name is taken now.
  EQUAL(TEBOSmsProviderSet(alpha, nullptr), -1);
  EQUAL(TEBOSmsProviderSet(alpha, "alpha"), -1);  // two would have the name
  // There is no delta whose settings could be replaced.
  EQUAL(TEBOSmsProviderSet(alpha, "delta"), -1);
  // Messages go on when the provider that sends them gets another name.
  char delta[] = "delta", word[] = "x";
  const TEBOSMS_CONF conf{1, 0, gamma, word, word, word, word, word, word};
  EQUAL(TEBOSmsConfSet(&conf), 0);
  alpha->name = delta;
  // The stored server name has to follow from gamma to delta, or TEBOSmsGet would find no provider
  // for it.
  EQUAL(TEBOSmsProviderSet(alpha, "gamma"), 0);
  TEBOSMS sms{};
  EQUAL(TEBOSmsGet(&sms), 0);
  TEBOSmsFree(&sms);
  alpha->name = gamma;
  EQUAL(TEBOSmsProviderSet(alpha, "delta"), 0);
  alpha->name = settings;
  // That is the name of the section with the settings themselves.
  EQUAL(TEBOSmsProviderSet(alpha, "gamma"), -1);
  // The free must get the pointer that the library put there, not a local array.
  alpha->name = name;
  TEBOSmsProviderFree(alpha);
  // beta is listed although it isn't whole, and alpha only once although it was changed.
  EQUAL(Names(TEBOSmsProviderEnum()), "alpha beta gamma ");
  CHECK(Text(kSettings).starts_with("[tebosms]\n"));
}

TEST("a provider's URL is taken apart") {
  PTLIBSZHASH pairs = nullptr;
  EQUAL(TEBOSmsTemplatePairParse("http://a.test/send", &pairs), -1);
  // At the end of a URL a c without = is refused. Between other pairs, as below, it gets an empty
  // value.
  EQUAL(TEBOSmsTemplatePairParse("http://a.test/?a=1&b=2&c", &pairs), -1);
  EQUAL(TLIBCErrGet(), kErrMalformed);
  EQUAL(TEBOSmsTemplatePairParse("http://a.test/?a=1&b=@@ID@@ x&c&d=e=f", &pairs), 0);
  // The value ends at the blank, and x is dropped.
  EQUAL(TLIBCSzHashGetValue(pairs, "b"), "@@ID@@");
  EQUAL(TLIBCSzHashGetValue(pairs, "c"), "");
  // Only the first = separates key and value.
  EQUAL(TLIBCSzHashGetValue(pairs, "d"), "e=f");
  TLIBCSzHashFree(pairs);
  PTLIBSZLIST values = nullptr;
  EQUAL(TEBOSmsTemplatePairValueParse("a=1&b=&c=3&d=4&e=5", &values), 0);
  // The empty value of b is left out.
  EQUAL(Names(values), "1 3 4 5 ");
  EQUAL(TEBOSmsTemplateParamTypeGet("@@PHONE@@"), 3);
  EQUAL(TEBOSmsTemplateParamTypeGet("@@ID@@"), 6);
  // 0 stands for a placeholder that isn't known.
  EQUAL(TEBOSmsTemplateParamTypeGet("@@NAME@@"), 0);
}
