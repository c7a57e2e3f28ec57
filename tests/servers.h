// Servers that a test case speaks to over TLS, in its copy of the machine: tests/machine/mail-server and web-server.
#pragma once

#include "base/deadline.h"
#include "tests/test.h"

inline bool Appears(const std::string &path) {
  for (Deadline end(60); access(path.c_str(), F_OK) != 0;)
    if (!end.Sleep()) return false;
  return true;
}

// One certificate for all of them, which nobody trusts yet.
inline void MakeCertificate() {
  Shell(
      "ip link set lo up; cd /tmp && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout "
      "key.pem -out certificate.pem -subj /CN=mail.test -addext "
      "subjectAltName=DNS:mail.test,DNS:sms.test,DNS:push.test 2> /dev/null && "
      "echo 127.0.0.1 mail.test sms.test push.test >> /etc/hosts");
}
inline void TrustCertificate() { Shell("cat /tmp/certificate.pem >> /etc/ssl/certs/ca-certificates.crt"); }

inline void StartMailServer() {
  Shell("tests/machine/mail-server > /tmp/mail-server.log 2>&1 &");
  CHECK(Appears("/tmp/ready.25") && Appears("/tmp/ready.465"));
}
inline void StartWebServer(const char *answers) {
  Put("/tmp/answers", answers);
  Shell("tests/machine/web-server > /tmp/web-server.log 2>&1 &");
  CHECK(Appears("/tmp/ready.443"));
}
