/*
 * Checks the settings that a bind writes: the client's file, the password, the name service's
 * databases, the folder for homes, and the filters and maps of a profile. Each test puts a file in
 * place, calls the library and compares the file's text or what a getter reads back. Much of it is
 * about failure: a call that is refused or broken off has to leave the earlier file whole. Value,
 * Profile and SearchFor spare the tests the buffers and the freeing.
 */
#include <tebosdk/ldap.h>

#include "tests/faults.h"
#include "tests/ldap/directory.h"

namespace {

constexpr char kTemplate[] = "/usr/tebo/etc.defaults/nslcd.conf.template";
constexpr char kSwitch[] = "/etc/nsswitch.conf";

// Any failure of the getter gives "none", so a missing setting and an unreadable file look the
// same here.
std::string Value(int (*get)(char *, size_t)) {
  char text[64];
  return get(text, sizeof text) == 0 ? text : "none";
}

// Owns both tables. The calls that fill them take the address of the pointer and may change it, so
// the destructor frees what the pointers hold at the end. A copy would free the same tables twice.
struct Profile {
  PTLIBSZHASH filters = TLIBCSzHashAlloc(0), maps = TLIBCSzHashAlloc(0);
  ~Profile() {
    TLIBCSzHashFree(filters);
    TLIBCSzHashFree(maps);
  }
};

// Kind 0 asks for users and 1 for groups. The text is put together before the option is freed, as
// it is made from the option's own fields.
std::string SearchFor(int kind) {
  LDAP_SEARCH_OPTION *option = TEBOLDAPSearchOptionAlloc();
  EQUAL(TEBOLDAPSearchOptionGet(option, kind), 0);
  std::string text = Format("%s | %s", option->szFilter, option->szAttr);
  TEBOLDAPSearchOptionFree(option);
  return text;
}

}  // namespace

TEST("the client's settings are changed one by one, and the rest of the file stays") {
  Shell("mkdir -p /usr/tebo/etc");
  EQUAL(Value(TEBOLDAPUriGet), "none");
  EQUAL(TEBOLDAPSSLTypeGetFromNslcd(), 0);
  // There is no client file yet, so the first change starts from this template. Of the two uri
  // lines one is left, at the place of the first, and base_x stays because names are compared
  // whole.
  Put(kTemplate, "# client\nuri ldap://old\nuri ldap://older\nbase_x 1\ntls_reqcert never\n");
  EQUAL(TEBOLDAPClientConfSet("ldaps://new", "dc=corp", "cn=admin,dc=corp"), 0);
  CHECK(Text(kClientConf).starts_with("# client\nuri ldaps://new\nbase_x 1\ntls_reqcert never\n"));
  EQUAL(Value(TEBOLDAPUriGet), "ldaps://new");
  EQUAL(Value(TEBOLDAPBaseDNGet), "dc=corp");
  EQUAL(Value(TEBOLDAPBindDNGet), "cn=admin,dc=corp");
  EQUAL(TEBOLDAPNslcdConfSetOne("binddn", "", 1), 0);
  EQUAL(Value(TEBOLDAPBindDNGet), "none");
  // The value's case doesn't matter: START_tls reads as 2, and no setting at all reads as 0.
  EQUAL(TEBOLDAPNslcdConfSetOne("ssl", "START_tls", 0), 0);
  EQUAL(TEBOLDAPSSLTypeGetFromNslcd(), 2);

  const std::string before = Text(kClientConf);
  // The line break would make "uid root" a setting of its own, so the value is refused and the
  // file stays as it was.
  EQUAL(TEBOLDAPNslcdConfSetOne("base", "dc=x\nuid root", 0), -1);
  EQUAL(Text(kClientConf), before);
  char copy[64];
  // Both files exist, and the copy is taken from the client's own, not from the template. It has
  // another path, which is written to the buffer.
  EQUAL(TEBOLDAPGenTmpConf(kClientConf, kTemplate, copy, sizeof copy), 0);
  CHECK(strcmp(copy, kClientConf) != 0);
  EQUAL(Text(copy), before);

  char value[64];
  // Blanks around a value are cut and those inside it stay. The result is 1 for a name that is
  // found, even if its value is empty, and "ur" doesn't match uri.
  Put("/tmp/conf", "uri  \t ldap://x y \nbase\n");
  EQUAL(TEBOLDAPInfoGetFromConf("/tmp/conf", "uri", value, sizeof value), 1);
  EQUAL(value, "ldap://x y");
  EQUAL(TEBOLDAPInfoGetFromConf("/tmp/conf", "base", value, sizeof value), 1);
  EQUAL(value, "");
  EQUAL(TEBOLDAPInfoGetFromConf("/tmp/conf", "ur", value, sizeof value), 0);
}

TEST("a configuration that can't be read is not replaced") {
  // A folder in the file's place exists but can't be read. Starting afresh from the template would
  // lose settings, so the call fails.
  Shell(Format("mkdir -p %s", kClientConf));
  EQUAL(TEBOLDAPNslcdConfSetOne("uri", "ldap://x", 0), -1);
  // Now the client's file is missing and the template is the unreadable one: no half-made file may
  // appear.
  Shell(Format("rmdir %s; mkdir -p %s", kClientConf, kTemplate));
  EQUAL(TEBOLDAPNslcdConfSetOne("uri", "ldap://x", 0), -1);
  CHECK(access(kClientConf, F_OK) != 0);
}

TEST("the password is for root alone and comes back whole") {
  char password[16];
  EQUAL(TEBOLDAPSecretSet(nullptr), 0);
  EQUAL(TEBOLDAPSecretGet(password, sizeof password), -1);
  EQUAL(TLIBCErrGet(), kErrOpen);
  // With the umask cleared, mode 600 has to come from the call itself, and a file that is already
  // there must end up with it too.
  umask(0);
  Put("/usr/tebo/etc/private/ldap.secret", "old\n");
  EQUAL(TEBOLDAPSecretSet(" 14 letters: x"), 0);
  EQUAL(Shell("stat -c '%a %U' /usr/tebo/etc/private/ldap.secret"), "600 root\n");
  EQUAL(TEBOLDAPSecretGet(password, sizeof password), 0);
  EQUAL(password, " 14 letters: x");
  // The file ends the password with a line break, so a buffer of 16 takes 14 letters, the break
  // and the final zero. With 15 letters it would need 17, and the call fails rather than give a
  // shortened password.
  EQUAL(TEBOLDAPSecretSet("15 letters: xxx"), 0);
  EQUAL(TEBOLDAPSecretGet(password, sizeof password), -1);
  EQUAL(TLIBCErrGet(), kErrFailure);
  EQUAL(TEBOLDAPSecretSet("two\nlines"), -1);
  EQUAL(TEBOLDAPSecretSet(nullptr), 0);
  CHECK(access("/usr/tebo/etc/private/ldap.secret", F_OK) != 0);
}

TEST("a service is added to a database of the name service, and leaves with its conditions") {
  // Adding twice changes nothing, and a new service goes before a comment. A condition in brackets
  // belongs to the service before it: if [NOTFOUND=return] stayed behind, it would apply to files,
  // and winbind would no longer be asked for users that files doesn't know. ldapdb is another
  // service, and words after # don't count.
  const struct {
    const char *before;
    int add;
    const char *after;
  } lines[] = {{"passwd: files", 1, "passwd: files ldap"},
               {"passwd: files  ldap", 1, "passwd: files  ldap"},
               {"passwd: files ldap winbind", 0, "passwd: files winbind"},
               {"passwd: files ldap [NOTFOUND=return] winbind", 0, "passwd: files winbind"},
               {"passwd: files ldapdb # ldap", 0, "passwd: files ldapdb # ldap"},
               {"passwd: files # all", 1, "passwd: files ldap # all"},
               {"group: files", 1, "group: files\npasswd: files ldap"},
               {"group: files", 0, "group: files"}};
  for (const auto &[before, add, after] : lines) {
    Put(kSwitch, std::string(before) + "\n");
    EQUAL(TEBOLDAPNssSet("passwd", "ldap", add), 0);
    EQUAL(Text(kSwitch), std::string(after) + "\n");
  }
  unlink(kSwitch);
  EQUAL(TEBOLDAPNssSet("passwd", "ldap", 1), -1);
  EQUAL(TLIBCErrGet(), kErrVanished);
  // Without the file the call fails, unless there is a default one to start from.
  Put("/etc.defaults/nsswitch.conf", "passwd: files\n");
  EQUAL(TEBOLDAPNssSet("passwd", "ldap", 1), 0);
  EQUAL(Text(kSwitch), "passwd: files ldap\n");
}

TEST("leaving the directory doesn't shut a domain's users out, nor does a failure at any moment") {
  const std::string domain = "passwd: files winbind\nshadow: files winbind\ngroup: files winbind\nhosts: files\n";
  const std::string both =
      "passwd: files ldap winbind\nshadow: files ldap winbind\ngroup: files ldap winbind\nhosts: files\n";
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=ads\n\trealm=LAB.TEST\n");
  for (const Fault fault : {kKilled, kRefused}) {
    Put(kSwitch, domain);
    SpoilEachWrite(
        fault, [] { return TEBOLDAPModuleSet(1) == 0; },
        [&](bool, bool done) {
          // All three databases change together or none does: a file with only passwd changed
          // would match neither text. Once the call has reported success, only the new text will
          // do.
          const std::string now = Text(kSwitch);
          CHECK(now == both || (!done && now == domain));
          Put(kSwitch, domain);
        },
        1);
  }
  EQUAL(TEBOLDAPModuleSet(1), 0);
  EQUAL(TEBOLDAPModuleSet(0), 0);
  EQUAL(Text(kSwitch), domain);
  // With security=ads winbind stayed when ldap left. Without a domain it goes as well.
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tsecurity=user\n");
  EQUAL(TEBOLDAPModuleSet(0), 0);
  EQUAL(Text(kSwitch), "passwd: files\nshadow: files\ngroup: files\nhosts: files\n");
}

TEST("the homes of the directory's users have a folder that only root writes to") {
  Put(kClientConf, "login_suffix corp.test\n");
  // The file in the way has to give place to a folder, and the mode must be 755 in spite of the
  // umask, which alone would make it 700. The second call finds the folder and succeeds too.
  Put("/var/services/homes/@LH-CORP.TEST", "a file in its place");
  umask(077);
  EQUAL(TEBOLDAPHomeCreate(), 0);
  EQUAL(TEBOLDAPHomeCreate(), 0);
  EQUAL(Shell("stat -c '%a %F' /var/services/homes/@LH-CORP.TEST"), "755 directory\n");
  // The suffix becomes part of a path. Its four steps up from /var/services/homes/@LH-X would end
  // at /tmp/y, so it is refused.
  Put(kClientConf, "login_suffix x/../../../../tmp/y\n");
  EQUAL(TEBOLDAPHomeCreate(), -1);
}

TEST("a profile that is read and written again shuts out the same accounts") {
  // More than 250 characters long, since a filter cut short on its way would no longer shut out
  // the closed accounts.
  const std::string closed = "(&(objectClass=posixAccount)(!(description=closed for " + std::string(200, 'x') + ")))";
  const std::string lines =
      "filter passwd " + closed + "\nfilter group (cn=team a)\nmap passwd homeDirectory \"/h o/$uid\"\n";
  Put(kClientConf, "uri ldap://x\n#filter shadow (a=b)\n" + lines + "Filter shadow a=b\n");
  Profile profile;
  EQUAL(TEBOLDAPNslcdProfileGet(kClientConf, &profile.filters, &profile.maps), 0);
  // The table holds a filter without its outer brackets, and writing puts them back. The shadow
  // filter has none, so it reads as empty and is gone from the written file. Keys of maps are the
  // database and the attribute with a blank between.
  EQUAL(TLIBCSzHashGetValue(profile.filters, "passwd"), closed.substr(1, closed.size() - 2));
  EQUAL(TLIBCSzHashGetValue(profile.filters, "shadow"), "");
  EQUAL(TLIBCSzHashGetValue(profile.maps, "group memberUid"), "");
  EQUAL(TEBOLDAPNslcdProfileSet(kClientConf, profile.filters, profile.maps), 0);
  std::string written = Text(kClientConf);
  // Both sides are sorted because the order of the lines may change, but not their contents.
  EQUAL(Shell(Format("sort %s", kClientConf)), Shell("sort <<'E'\nuri ldap://x\n#filter shadow (a=b)\n" + lines + "E"));

  // A filter with a slip leaves the old one in force.
  TLIBCSzHashSetValue(&profile.filters, "passwd", "(uid=a");
  TLIBCSzHashSetValue(&profile.filters, "group", "cn=b");
  // The result is 0 although the passwd filter lacks a bracket: it is skipped, the good group
  // filter is written, and only the error code tells.
  EQUAL(TEBOLDAPNslcdProfileSet(kClientConf, profile.filters, profile.maps), 0);
  EQUAL(TLIBCErrGet(), kErrMalformed);
  written = Text(kClientConf);
  CHECK(written.find("filter passwd " + closed + "\n") != std::string::npos);
  CHECK(written.find("filter group (cn=b)\n") != std::string::npos);
  // A line break in a map is worse than a slip, as it would add a line, so here nothing is
  // written.
  TLIBCSzHashSetValue(&profile.maps, "passwd uid", "cn\nuid root");
  EQUAL(TEBOLDAPNslcdProfileSet(kClientConf, profile.filters, profile.maps), -1);
  EQUAL(Text(kClientConf), written);
}

TEST("users and groups are searched as the profile says") {
  // Without a profile the defaults hold. HASH(name) is searched by the attribute inside it, and a
  // hash without its closing bracket falls back to the default.
  const struct {
    const char *conf, *users, *groups;
  } profiles[] = {{"uri x\n", "objectClass=posixAccount | uid", "objectClass=posixGroup | cn"},
                  {"filter passwd (&(a=b)(c=d e))\nmap passwd uid sAMAccountName\nmap group cn HASH(name)\n",
                   "&(a=b)(c=d e) | sAMAccountName", "objectClass=posixGroup | name"},
                  {"map passwd uid hash(cn\n", "objectClass=posixAccount | uid", "objectClass=posixGroup | cn"}};
  for (const auto &[conf, users, groups] : profiles) {
    Put(kClientConf, conf);
    EQUAL(SearchFor(0), users);
    EQUAL(SearchFor(1), groups);
  }
}
