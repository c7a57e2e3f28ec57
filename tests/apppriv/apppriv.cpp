#include <tebosdk/user.h>

#include "tests/apppriv/rules.h"

namespace {

std::string Verdicts(const char *user, const char *client) {
  PTLIBSZHASH verdicts = TLIBAppPrivUserHashGet(user, client);
  CHECK(verdicts);
  std::string text;
  for (const char *app : {"FTP", "Web", "Files"})
    if (const char *verdict = TLIBCSzHashGetValue(verdicts, app)) text += std::string(app) + "=" + verdict + ' ';
  TLIBCSzHashFree(verdicts);
  return text;
}

}  // namespace

TEST("an address rule matches what Python's ipaddress says") {
  Put("/tmp/cases.py", R"(
import ipaddress, random
random.seed(7)
def near(network):  # an address in the network or just outside
  bits = network.max_prefixlen
  number = int(network.network_address) ^ random.getrandbits(bits) >> random.randint(0, bits)
  return type(network.network_address)(number)
for i in range(3000):
  kind, bits = random.choice([(ipaddress.IPv4Network, 32), (ipaddress.IPv6Network, 128)])
  number = random.getrandbits(bits) | 1 << (bits - 1)
  prefix = random.randint(1, bits)
  network = kind((number, prefix), strict=False)
  mask = str(network.netmask) if bits == 32 and random.random() < 0.5 else str(prefix)
  client = near(network)
  print(f'{network.network_address}/{mask} {client} {int(client in network)}')
)");
  int seen[2] = {};
  const std::string cases = Shell("/usr/bin/python3 /tmp/cases.py");
  for (const std::string_view line : Split(std::string_view(cases), "\n")) {
    const auto fields = Split(line);
    PTLIBSZLIST entry = TLIBCSzListAlloc(1), present = TLIBCSzListAlloc(1), standard = TLIBCSzListAlloc(1);
    TLIBCSzListPush(&entry, std::string(fields[0]).c_str());
    char client[46];
    EQUAL(TEBOAppPrivRuleGetIPList(entry, &present, &standard), 0);
    EQUAL(present->items[0], std::string(fields[0]));
    EQUAL(TEBOAppPrivIPToStandardFormat(std::string(fields[1]).c_str(), client, sizeof client), 0);
    const int matches = AppPrivIPMatch(standard->items[0], client);
    if (matches != (fields[2] == "1")) TestFailed(__FILE__, __LINE__, std::string(line));
    seen[matches]++;
    for (PTLIBSZLIST list : {entry, present, standard}) TLIBCSzListFree(list);
  }
  CHECK(seen[0] > 300 && seen[1] > 300);
}

TEST("an entry that is no address makes the whole rule fail, and the others are read as they were written") {
  for (const char *entry : {"abc", "10.0.0.0/33", "10.0.0.0/-0", "10.0.0.0/255.0.255.0", "10.0.0.0/", "::1/129",
                            "fe80::/255.0.0.0", "10.0.0.1/x"}) {
    EQUAL(SetRules({std::string("2 0 FTP +10.0.0.0/8 -") + entry}), -1);
    EQUAL(TLIBCErrGet(), kErrBadAddress);
  }
  EQUAL(SetRules({"2 0 FTP"}), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  EQUAL(StoredRules(), "");
  EQUAL(Shell("stat -c '%U %a' /etc/teboappprivilege.db"), "root 644\n");

  EQUAL(SetRules({"2 0 FTP +10.0.0.0/8 +10.0.0.0/255.0.0.0 +FE80:0::0/10 +::ffff:10.1.2.3 +::ffff:10.0.0.0/104"}), 0);
  const std::string stored = "2 0 FTP +10.0.0.0/8 +10.0.0.0/255.0.0.0 +fe80::/10 +10.1.2.3 +::ffff:10.0.0.0/104; ";
  EQUAL(StoredRules(), stored);
  EQUAL(SetRules({stored.substr(0, stored.size() - 2)}), 0);
  EQUAL(StoredRules(), stored);
}

TEST("a user may use what his rules, his groups' and the default say, and a denial wins") {
  PutStaff();
  EQUAL(SetRules({"0 1026 FTP +192.168.1.0/24", "1 65540 Web +0.0.0.0", "2 0 Web -10.0.0.0/255.0.0.0",
                  "2 0 Files +0.0.0.0"}),
        0);
  const struct {
    const char *user, *client, *verdicts;
  } cases[] = {
      {"ann", "192.168.1.7", "FTP=allow Web=allow Files=allow "},
      {"ann", "192.168.2.7", "Web=allow Files=allow "},
      {"ann", "10.1.2.3", "Web=deny Files=allow "},
      {"ann", "0.0.0.0", "FTP=custom Web=custom Files=allow "},
      {"bob", "192.168.1.7", "Files=allow "},
  };
  for (const auto &each : cases) EQUAL(Verdicts(each.user, each.client), each.verdicts);
  EQUAL(TLIBAppPrivUserHas("ann", "FTP", "192.168.1.7"), 1);
  EQUAL(TLIBAppPrivUserHas("ann", "FTP", "192.168.2.7"), 0);
  EQUAL(TLIBAppPrivUserHas("Admin", "FTP", "10.1.2.3"), 1);
  EQUAL(TLIBAppPrivUserHas("guest", "Files", "10.1.2.3"), 0);
  EQUAL(SetRules({"0 1026 FTP -0.0.0.0"}), 0);  // in the place of the old one
  EQUAL(Verdicts("ann", "192.168.1.7"), "FTP=deny Web=allow Files=allow ");
  EQUAL(TLIBAppPrivUserHashGet("nobody here", "10.1.2.3"), nullptr);

  PTLIBSZLIST groups = TLIBCSzListAlloc(0);
  TLIBCSzListPush(&groups, "staff");
  for (const int withDefault : {0, 1}) {
    PTLIBSZHASH preview = TLIBAppPrivGroupPreviewHashGet(groups, "10.1.2.3", withDefault);
    EQUAL(TLIBCSzHashGetValue(preview, "Web"), withDefault ? "deny" : "allow");
    EQUAL(TLIBCSzHashPairNum(preview), 1 + withDefault);
    TLIBCSzHashFree(preview);
  }
  TLIBCSzListFree(groups);
}

TEST("somebody of a directory has no rights while it doesn't tell his groups, and local users keep theirs") {
  PutStaff();
  Put("/etc/passwd", Text("/etc/passwd") + "kim@corp.test:x:5100:100::/:/bin/sh\n");  // known from an earlier answer
  EQUAL(SetRules({"1 5101 FTP -0.0.0.0", "2 0 FTP +0.0.0.0"}), 0);
  for (const char *groups : {"files", "files ldap"}) {
    Put("/etc/nsswitch.conf", Format("passwd: files\ngroup: %s\n", groups));
    EQUAL(TLIBAppPrivUserHas("kim@corp.test", "FTP", "10.1.2.3"), strcmp(groups, "files") == 0);
    EQUAL(TLIBAppPrivUserHas("ann", "FTP", "10.1.2.3"), 1);
  }
}

TEST("somebody of a directory who has the number of a local account gets none of its rights, and gives it none") {
  PutStaff();
  Put("/etc/passwd", "kim@corp.test:x:1026:100::/:/bin/sh\n" + Text("/etc/passwd"));
  Put("/etc/nsswitch.conf", "passwd: files\ngroup: files\n");
  EQUAL(SetRules({"0 1026 FTP +0.0.0.0", "1 100 Web +0.0.0.0", "0 1026 Files -0.0.0.0", "2 0 Files +0.0.0.0"}), 0);
  for (const char *user : {"ann", "kim@corp.test"}) {
    std::string apps;
    for (const char *app : {"FTP", "Web", "Files"})
      apps += std::to_string(TLIBAppPrivUserHas(user, app, "fe80::1%eth0"));
    EQUAL(apps, strcmp(user, "ann") == 0 ? "110" : "000");  // a denial may be meant for either
  }
  EQUAL(TLIBAppPrivUserAddOne("kim@corp.test", "Mail"), -1);
  EQUAL(TLIBAppPrivUserHas("ann", "Mail", "10.1.2.3"), 0);
}

TEST("rules that can be read in part only let nobody in") {
  PutStaff();
  std::vector<std::string> rules = {"2 0 FTP +0.0.0.0"};
  for (int i = 0; i < 100; i++) rules.push_back(Format("0 1027 app%d +10.0.0.%d/255.255.255.255", i, i));
  rules.emplace_back("1 65540 FTP -10.9.9.9 -0.0.0.0");
  EQUAL(SetRules(rules), 0);
  EQUAL(TLIBAppPrivUserHas("bob", "FTP", "10.1.2.3"), 1);
  EQUAL(TLIBAppPrivUserHas("ann", "FTP", "10.1.2.3"), 0);
  std::string database = Text("/etc/teboappprivilege.db");
  constexpr size_t kPage = 4096;
  database.replace(database.find("10.9.9.9") / kPage * kPage, kPage, kPage, 'x');
  Put("/etc/teboappprivilege.db", database);
  EQUAL(TLIBAppPrivUserHas("ann", "FTP", "10.1.2.3"), 0);
}

TEST("where nobody says from where, the first rule holds but for later denials") {
  PutStaff();
  EQUAL(SetRules({"0 1027 FTP +0.0.0.0", "2 0 FTP +10.0.0.0/8", "0 1027 Web +10.0.0.0/8", "2 0 Web +0.0.0.0",
                  "0 1027 Files +0.0.0.0", "0 1026 Files -0.0.0.0", "2 0 Files -10.0.0.0/8"}),
        0);
  EQUAL(Verdicts("bob", "0.0.0.0"), "FTP=allow Web=custom Files=custom ");
  EQUAL(Verdicts("ann", "0.0.0.0"), "FTP=custom Web=allow Files=deny ");
  EQUAL(TLIBUserPrivilegeHas("bob", "Files"), 1);
}

TEST("a rule that an older version stored holds no other IPv4 clients than it names") {
  PutStaff();
  EQUAL(SetRules({"2 0 FTP +192.168.1.0/24"}), 0);
  Shell(
      "/usr/bin/python3 -c \"import sqlite3; d = sqlite3.connect('/etc/teboappprivilege.db'); d.execute('UPDATE "
      "AppPrivRule SET "
      "AllowIPStd = replace(AllowIPStd, chr(47) || 120, chr(47) || 24)'.replace('chr(47)', 'char(47)')); d.commit()\"");
  EQUAL(Verdicts("bob", "192.168.1.9"), "FTP=allow ");
  EQUAL(Verdicts("bob", "8.8.8.8"), "");
}
