/*
 * Checks the advanced options in smbinfo.conf and the cluster keys in smb.conf by writing them,
 * reading them back and comparing the text. The second argument of TEBOSMBAdvConfSet chooses which
 * kinds of option are written; all other lines must survive. Several tests reuse one structure, so
 * old values in it show whether a read really replaces each field.
 */
#include <tebosdk/wins.h>

#include "tests/test.h"

static const char kOptions[] = "/usr/tebo/etc/smbinfo.conf";

TEST("advanced options of the file service are read, and written by kind") {
  static SMB_ADV_CONF conf;
  // Set beforehand to show that reading clears the field even when there is no file.
  conf.logLevel = 7;
  EQUAL(TEBOSMBAdvConfGet(&conf), 0);
  EQUAL(conf.logLevel + conf.winbindExpandGroups, 0);
  // Writing, unlike reading, needs the file to exist.
  EQUAL(TEBOSMBAdvConfSet(conf, 3), -1);
  EQUAL(TLIBCErrGet(), kErrVanished);

  // The depth is accepted from 1 to 99; 0, 100, "abc" and a missing key give 1. The masks count as
  // default only as the pair 0755 and 0744. "Yes" with a capital isn't taken as yes here.
  const struct {
    const char *lines;
    int depth, masks, links;
  } kRead[] = {{"winbind expand groups=0\ndirectory mask=0755\ncreate mask=0700\n", 1, 0, 0},
               {"winbind expand groups=100\ndirectory mask=0755\ncreate mask=0744\n", 1, 1, 0},
               {"winbind expand groups=abc\nfollow symlinks=Yes\n", 1, 0, 0},
               {"winbind expand groups=99\nfollow symlinks=yes\n", 99, 0, 1},
               {"follow symlinks=yes\n", 1, 0, 1}};
  for (const auto &[lines, depth, masks, links] : kRead) {
    Put(kOptions, std::string("[global]\n") + lines);
    EQUAL(TEBOSMBAdvConfGet(&conf), 0);
    EQUAL(conf.winbindExpandGroups, depth);
    EQUAL(conf.blDefaultMasks, masks);
    EQUAL(conf.blFollowSymlinks, links);
  }

  // Both lines have to survive: the first is an unknown key, the second an option that isn't of
  // the kind written below, although conf has 0 for it.
  Put(kOptions, "[global]\n    other=kept\n    server signing=yes\n");
  conf = {};
  // Some fields give more than a line of their own name: wide links brings "allow insecure
  // widelinks" along, and the dirsort flag becomes a "vfs objects" line.
  conf.blWideLinks = conf.blVfsDirsort = 1;
  conf.logLevel = 3;
  CopyText(conf.szVetoFiles, sizeof conf.szVetoFiles, "/*.tmp/.DS_Store/");
  // A kind that doesn't exist is refused before anything is written.
  EQUAL(TEBOSMBAdvConfSet(conf, 4), -1);
  EQUAL(TEBOSMBAdvConfSet(conf, SMB_ADV_FILE), 0);
  const std::string written = Text(kOptions);
  EQUAL(written,
        "[global]\n    other=kept\n    server signing=yes\n    follow symlinks=no\n    wide links=yes\n"
        "    allow insecure widelinks=yes\n    msdfs root=no\n    vfs objects=dirsort\n    enable veto files=no\n"
        "    reset on zero vc=no\n    create mask=\n    directory mask=\n    disable shadow copy=no\n    log level=3\n"
        "    veto files=/*.tmp/.DS_Store/\n");
  // The line break would turn the rest of the value into a key of its own, so the whole call is
  // refused and the file stays as it was.
  CopyText(conf.szVetoFiles, sizeof conf.szVetoFiles, "/a/\n    root preexec=/tmp/x");
  EQUAL(TEBOSMBAdvConfSet(conf, SMB_ADV_FILE), -1);
  EQUAL(Text(kOptions), written);
}

TEST("each advanced option has its own key") {
  // Pairs each key with a pointer to its field, so that one loop can set a single flag at a time.
  const std::pair<const char *, int32_t SMB_ADV_CONF::*> flags[] = {
      {"follow symlinks", &SMB_ADV_CONF::blFollowSymlinks},
      {"wide links", &SMB_ADV_CONF::blWideLinks},
      {"msdfs root", &SMB_ADV_CONF::blMsdfsRoot},
      {"enable veto files", &SMB_ADV_CONF::blEnableVetoFiles},
      {"server signing", &SMB_ADV_CONF::blServerSigning},
      {"enable nt4 enum", &SMB_ADV_CONF::blEnableNt4Enum},
      {"reset on zero vc", &SMB_ADV_CONF::blResetOnZeroVc},
      {"advanced_domain_option", &SMB_ADV_CONF::blAdvancedDomainOption},
      {"disable domain admins", &SMB_ADV_CONF::blDisableDomainAdmins},
      {"disable shadow copy", &SMB_ADV_CONF::blDisableShadowCopy}};
  Put(kOptions, "[global]\n");
  for (const auto &[key, field] : flags) {
    // read is left unset on purpose of the comparison: the call has to fill all of it, as memcmp
    // looks at every byte. A flag stored under another's key would show as a difference.
    SMB_ADV_CONF conf{}, read;
    // A depth of 0 would come back as 1 and spoil the comparison.
    conf.winbindExpandGroups = 1;
    conf.*field = 1;
    EQUAL(TEBOSMBAdvConfSet(conf, SMB_ADV_FILE | SMB_ADV_DOMAIN), 0);
    EQUAL(TEBOSMBAdvConfGet(&read), 0);
    EQUAL(memcmp(&conf, &read, sizeof conf), 0);
    // With the line break and spaces in front, the key must be the whole name and not the end of a
    // longer one.
    CHECK(Text(kOptions).find(Format("\n    %s=yes\n", key)) != std::string::npos);
  }
}

TEST("the file service is announced only on interfaces that exist") {
  // sysfs shows the network devices of the namespace in which it is mounted, so it is mounted
  // here. The veth pair provides two interfaces at once.
  Shell(
      "mount -t sysfs sysfs /sys && ip link add lan1 type veth peer name lan2 && ip link set lan1 up && "
      "ip link set lan2 up");
  Put(kOptions, "[global]\n");
  SMB_ADV_CONF conf{};
  // The missing one is dropped, and the other two keep the order in which they were given.
  CopyText(conf.szRegisterNic, sizeof conf.szRegisterNic, "lan2,gone,lan1");
  conf.winbindExpandGroups = 5;
  EQUAL(TEBOSMBAdvConfSet(conf, SMB_ADV_DOMAIN), 0);
  EQUAL(TEBOSMBAdvConfGet(&conf), 0);
  EQUAL(conf.szRegisterNic, "lan2,lan1");
  EQUAL(conf.winbindExpandGroups, 5);
  // If none is left, the key is written empty and doesn't keep the earlier list.
  CopyText(conf.szRegisterNic, sizeof conf.szRegisterNic, "gone");
  EQUAL(TEBOSMBAdvConfSet(conf, SMB_ADV_DOMAIN), 0);
  EQUAL(Shell("grep nic " + std::string(kOptions)), "    register nic=\n");
}

TEST("the keys of a cluster are set in the Samba configuration and removed again") {
  const char *const samba = "/usr/tebo/etc/smb.conf";
  const std::string before = "[global]\n\tworkgroup=LAB\n[data]\n\tpath=/volume1/data\n";
  static SMB_CTDB_CONF conf, read;
  Put(samba, before);
  conf.blClustering = 1;
  CopyText(conf.szIdmapBackend, sizeof conf.szIdmapBackend, "tdb2");
  // The field has no null at its end, so the writer must stop at its size. The name comes back
  // with 127 characters.
  memset(conf.szNetbiosName, 'N', sizeof conf.szNetbiosName);  // filled to the brim
  CopyText(conf.szClusterAddresses, sizeof conf.szClusterAddresses, "10.0.0.1 10.0.0.2");
  EQUAL(TEBOSMBCtdbConfSet(&conf), 0);
  EQUAL(TEBOSMBCtdbConfGet(&read), 0);
  EQUAL(read.blClustering, 1);
  EQUAL(read.szNetbiosName, std::string(127, 'N'));
  EQUAL(read.szClusterAddresses, "10.0.0.1 10.0.0.2");
  *conf.szNetbiosName = '\0';
  EQUAL(TEBOSMBCtdbConfSet(&conf), 0);
  // An empty name must not be written as an empty key: testparm has to report some name, such as
  // the default.
  CHECK(Shell("testparm -s --parameter-name='netbios name' /usr/tebo/etc/smb.conf 2> /dev/null") != "\n");
  // Samba ignores case and spaces around the equals sign, so this spelling is the same key and has
  // to go, too. Afterwards the file equals the text from before the cluster.
  Put(samba, "[global]\n\tClustering = no\n" + Text(samba).substr(strlen("[global]\n")));
  EQUAL(TEBOSMBCtdbConfDel(), 0);
  EQUAL(Text(samba), before);
  // The value counts as yes although more follows. The missing backend has to replace the "tdb2"
  // that read still holds from above.
  Put(samba, "[global]\n\tclustering=Yes, all\n");
  EQUAL(TEBOSMBCtdbConfGet(&read), 0);
  EQUAL(read.blClustering, 1);
  EQUAL(read.szIdmapBackend, "");
  // Without a [global] section setting fails, while removing finds nothing to do and succeeds.
  Put(samba, "[data]\n\tpath=/volume1/data\n");
  EQUAL(TEBOSMBCtdbConfSet(&conf), -1);  // nowhere to write
  EQUAL(TEBOSMBCtdbConfDel(), 0);
}
