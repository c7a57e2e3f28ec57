#include "common/config_text.h"

#include "tests/test.h"

TEST("a configuration that is taken back keeps what others have changed in it meanwhile") {
  const struct {
    const char *old, *replacement, *now, *result;
  } cases[] = {
      {"# mine\n\nIP=1", "# mine\nIP=2\n", "# mine\nIP=2\n",
       "# mine\n\nIP=1"},  // nothing: it is as it was, to the byte
      {"IP=1", "IP=2\n", "IP=2\nDNS=\"7 8\"\n# note",
       "IP=1\nDNS=\"7 8\"\n# note\n"},  // lines without an end, a comment
      {"", "IP=2\n", "IP=2\n", ""},     // there was no file
      {"", "IP=2\n", "IP=2\nDNS=7\n", "DNS=7\n"},
      {"IP=1\n", "", "DNS=7\n", "IP=1\nDNS=7\n"},  // there was to be none
      {"IP=1\nDNS=7\n", "IP=2\nDNS=7\n", "", "IP=1\nDNS=7\n"},
      {"IP=1\n", "IP=2\n", " IP=\"2\" \nDNS=7\n",
       "IP=1\nDNS=7\n"},                         // another program writes the same value its own way
      {"IP=1\n", "IP=2\n", "IP=3\n", "IP=3\n"},  // both have changed it: the last one counts
      {"IP=1\nDNS=7\n# old\n", "IP=2\nDNS=7\n# old\n", "IP=2\n", "IP=1\n"},
      {"IP=1\nDNS=7\n", "IP=2\nDNS=7\n", "IP=2\nDNS=\n", "IP=1\nDNS=\n"},
      {"DNS=7\nDNS=8\n", "DNS=7\nDNS=8\nIP=2\n", "DNS=7\nIP=2\n", "DNS=7\n"},  // a key that stands there twice
  };
  for (const auto &each : cases) EQUAL(WithLaterChanges(each.old, each.replacement, each.now), each.result);
}
