/*
 * Holds what the machine shows against what the diaries of the workers say. Against and Left judge
 * one thing each and return the faults as text, empty when there are none, while the functions
 * after them complain at once. Against may also write into the thing it is given, where the diary
 * doesn't know a uid or number yet. JudgeMachine derives from all diaries together which names and
 * how many iSCSI objects there have to be, and needs the list of files and the mounts from earlier
 * to compare with.
 */
#include <sys/file.h>
#include <tebosdk/apppriv.h>
#include <tebosdk/encoding.h>
#include <tebosdk/firewall.h>
#include <tebosdk/group.h>
#include <tebosdk/home.h>
#include <tebosdk/iscsilun.h>
#include <tebosdk/schedule.h>
#include <tebosdk/wins.h>

#include "common/iscsi/iscsi_conf.h"
#include "tests/monkey/monkey.h"
#include "tests/service/services.h"

namespace monkey {

// Compares all that stands before the first colon, so "staff2:x:" doesn't count for "staff". A
// file that can't be read counts as having no such line. It is a count and not a yes or no because
// Against wants exactly 1: an entry written twice is as wrong as a missing one.
static int LinesOf(const char *path, const std::string &name) {
  int count = 0;
  const std::string text = ReadFile(path).value_or("");
  for (const std::string_view line : Split(std::string_view(text), "\n"))
    count += line.substr(0, line.find(':')) == name;
  return count;
}

// Each user has one line of their own in each of these files. Against asks for exactly one, Left
// for none.
constexpr const char *kUserFiles[] = {"/etc/passwd", "/etc/shadow", "/etc/tebouser.conf",
                                      "/usr/tebo/etc/private/smbpasswd"};

// What speaks against a thing being so; nothing when it is.
std::string Against(const Diary &diary, int worker, int id, Thing &thing) {
  std::string faults;
  // Compares as text, so numbers are converted first. A mismatch is added and the checks go on, so
  // one call can tell of several faults.
  const auto expect = [&](const char *what, const std::string &got, const std::string &wanted) {
    if (got != wanted) faults += Format("%s is %s, not %s; ", what, got.c_str(), wanted.c_str());
  };
  const std::string &kind = thing[kKind], &name = thing[kName];
  if (kind == "user") {
    for (const char *file : kUserFiles) expect(file, std::to_string(LinesOf(file, name)), "1");
    TEBOUSER *user = nullptr;
    if (TEBOUserGetLocal(name.c_str(), &user) < 0) return faults + Format("not found, 0x%04X", TLIBCErrGet());
    // The diary has "-" as long as the uid isn't known. The first look takes over what the system
    // says, so the comparison below can only fail on a later look at the same thing, when the uid
    // has changed in between.
    if (thing[kUid] == "-") thing[kUid] = std::to_string(user->uid);
    expect("uid", std::to_string(user->uid), thing[kUid]);
    expect("end", TEBOUserIsExpired(user->expire) ? "ended" : "-", thing[kEnds]);
    char lm[MAX_SMBPASSWD_LEN] = "", nt[MAX_SMBPASSWD_LEN] = "", wanted[MAX_SMBPASSWD_LEN] = "";
    TLIBUserSmbPasswdGet(name.c_str(), lm, sizeof lm, nt, sizeof nt);
    // A hash can't be turned back into its password, so the one from the diary is hashed in the
    // same way and the two hashes are compared.
    TLIBSmbNtEncrypt(thing[kPassword].c_str(), wanted, sizeof wanted);
    expect("password", nt, wanted);
    TEBOUserFree(user);
  } else if (kind == "group") {
    expect("/etc/group", std::to_string(LinesOf("/etc/group", name)), "1");
    TEBOGROUP *group = nullptr;
    if (TEBOGroupGetLocal(name.c_str(), &group) < 0) return faults + Format("not found, 0x%04X", TLIBCErrGet());
    // The sets make the order of the members irrelevant. The array itself ends with a null
    // pointer.
    std::set<std::string> members;
    for (char **member = group->rgszMember; *member; member++) members.insert(*member);
    expect("members", Listed(members), Listed(diary.Names(thing[kMembers])));
    char *text = nullptr;
    size_t size = 0;
    TEBOGroupDescGet(name.c_str(), &text, &size);
    // No text and an empty text are the same to the diary: both are "-".
    expect("text", text && *text ? text : "-", thing[kText]);
    free(text);
    TEBOGroupFree(group);
  } else if (kind == "share") {
    TEBOSHARE *share = nullptr;
    if (TEBOShareGet(name.c_str(), &share) < 0) return Format("not found, 0x%04X", TLIBCErrGet());
    expect("path", share->szPath, PathOf(worker, id, thing));
    expect("write", Listed(Unlisted(share->szReadWrite)), Listed(diary.Names(thing[kWrite])));
    expect("read", Listed(Unlisted(share->szReadOnly)), Listed(diary.Names(thing[kRead])));
    expect("deny", Listed(Unlisted(share->szDeny)), Listed(diary.Names(thing[kDeny])));
    TEBOShareFree(share);
  } else if (kind == "file") {
    // The diary refers to the share by its id. When that share is gone, its files went with it and
    // there is nothing to judge. The path is built from the share as the diary has it now, so a
    // file has to have followed every move.
    const int folder = atoi(thing[kShare].c_str());
    const Thing share = diary.Get(folder);
    if (share.empty()) return "";
    const std::string path = PathOf(worker, folder, share) + "/" + name;
    struct stat status = {};
    if (stat(path.c_str(), &status) < 0) return path + " is gone";
    // What a file has to contain follows from its name alone, so the diary needn't keep the text.
    if (ReadFile(path).value_or("") != Content(name)) faults += path + " isn't whole; ";
    expect("owner", std::to_string(status.st_uid), thing[kOwner]);
  } else if (kind == "letter" || kind == "right") {
    const Thing user = diary.Get(atoi(thing[kUser].c_str()));
    if (user.empty()) return "";
    // The field kHas serves both kinds: for a right it is whether the user has it, for a letter
    // the uid that has to own the file.
    if (kind == "right") {
      expect("the right", std::to_string(TLIBAppPrivUserHas(user[kName].c_str(), "TEBO.FTP", "0.0.0.0")), thing[kHas]);
      return faults;
    }
    // Goes through the link to the homes, so the path stays the same whichever volume they lie on.
    // Where the link leads is judged by the kind "homes".
    const std::string path = "/var/services/homes/" + user[kName] + "/" + name;
    struct stat status = {};
    if (stat(path.c_str(), &status) < 0) return path + " is gone";
    if (ReadFile(path).value_or("") != Content(name)) faults += path + " isn't whole; ";
    expect("owner", std::to_string(status.st_uid), thing[kHas]);
  } else if (kind == "member") {
    const Thing user = diary.Get(atoi(thing[kUser].c_str()));
    if (user.empty()) return "";
    TEBOGROUP *staff = nullptr;
    if (TEBOGroupGetLocal("staff", &staff) < 0) return "no staff";
    int count = 0;
    // Adds one for each entry that is this user, so somebody listed twice gives 2.
    for (char **member = staff->rgszMember; *member; member++) count += *member == user[kName];
    TEBOGroupFree(staff);
    expect("membership", std::to_string(count), thing[kHas]);
  } else if (kind == "job") {
    TEBOSCHEDULE job{};
    TEBOScheduleGet(name.c_str(), &job);
    expect("hour", std::to_string(job.startHour), thing[kValue]);
  } else if (kind == "mirror") {
    // This look changes what it looks at: AgainstMirror pulls one of the two disks to see whether
    // the other has everything. It can't be repeated on the same mirror.
    return AgainstMirror(thing);
  } else if (kind == "lun" || kind == "disk" || kind == "target") {
    const int number = NumberOf(thing);
    // As with the uid, a number that the diary doesn't know yet is taken over at the first look.
    if (thing[kNumber] == "-") thing[kNumber] = std::to_string(number);
    expect("number", std::to_string(number), thing[kNumber]);
    if (kind == "target" && kKernel) expect("kernel", std::to_string(TEBOiSCSITargetStatusGet(number, nullptr)), "3");
    if (kind == "target") return faults;
    const std::string data = ReadFile(FileOf(thing)).value_or("no file");
    // The diary has the size in MiB: "1" becomes 1 << 20, or 1048576 bytes. If the file can't be
    // read, the 7 characters of "no file" stand in for its data, and the size tells of it.
    expect("size", std::to_string(data.size()), std::to_string(atoi(thing[kSize].c_str()) << 20));
    if (kind == "disk") return faults + AgainstInitiator(thing, data);
    // Only what comes before the first zero byte is text that was filled in. A LUN that was never
    // filled has to begin with a zero byte, which gives an empty text.
    expect("data", data.substr(0, data.find('\0')), thing[kFilled] == "-" ? "" : thing[kFilled]);
  } else if (kind == "mapping") {
    // A mapping lives only as long as both its ends. If the target or the LUN was deleted, the
    // diary may still have the mapping, but nothing is expected of it.
    const Thing target = diary.Get(atoi(thing[kTarget].c_str())), lun = diary.Get(atoi(thing[kLun].c_str()));
    if (target.empty() || lun.empty()) return "";
    expect("mappings", std::to_string(MappingsOf(thing)), "1");
    if (kKernel)
      expect("kernel",
             std::to_string(TEBOiSCSIMappingStatusGet(atoi(thing[kTid].c_str()), atoi(thing[kLid].c_str()), nullptr)),
             std::to_string(0x30));
  } else if (kind == "samba") {
    char value[64] = "";
    TEBOShareRSectionGetValue("global", name.c_str(), nullptr, value, sizeof value);
    expect("value", value, thing[kValue]);
  } else if (kind == "note") {
    const Thing user = diary.Get(atoi(thing[kUser].c_str()));
    if (user.empty()) return "";
    const std::string path = "/usr/tebo/etc/preference/" + user[kName] + "/" + name;
    if (access(path.c_str(), F_OK) != 0) return path + " is gone";
  } else if (kind == "homes") {
    // The value is the number of the volume: with "2" the link has to lead to
    // /volumeUSB2/usbshare/homes. A missing link gives an empty text, which doesn't match.
    expect("homes", std::string(Trim(Shell("readlink /var/services/homes || true"))),
           Format("/volumeUSB%s/usbshare/homes", thing[kValue].c_str()));
  } else if (kind == "rule") {
    TEBO_FW_ADAPTER_RULES *rules = nullptr;
    if (TEBOFwRuleGetByAdapter("/etc/firewall", "global", &rules) < 0) return "no rules";
    int count = 0;
    // Walks the linked list and counts the rules whose ports are just this service, so a rule that
    // was added twice shows as 2.
    for (const TEBO_FW_RULES *rule = rules->rules; rule; rule = rule->next) count += "SYS:" + name == rule->ports;
    TEBOFwRulesFreeByAdapter(rules);
    expect("rules", std::to_string(count), "1");
  } else if (kind == "service") {
    // Any value other than "on" and "off" means paused.
    const int wanted = thing[kValue] == "on"    ? SERVICE_STATUS_RUNNING
                       : thing[kValue] == "off" ? SERVICE_STATUS_DISABLED
                                                : SERVICE_STATUS_PAUSED;
    // Each service has a second one that uses it, and that has to follow it into the same state.
    // The file in /tmp/running tells whether the job really runs, which it may only when the
    // service is on: paused and disabled differ in the status alone.
    for (const std::string &service : {name, "userof" + name}) {
      int status = 0;
      TLIBServiceStatusGet(service.c_str(), &status);
      expect(service.c_str(), std::to_string(status), std::to_string(wanted));
      expect("job", std::to_string(access(("/tmp/running/" + service).c_str(), F_OK) == 0),
             thing[kValue] == "on" ? "1" : "0");
    }
  } else {
    // All other kinds end here and are taken for a key in teboinfo.conf, so a new kind needs a
    // branch of its own above.
    char value[64] = "";
    TLIBCFileGetKeyValue("/etc/teboinfo.conf", name.c_str(), value, sizeof value, 0);
    expect("value", value, thing[kValue]);
  }
  return faults;
}

// What is left of a thing that is gone.
std::string Left(const Thing &thing) {
  // Kinds that aren't asked about here, such as files and letters, give an empty text. For rules
  // and jobs any result but 0 counts as left, while a share counts only if the lookup succeeded
  // and found it.
  std::string left;
  if (thing[kKind] == "user")
    for (const char *file : kUserFiles)
      if (LinesOf(file, thing[kName])) left += Format("still in %s; ", file);
  if (thing[kKind] == "group" && LinesOf("/etc/group", thing[kName])) left += "still in /etc/group; ";
  if (thing[kKind] == "rule" && TLIBFwServCheckExist(thing[kName].c_str()) != 0) left += "still there; ";
  TEBOSCHEDULE job{};
  if (thing[kKind] == "job" && TEBOScheduleGet(thing[kName].c_str(), &job) != 0) left += "still there; ";
  if ((thing[kKind] == "lun" || thing[kKind] == "target") && NumberOf(thing) != 0) left += "still there; ";
  if (thing[kKind] == "mapping" && MappingsOf(thing) != 0) left += "still there; ";
  int exists = 0;
  if (thing[kKind] == "share" && TLIBShareIsExist(thing[kName].c_str(), &exists) == 0 && exists)
    left += "still there; ";
  return left;
}

// ---- The whole machine ----

static std::set<std::string> NamesIn(const char *path) {
  std::set<std::string> names;
  const std::string text = ReadFile(path).value_or("");
  // A name that is already in the set can't be inserted again, which is how a double entry is
  // found. Lines that begin with # are passed over.
  for (const std::string_view line : Split(std::string_view(text), "\n"))
    if (line[0] != '#' && !names.emplace(line.substr(0, line.find(':'))).second)
      Complain(Format("%s has twice: ", path) + std::string(line));
  return names;
}

// Looks in both directions, so a leftover and a loss are told apart, with one complaint for each
// name.
static void Compare(const char *what, const std::set<std::string> &are, const std::set<std::string> &shouldBe) {
  for (const std::string &name : are)
    if (!shouldBe.count(name)) Complain(Format("%s: %s is too many", what, name.c_str()));
  for (const std::string &name : shouldBe)
    if (!are.count(name)) Complain(Format("%s: %s is missing", what, name.c_str()));
}

static std::set<std::string> LinesOfCommand(const std::string &command) {
  std::set<std::string> lines;
  // The parentheses make the redirection hold for all commands inside, so error messages become
  // lines too and surface as something unexpected. A grep that lets nothing through ends with 1,
  // which is no failure here, hence the "|| true".
  const std::string text = Shell("(" + command + ") 2>&1 || true");
  for (const std::string_view line : Split(std::string_view(text), "\n")) lines.emplace(line);
  return lines;
}

// But for what changes make, what the next writer of a file or the next move clears, and names that copies skip.
std::set<std::string> AllFiles() {
  // In -path a * also matches slashes, so one pattern covers a folder and all below it. The
  // folders of shares, "folder1-2" for example, are left out here because Against judges them one
  // by one.
  return LinesOfCommand(
      "find /etc /usr/tebo /usr/libexec /var/services /run /dev/shm /tmp /volumeUSB* -not -path '/tmp/monkey*' "
      "-not -path '/tmp/samba*' -not -path '/run/udev*' -not -path '/run/samba*' -not -path '*/homes/*' "
      "-not -path '*/usbshare/homes' -not -path '*/folder*' -not -path '/tmp/running/*' -not -path '*service?.*' "
      "-not -path '/run/teboservice*' -not -path '/tmp/space*' -not -path '/etc/space/*' -not -path '/tmp/done' "
      "-not -name @tmp -not -name '._copy-*' -not -name '.*.new[0-9]*' -not -name '.db.*.tmp.*' -not -path '*/@tmp/@*' "
      "-not -path '/tmp/iscsitrg.file.progress_*' "
      "-not -path '/usr/tebo/etc/preference*' -not -path '/usr/tebo/etc/share_moves*' -not -path '/tmp/partition*'");
}

// Tries a wrong password as well, since a login that takes anything would otherwise pass. The
// account step is needed beside the password: a user who has ended still has the right one and
// must be refused all the same. Name and password stand in single quotes in the command and so
// can't contain one.
void TryLogin(const Thing &user) {
  for (const bool right : {true, false}) {
    const std::string said =
        Shell(Format("echo '%s' | pamtester nas '%s' authenticate acct_mgmt 2>&1 || echo refused",
                     (right ? user[kPassword] : user[kPassword] + "x").c_str(), user[kName].c_str()));
    const bool may = right && user[kEnds] == "-";
    if ((said.find("refused") == std::string::npos) != may)
      Complain(Format("%s log in with PAM: ", may ? "can't" : "can") + Joined(user) + ": " + said);
  }
}

// Who may log in can, and who may not can't.
void TryLogins(const std::vector<Diary> &diaries) {
  for (const Diary &diary : diaries) {
    int tries = 0;
    for (const int id : diary.All("user")) {
      const Thing user = diary.Get(id);
      TryLogin(user);
      std::string said;
      for (const bool right : {true, false}) {
        const int status = Client("IPC$", user[kName], right ? user[kPassword] : user[kPassword] + "x", "exit", &said);
        const bool may = right && user[kEnds] == "-";
        if ((status == 0) != may) Complain(Format("%s log in: ", may ? "can't" : "can") + Joined(user) + ": " + said);
      }
      // Every user costs four logins, two with PAM and two with Samba. At most 4 users of a diary
      // are tried, which makes 16 logins, and only 1 with a real kernel.
      if (++tries == (kKernel ? 1 : 4)) break;
    }
  }
}

void JudgeMachine(const std::vector<Diary> &diaries, const std::set<std::string> &filesBefore,
                  const std::string &mountsBefore) {
  // These exist without being in a diary, as does one keeper for each diary, added below.
  std::set<std::string> users = {"root", "admin", "tom", "keeper9"},
                        groups = {"root", "users", "administrators", "staff"}, shares = {"homes"}, rules;
  for (size_t i = 0; i < diaries.size(); i++) {
    users.insert(Format("keeper%zu", i));
    for (const auto &[id, thing] : diaries[i].things) {
      if (thing[kKind] == "user") users.insert(thing[kName]);
      if (thing[kKind] == "group") groups.insert(thing[kName]);
      if (thing[kKind] == "share") shares.insert(thing[kName]);
    }
  }
  Compare("/etc/passwd", NamesIn("/etc/passwd"), users);
  Compare("/etc/shadow", NamesIn("/etc/shadow"), users);
  Compare("/etc/group", NamesIn("/etc/group"), groups);
  // The set shrinks from file to file, as root isn't in smbpasswd and neither root nor admin is in
  // tebouser.conf. The order matters: the check of the folders further down uses what is left and
  // therefore has to allow admin by name.
  users.erase("root");
  Compare("smbpasswd", NamesIn("/usr/tebo/etc/private/smbpasswd"), users);
  users.erase("admin");
  Compare("tebouser.conf", NamesIn("/etc/tebouser.conf"), users);
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  TEBOShareEnum(&names, SHARE_TYPE_INTERNAL | SHARE_TYPE_USB | SHARE_TYPE_SATA);
  Compare("shares", {names->items, names->items + names->count}, shares);
  TLIBCSzListFree(names);
  shares.erase("homes");
  // In smb.conf the share "homes" isn't a section of that name; these three stand there beside the
  // shares.
  for (const char *section : {"homes$", "global", "home"}) shares.insert(section);
  Compare("smb.conf", LinesOfCommand("sed -n 's/^\\[\\(.*\\)\\]$/\\1/p' /usr/tebo/etc/smb.conf"), shares);

  for (const std::string &name : LinesOfCommand("ls /usr/tebo/etc/preference 2> /dev/null; ls /var/services/homes"))
    if (!users.count(name) && name != "admin") Complain("a folder is left of " + name);

  // They don't know names with blanks, the note of the last id and the appliance's own settings.
  for (const char *tool : {"pwck -rq | grep -v -e 'invalid user name' -e 'no changes'",
                           "grpck -r | grep -v -e 'invalid group name' -e 'no changes' -e GID__INDEX -e 'file entry'",
                           "testparm -s /usr/tebo/etc/smb.conf 2>&1 > /dev/null | grep -v -e '[Uu]nknown parameter' -e "
                           "'^Load' -e '^Server role' -e '^Weak crypto'"})
    for (const std::string &line : LinesOfCommand(tool)) Complain(Format("%.8s: ", tool) + line);
  // Only what is new is told. A file that was there before and is gone now isn't noticed here.
  for (const std::string &file : AllFiles())
    if (!filesBefore.count(file)) Complain("left: " + file);
  // The target that StartInitiators makes is in no diary, so with a kernel the count of targets
  // begins at 1. Its LUNs are in the diaries as "disk", and each of them is mapped. With those two
  // disks and one target, LUN and mapping of a worker there have to be 2 targets, 3 LUNs and 3
  // mappings.
  int counts[3] = {kKernel};  // of targets, LUNs and mappings
  for (const Diary &diary : diaries)
    for (const auto &[id, thing] : diary.things) {
      counts[0] += thing[kKind] == "target";
      counts[1] += thing[kKind] == "lun" || thing[kKind] == "disk";
      counts[2] +=
          thing[kKind] == "disk" || (thing[kKind] == "mapping" && !diary.Get(atoi(thing[kTarget].c_str())).empty() &&
                                     !diary.Get(atoi(thing[kLun].c_str())).empty());
    }
  IscsiConf conf({.flags = ISCSI_LOAD_ALL});
  int mappings = 0;  // without what a killed removal of a LUN or target leaves until the next one has its id
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings()) mappings += mapping.target_record && mapping.lun_record;
  if (conf.target_count != counts[0] || conf.lun_count != counts[1] || mappings != counts[2])
    Complain(Format("%d targets, %d LUNs, %d mappings, not %d, %d, %d:\n", conf.target_count, conf.lun_count, mappings,
                    counts[0], counts[1], counts[2]) +
             Text(kMappingFile));
  ISCSI_PROGRESS progress{};
  if (TEBOiSCSIProgressRead(-1, &progress) != 0) Complain(Format("an operation on LUN %d seems to run", progress.lid));
  const std::string mounts = Text("/proc/self/mounts");
  // The whole text is compared, so the order and the options of the mounts count too.
  if (mounts != mountsBefore) Complain("mounts: " + mounts);
  // The ps, sh and grep of this very command are running while it lists, so they have to be
  // filtered out as well.
  for (const std::string &process : LinesOfCommand("ps -eo args | grep -v -e defunct -e ^COMMAND -e smbd -e iscsid -e "
                                                   "rpc -e ^ps -e ^sh -e ^grep -e tests/cases"))
    Complain("runs: " + process);
  // Takes all four locks only to learn whether anybody still holds one, and gives them back at
  // once.
  if (TLIBCFileLock(LOCK_USER | LOCK_GROUP | LOCK_SHARE | LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 1) != 0)
    Complain("a lock is held");
  TLIBCFileUnlock(LOCK_USER | LOCK_GROUP | LOCK_SHARE | LOCK_TEBOINFO);
}

}  // namespace monkey
