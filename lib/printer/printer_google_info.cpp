#include "common/common.h"

#include <tebosdk/crypt.h>

#include "printer/printer_internal.h"

namespace {

constexpr char kSection[] = "Google Cloud Print", kAccount[] = "google account", kPassword[] = "google pass",
               kToken[] = "refresh token";

}  // namespace

int TEBOPrinterGoogleInfoSet(const PRINTER_GOOGLE_INFO *account) {
  if (!account) return RECORD(kErrBadParameter);
  if (!*account->account) return FAIL(kErrBadParameter, "google account can't be empty");
  const bool isToken = !*account->password;
  const char *secret = isToken ? account->refreshToken : account->password;
  if (!*secret) return FAIL(kErrBadParameter, "%s can't be empty", isToken ? "refresh token" : "password");
  char enciphered[512];
  if (!TLIBCryptSzEncrypt(secret, enciphered, sizeof enciphered)) return FAILED("encrypt failed");
  return SetPrinterSettings(kSection, {{kAccount, account->account}, {isToken ? kToken : kPassword, enciphered}},
                            isToken ? kPassword : nullptr);
}

int TEBOPrinterGoogleInfoGet(PRINTER_GOOGLE_INFO *account) {
  if (!account) return RECORD(kErrBadParameter);
  *account = {};
  StringHash settings;
  const char *name = ReadPrinterSettings(kSection, &settings) == 0 ? settings[kAccount] : nullptr;
  if (!name) return -1;
  CopyText(account->account, sizeof account->account, name);
  const char *password = settings[kPassword], *secret = password ? password : settings[kToken];
  if (!secret) return FAIL(kErrKeyAbsent, "Can't get password and refresh_token");
  char plain[512];
  if (!TLIBCryptSzDecrypt(secret, plain, sizeof plain)) return FAILED("decrypt failed");
  if (password)
    CopyText(account->password, sizeof account->password, plain);
  else
    CopyText(account->refreshToken, sizeof account->refreshToken, plain);
  explicit_bzero(plain, sizeof plain);
  return 0;
}
