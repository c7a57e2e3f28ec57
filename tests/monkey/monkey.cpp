// Tests of many back-ends at once: monkey.h tells what they do. MONKEY_SECONDS tells how long, and MONKEY_SEED repeats a
// run's choices (its moments differ).
#include <sched.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <tebosdk/apppriv.h>
#include <tebosdk/group.h>
#include <tebosdk/home.h>
#include <tebosdk/iscsilun.h>

#include <random>

#include "tests/faults.h"
#include "tests/iscsi/initiator.h"
#include "tests/monkey/monkey.h"
#include "tests/service/services.h"

namespace monkey {
namespace {

// Tells whether the machine is in state "is" and no longer in state "isNot"; an empty result means
// yes. An empty Thing stands for absence. After a rename from ann0 to Bob0 both halves are asked:
// Bob0 must be right and ann0 must have left nothing. Where the name stays, Left() is skipped, as
// it would find the living thing and take it for a remnant.
std::string AgainstChange(const Diary &diary, int worker, int id, Thing &is, const Thing &isNot) {
  std::string faults = is.empty() ? "" : Against(diary, worker, id, is);
  if (!isNot.empty() && (is.empty() || is[kName] != isNot[kName])) faults += Left(isNot);
  return faults;
}

// Calls change() again while it is refused because others have the locks: on a slow machine they may take long.
template <class Change>
int Patiently(const Change &change) {
  // Any other error is returned at once. The twentieth refusal is returned as it is, with the
  // error code still set for the caller's complaint.
  for (int tries = 1;; tries++)
    if (const int result = change(); result >= 0 || TLIBCErrGet() != kErrLock || tries == 20) return result;
}

// Changes nothing that matters, but finishes what was cut off.
void ChangeLittle(int worker) {
  const std::string name = Format("keeper%d", worker);
  Thing keeper = {"user", name, "secret", "-", "-"};
  TEBOUSER *user = nullptr;
  // Decides between changing the keeper and making him: an old state that equals the new one
  // changes nothing, an empty one creates him.
  const bool exists = Patiently([&] { return TEBOUserGetLocal(name.c_str(), &user); }) == 0;
  TEBOUserFree(user);
  const Thing old = keeper;
  if (Patiently([&] { return ChangeUser(exists ? old : Thing(), keeper); }) < 0)
    Complain(Format("the keeper can't be changed: 0x%04X", TLIBCErrGet()));
  if (Patiently([&] { return TEBOGroupDescSet("staff", name.c_str()); }) < 0)
    Complain(Format("staff can't be changed: 0x%04X", TLIBCErrGet()));
  TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr);
}

// An operation in which the last worker was killed has happened or not, but wholly.
void Resolve(Diary &diary, int worker, int id, Thing now) {
  // An empty old state means that the thing was being made, an empty new one that it was being
  // deleted, so the kind comes from whichever has one.
  Thing old = diary.Get(id);
  const std::string kind = (old.empty() ? now : old)[kKind];
  // Files and letters are made under a new id each time and are not repeated: the diary just drops
  // the one whose fate is unknown.
  if (kind == "file" || kind == "letter") return diary.Have(id, {});
  if (kind == "share" || kind == "service" || kind == "homes" || kind == "right" || kind == "note" ||
      kind == "member" || kind == "samba" || kind == "lun" || kind == "disk" || kind == "target" ||
      kind == "mirror") {  // a caller tries again
    // A deletion that left nothing is complete. Repeating it would ask for the removal of
    // something that is gone.
    if (now.empty() && !Left(old).size()) return diary.Have(id, now);
    if (Patiently([&] { return Change(diary, worker, id, old, now); }) < 0)
      Complain(Format("can't be repeated, 0x%04X: ", TLIBCErrGet()) + Joined(old) + " -> " + Joined(now));
    diary.Have(id, now);
    return;
  }
  // Both comparisons have to see the same users, groups and shares, while other workers go on
  // changing theirs.
  TLIBCFileLock(LOCK_USER | LOCK_GROUP | LOCK_SHARE | TLIBC_LOCK_SHARED, 60);
  const std::string againstNew = AgainstChange(diary, worker, id, now, old);
  // Stays empty also when the new state already fits, so only two non-empty texts together mean
  // that neither state is there.
  const std::string againstOld = againstNew.empty() ? "" : AgainstChange(diary, worker, id, old, now);
  TLIBCFileUnlock(LOCK_USER | LOCK_GROUP | LOCK_SHARE);
  // A mapping may be in the settings and not in the kernel: the repeat finishes it.
  if (!againstNew.empty() && !againstOld.empty() && kind == "mapping" && Change(diary, worker, id, old, now) == 0)
    return diary.Have(id, now);
  if (!againstNew.empty() && !againstOld.empty())
    Complain("killed, and neither\n  " + Joined(old) + ": " + againstOld + "\n  nor " + Joined(now) + ": " +
             againstNew);
  // If neither fits, the complaint is written and the diary goes back to the old state, so that
  // the worker can go on.
  diary.Have(id, againstNew.empty() ? now : old);
}

// Settles what a dead worker left open. The small changes come first, because they finish work
// that was cut off and the comparisons should see the finished state. The loop walks a copy of the
// open wishes, so it stays valid while the diary is changed.
void Resolve(Diary &diary, int worker) {
  ChangeLittle(worker);
  for (const auto &[id, wish] : std::map(diary.open)) Resolve(diary, worker, id, wish);
}

// ---- The monkeys ----

class Monkey {
 public:
  // The diary is read from what earlier workers of this number wrote, which is how a new process
  // knows what a killed one had made and what it was doing.
  Monkey(int worker, unsigned seed) : worker_(worker), random_(seed), diary_(worker) {}

  // Wishes left open are settled before the first step, since each step builds on the diary. The
  // stop file is looked for between steps, so an operation that has begun is brought to its end.
  void Run() {
    Resolve(diary_, worker_);
    const std::string stop = Format("%s/stop", kFolder);
    while (access(stop.c_str(), F_OK) != 0) Step();
  }

 private:
  // Gives 0 to count - 1; count must not be 0, as it is the divisor. Choices come from here, which
  // lets a seed repeat them.
  int Pick(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
  // 0 means that there is nothing to pick, so callers test the id before they use it.
  int PickOf(const std::vector<int> &ids) {
    return ids.empty() ? 0 : ids[static_cast<size_t>(Pick(static_cast<int>(ids.size())))];
  }
  // Takes each id with a chance of one in three and joins them, as in "3,7". "-" stands for an
  // empty list.
  std::string Some(const std::vector<int> &ids) {
    std::string some;
    for (const int id : ids)
      if (Pick(3) == 0) some += (some.empty() ? "" : ",") + std::to_string(id);
    return some.empty() ? "-" : some;
  }

  // A user whom another worker has made: he may be called otherwise or be gone at any moment.
  std::string Other() {
    const Diary other((worker_ + 1) % kWorkers);
    const int id = PickOf(other.All("user"));
    // Begins with a comma because it is appended to a list from Some(). The uid "-" means that
    // none is known yet, and such a user is passed over.
    return id && Pick(2) && other.Get(id)[kUid] != "-" ? ",u" + other.Get(id)[kUid] : "";
  }

  // Names come again, so that a later one may inherit from an earlier one.
  std::string FreeName(const std::string &kind) {
    // The stems bring in upper case, a letter of two bytes in UTF-8, a dot at the end, a space and
    // an underscore.
    static const char *const stems[] = {"ann", "Bob", "J\xC3\xB6rg", "x-1.", "two words", "Z_"};
    for (;;) {
      // The worker's number at the end keeps the workers' names apart: worker 0 may have a user
      // "ann0" and a group "anngroup0".
      const std::string name = Format("%s%s%d", stems[Pick(6)], kind == "user" ? "" : kind.c_str(), worker_);
      bool isFree = true;
      // The search ends because there are six stems and new things are made only while there are
      // fewer than five of their kind. At most five names are taken, even when a thing that is
      // being renamed counts its own.
      for (const int id : diary_.All(kind)) isFree &= diary_.Get(id)[kName] != name;
      if (isFree) return name;
    }
  }

  void Step() {
    // A kind that is listed more often is picked more often. The order matters at the end: without
    // the kernel tests only the first 30 entries are used, which leaves out the three "disk" ones.
    static const char *const kinds[] = {
        "user",  "user", "user",    "group",   "share",   "share",   "file",   "file",  "file", "letter", "letter",
        "right", "rule", "service", "setting", "homes",   "member",  "member", "samba", "note", "job",    "job",
        "lun",   "lun",  "lun",     "target",  "mapping", "mapping", "batch",  "login", "disk", "disk",   "disk"};
    const std::vector<int> mirrors = diary_.All("mirror");
    // A mirror whose disks were not pulled yet comes before everything else, so that even a short
    // run has a pull; later it is one step in six.
    const bool pulls = !mirrors.empty() && (diary_.Get(mirrors[0])[kPulls] == "0" || Pick(6) == 0);
    const std::string kind = pulls ? "mirror" : kinds[Pick(kKernel ? 33 : 30)];
    // The place of the homes is one setting for the whole machine, so a single worker changes it
    // and its diary alone can tell what it should be.
    if (kind == "homes" && worker_ != 0) return;
    if (kind == "batch") return ChangeSeveral();
    const std::vector<int> users = diary_.All("user"), groups = diary_.All("group"), all = diary_.All(kind);
    if (kind == "login") return users.empty() ? void() : TryLogin(diary_.Get(PickOf(users)));
    int id = PickOf(all);
    // Disks and mirrors are there from the start: they are changed, but neither made nor deleted
    // here.
    const bool isGiven = kind == "disk" || kind == "mirror";
    if (isGiven && !id) return;
    // Makes a thing if there is none, and otherwise in one of three steps while there are fewer
    // than five. The branches below may still choose another id.
    const bool isNew = !isGiven && (!id || (all.size() < 5 && Pick(3) == 0));
    Thing now = isNew ? Thing{kind, ""} : diary_.Get(id);
    if (isNew) id = diary_.next;
    const bool goes = !isNew && !isGiven && Pick(5) == 0;
    const bool renames = isNew || Pick(3) == 0;
    if (kind == "user") {
      if (isNew) now = {kind, "", "", "-", "-"};
      if (goes)
        now.clear();
      else {
        if (renames) now[kName] = FreeName(kind);
        if (isNew || Pick(2)) now[kPassword] = Format("secret%d", Pick(1000));
        now[kEnds] = Pick(4) ? "-" : "ended";
      }
    } else if (kind == "group") {
      if (isNew) now = {kind, "", "-", "-"};
      if (goes)
        now.clear();
      else if (!isNew && Pick(3) == 0) {
        // A step changes either the text or the name and members, not both. A new group takes the
        // other branch, as it needs a name.
        now[kText] = Format("text %d", Pick(1000));
      } else {
        if (renames) now[kName] = FreeName(kind);
        now[kMembers] = Some(users);
      }
    } else if (kind == "share") {
      if (isNew) now = {kind, "", "1", "-", "-", "-"};
      if (goes)
        now.clear();
      else {
        if (renames) now[kName] = FreeName(kind);
        if (Pick(3) == 0) now[kVolume] = std::to_string(1 + Pick(3));
        // Users and groups can share one list because their ids come from the same counter of the
        // diary.
        std::vector<int> both = users;
        both.insert(both.end(), groups.begin(), groups.end());
        now[kWrite] = Some(both) + Other();
        now[kRead] = Some(both);
        now[kDeny] = Pick(2) ? "-" : Some(both);
      }
    } else if (kind == "file") {
      // Looks up to 20 times for a share and a user who may write there according to the diary.
      // The test is repeated after the loop, which may also end without a match.
      int share = 0, user = 0;
      for (int i = 0; i < 20; i++)
        if (share = PickOf(diary_.All("share")), user = PickOf(users); share && user && MayWrite(diary_, share, user))
          break;
      if (!share || !user || !MayWrite(diary_, share, user)) return;
      id = diary_.next;
      now = {kind, Format("file%d", id), std::to_string(share), std::to_string(user)};
    } else if (kind == "letter") {
      const int user = PickOf(users);
      // Letters go to users whose account has not ended.
      if (!user || diary_.Get(user)[kEnds] != "-") return;
      id = diary_.next;
      now = {kind, Format("letter%d", id), std::to_string(user), "-"};
    } else if (kind == "right" || kind == "member") {
      const int user = PickOf(users);
      if (!user) return;
      id = diary_.next;
      // A user has at most one right and one membership of this sort: if there is one already, its
      // id is used again and the step changes it instead of adding a second.
      for (const int each : all)
        if (diary_.Get(each)[kUser] == std::to_string(user)) id = each;
      now = {kind, Format("%s%d", kind.c_str(), user), std::to_string(user), std::to_string(Pick(2))};
    } else if (kind == "job") {
      if (isNew) now = {kind, Format("/bin/job%d-%d", worker_, id), ""};
      now[kValue] = std::to_string(Pick(24));
      if (goes) now.clear();
    } else if (kind == "mirror") {
      // Either disk may be the one that stays. Say sdb stays and sdc is new: after the swap sdc
      // stays, and the one to join it is sdb, which comes back, or sdd, the only one that passes
      // the three tests below.
      if (Pick(2)) std::swap(now[kStays], now[kNew]);
      if (Pick(2))  // else the disk that is pulled comes back
        for (const char *disk : {"sdb", "sdc", "sdd"})
          if (disk != now[kStays] && disk != diary_.Get(id)[kStays] && disk != diary_.Get(id)[kNew]) now[kNew] = disk;
      // Makes the wish differ from the old state even when the same two disks are chosen again,
      // and ends the precedence that "0" has in the choice of kinds.
      now[kPulls] = std::to_string(atoi(now[kPulls].c_str()) + 1);
    } else if (kind == "lun" || kind == "disk" || kind == "target") {
      constexpr int kMost = 4;  // MiB
      const int volumes = kKernel ? 3 : 2;
      if (isNew) now = kind == "lun" ? Thing{kind, "", "-", "1", "1", "-"} : Thing{kind, "", "-"};
      if (goes)
        now.clear();
      else if (!isNew && kind == "lun" && now[kFilled] == "-")
        now[kFilled] = Format("data of %d-%d", worker_, id);
      else if (!isNew && kind != "target" && Pick(2))
        now[kPlace] = std::to_string((atoi(now[kPlace].c_str()) + Pick(volumes - 1)) % volumes + 1);
      else if (!isNew && kind != "target" && Pick(2))
        now[kSize] = std::to_string(std::min(atoi(now[kSize].c_str()) + 1, kMost));
      else
        now[kName] = Format("%s%d-%d", kind.c_str(), worker_, id + 1000 * Pick(50));
    } else if (kind == "mapping") {
      const int target = PickOf(diary_.All("target")), lun = PickOf(diary_.All("lun"));
      if (!target || !lun) return;
      // The pair is the name, as "5-8" for target 5 and LUN 8. If the pair is mapped already, the
      // step takes the mapping away, otherwise it makes it.
      const std::string name = Format("%d-%d", target, lun);
      id = diary_.next;
      for (const int each : all)
        if (diary_.Get(each)[kName] == name) id = each;
      now = diary_.Get(id).empty() ? Thing{kind,
                                           name,
                                           std::to_string(target),
                                           std::to_string(lun),
                                           diary_.Get(target)[kNumber],
                                           diary_.Get(lun)[kNumber]}
                                   : Thing();
    } else if (kind == "note") {
      const int user = PickOf(users);
      if (!user) return;
      id = diary_.next;
      now = {kind, Format("note%d", id), std::to_string(user)};
    } else if (kind == "samba") {
      // One key for each worker, so no worker overwrites what another's diary says. The index is
      // the worker's number, so the list must be at least as long as there are workers; the same
      // holds for the rules below.
      static const char *const keys[] = {"deadtime", "max log size", "keepalive", "lpq cache time"};
      id = all.empty() ? diary_.next : all[0];
      now = {kind, keys[worker_], std::to_string(1000 + Pick(1000))};
    } else if (kind == "homes") {
      id = all.empty() ? diary_.next : all[0];
      now = {kind, kind, std::to_string(1 + Pick(2))};
    } else if (kind == "rule") {
      static const char *const services[] = {"afp", "ipp", "lpr", "ftp"};
      id = all.empty() ? diary_.next : all[0];
      // Switches the worker's one rule: made if it is missing, deleted if it is there.
      now = all.empty() ? Thing{kind, services[worker_]} : Thing();
    } else if (kind == "service") {
      id = all.empty() ? diary_.next : all[0];
      const std::string was = all.empty() ? "off" : diary_.Get(id)[kValue];
      // From "off" and "paused" it goes to "on", and from "on" to one of the other two.
      now = {kind, Format("service%d", worker_), was != "on" ? "on" : Pick(2) ? "off" : "paused"};
      // The service exists before the diary knows it. It is noted as off first, so that Do() finds
      // an old state and sees a change, not a creation.
      if (all.empty()) diary_.Have(id, {kind, now[kName], "off"});
    } else {
      if (isNew) now = {kind, Format("monkey%d_%d", worker_, id), ""};
      // Cuts the thing back to kind and name before the new value is added; an existing one would
      // otherwise get a fourth field.
      now.resize(2);
      now.push_back(std::to_string(Pick(1000)));
    }
    Do(id, now);
  }

  // Users whom one call makes, changes or deletes. What it refuses is tried again one by one.
  void ChangeSeveral() {
    const std::vector<int> users = diary_.All("user");
    const bool go = Pick(4) == 0;
    std::vector<int> ids;
    for (const int id : users)
      if (ids.size() < 2 && Pick(2)) ids.push_back(id);
    // With the two above this makes three users at most. A deletion takes no new one, as there
    // would be nothing to delete.
    if (!go && users.size() < 5) ids.push_back(diary_.next);
    std::vector<Thing> old, now;
    std::set<std::string> taken;
    for (const int id : ids) {
      old.push_back(diary_.Get(id));
      Thing user = old.back().empty() ? Thing{"user", "", "", "-", "-"} : old.back();
      if (user[kName].empty() || Pick(2)) user[kName] = FreeName("user");
      // FreeName() knows the diary but not the names given in this round, so two users may get the
      // same one. Then the round is dropped before any wish is noted.
      if (!taken.insert(user[kName]).second) return;
      user[kPassword] = Format("secret%d", Pick(1000));
      user[kEnds] = Pick(4) ? "-" : "ended";
      now.push_back(go ? Thing() : user);
    }
    // All wishes are written down before the one call, so that whoever follows a killed worker
    // checks each of these users.
    for (size_t i = 0; i < ids.size(); i++) diary_.Want(ids[i], now[i]);
    const std::vector<bool> done = ChangeUsers(old, now);
    for (size_t i = 0; i < ids.size(); i++)
      if (done[i]) diary_.Have(ids[i], now[i]);
    // When Do() is refused it settles all open wishes of the diary, those of this round included.
    // Comparing with the diary keeps those from being done twice.
    for (size_t i = 0; i < ids.size(); i++)  // a refused change may have done the next ones, too
      if (!done[i] && diary_.Get(ids[i]) != now[i]) Do(ids[i], now[i]);
  }

  // Carries out one change. The wish is noted before and the result after it, so a worker killed
  // in between leaves an open wish for Resolve(). Passing refusals are tried up to 20 times; then
  // it is found out which state the machine is in.
  void Do(int id, Thing now) {
    const Thing old = diary_.Get(id);
    diary_.Want(id, now);
    for (int tries = 1;; tries++) {
      if (Change(diary_, worker_, id, old, now) == 0) {
        diary_.Have(id, now);
        if (old.empty() && now[kKind] == "user") CheckNew(now);
        return;
      }
      const int code = TLIBCErrGet();
      diary_.Note(Format("0x%04X %s:%d", code, TLIBCErrorGetFile(), TLIBCErrorGetLine()));
      // Homes move, and one may still be there whose user was deleted meanwhile.
      if ((code == kErrLock || code == kErrNoVolume || code == kErrUserExists) && tries < 20) continue;
      // A file or letter that is refused is no fault here: it is dropped from the diary without a
      // complaint.
      if (!now.empty() && (now[kKind] == "file" || now[kKind] == "letter")) return diary_.Have(id, {});
      // While homes move, a renamed user's home is only noted, and each later change of accounts says so.
      if (code != kErrMove || (old.empty() ? now : old)[kKind] != "user")
        Complain(Format("worker %d: refused with 0x%04X %s:%d after %d tries: ", worker_, code, TLIBCErrorGetFile(),
                        TLIBCErrorGetLine(), tries) +
                 Joined(old) + " -> " + Joined(now) +
                 "; noted: " + Shell("cat /etc/.tebouser.chores 2> /dev/null || true"));
      Resolve(diary_, worker_);  // all or nothing
      // Reads the diary anew, so that the next step starts from what is written, just as a new
      // worker would.
      diary_ = Diary(worker_);
      return;
    }
  }

  // Nobody inherits from an earlier user of his name or uid.
  void CheckNew(const Thing &user) {
    if (TLIBAppPrivUserHas(user[kName].c_str(), "TEBO.FTP", "0.0.0.0") == 1)
      Complain("inherits a right: " + Joined(user));
    if (access(("/usr/tebo/etc/preference/" + user[kName]).c_str(), F_OK) == 0)
      Complain("inherits preferences: " + Joined(user));
    // A missing home and an empty one both give no text. The quotes are needed for names with a
    // space.
    const std::string files = Shell("ls -A '/var/services/homes/" + user[kName] + "' 2> /dev/null || true");
    if (!files.empty()) Complain("inherits files: " + Joined(user) + ": " + files);
  }

  int worker_;
  std::mt19937 random_;
  Diary diary_;
};

unsigned Setting(const char *name, unsigned otherwise) {
  const char *value = getenv(name);
  // A text that is no number counts as 0, not as the default.
  return value ? static_cast<unsigned>(atoi(value)) : otherwise;
}

// A process that only reads, all the time, what no worker changes.
pid_t StartReader() {
  // Printed before the fork, so that the child doesn't start with a copy of text that the parent
  // has yet to write.
  fflush(stdout);
  const pid_t process = fork();
  if (process) return process;
  std::map<std::string, int> failures;
  const auto ask = [&](const char *what, bool worked) {
    // Counts by question and error code, as in "TEBOUserGet 0x0400"; the judgement after the loop
    // needs both.
    if (!worked) failures[Format("%s 0x%04X", what, TLIBCErrGet())]++;
  };
  for (const std::string stop = Format("%s/stop", kFolder); access(stop.c_str(), F_OK) != 0; usleep(5000)) {
    TEBOUSER *user = nullptr;
    ask("TEBOUserGet", TEBOUserGet("tom", &user) == 0);
    // Without a user the line above has counted the failure already. The membership below treats a
    // missing group likewise.
    ask("uid", !user || user->uid == 1026);
    TEBOUserFree(user);
    TEBOSHARE *share = nullptr;
    ask("TEBOShareGet", TEBOShareGet("homes", &share) == 0);
    TEBOShareFree(share);
    TEBOGROUP *group = nullptr;
    ask("TEBOGroupGet", TEBOGroupGet("staff", &group) == 0);
    bool isIn = !group;
    for (char **member = group ? group->rgszMember : nullptr; member && *member; member++)
      isIn |= strcmp(*member, "tom") == 0;
    ask("membership", isIn);
    TEBOGroupFree(group);
    ask("TLIBAppPrivUserHas", TLIBAppPrivUserHas("tom", "TEBO.FTP", "0.0.0.0") == 1);
    char value[8] = "";
    // 3 is the length of "yes", which PlayMonkeys() wrote before the reader started.
    ask("setting", TLIBCFileGetKeyValue("/etc/teboinfo.conf", "fixed", value, sizeof value, 0) == 3);
    PTLIBSZLIST names = TLIBCSzListAlloc(0);
    ask("TLIBUserEnum", TLIBUserEnum(&names, AUTH_LOCAL, nullptr) >= 2);
    TLIBCSzListFree(names);
  }
  // So often a slow machine's writers may take longer than a reader waits.
  const int busy = 3 + static_cast<int>(Setting("MONKEY_SECONDS", 60)) / 60;
  for (const auto &[what, count] : failures)
    if (count > busy || !what.ends_with(" 0x0400")) Complain(Format("a reader: %s, %d times", what.c_str(), count));
  _exit(0);
}

pid_t Start(int worker, unsigned seed) {
  fflush(stdout);
  const pid_t process = fork();
  if (process) return process;
  // Files get exactly the modes that are asked for, whatever mask the test was started with.
  umask(0);
  Monkey(worker, seed).Run();
  _exit(0);
}

// Kills a worker where it begins one of its next writing calls: half of the time one that puts a file in place, as that is
// where a change may be torn.
void KillAtWork(pid_t worker, unsigned calls, bool places) {
  // Seizing doesn't stop the worker, so an interrupt follows. The option adds 0x80 to the signal
  // of stops at system calls, which tells them from a real SIGTRAP.
  if (ptrace(PTRACE_SEIZE, worker, nullptr, PTRACE_O_TRACESYSGOOD) == 0 &&
      ptrace(PTRACE_INTERRUPT, worker, nullptr, nullptr) == 0) {
    int status = 0;
    // After about four seconds the worker is killed wherever it is. It may wait for a lock and
    // make no more calls, which is also why waitpid() must not block here.
    for (const int64_t late = Seconds() + 4; calls > 0 && Seconds() < late;) {
      if (waitpid(worker, &status, WNOHANG | __WALL) != worker) {
        usleep(20);
        continue;
      }
      if (!WIFSTOPPED(status)) return;
      // Zeroed, so that a stop for another reason doesn't look like the beginning of a call.
      __ptrace_syscall_info info{};
      const int signal = WSTOPSIG(status);
      if (signal == (SIGTRAP | 0x80)) ptrace(PTRACE_GET_SYSCALL_INFO, worker, sizeof info, &info);
      if (info.op == PTRACE_SYSCALL_INFO_ENTRY && IsWritingCall(info) &&
          (!places || info.entry.nr == SYS_rename || info.entry.nr == SYS_renameat || info.entry.nr == SYS_renameat2 ||
           info.entry.nr == SYS_pwrite64))
        calls--;
      // At 0 the worker isn't resumed: it dies at the entry, before the kernel has carried out
      // that call. Stops that come from the tracing pass no signal on, but others, such as
      // SIGCHLD, are delivered.
      if (calls > 0) ptrace(PTRACE_SYSCALL, worker, nullptr, signal == SIGTRAP || signal & 0x80 ? 0 : signal);
    }
  }
  kill(worker, SIGKILL);
}

// Sets the machine up, lets the workers change it while they are killed and replaced, then stops
// them all and compares the machine with their diaries. Complaints are gathered and make the test
// fail at the very end, so one run shows all of them.
void PlayMonkeys() {
  NeedsTracing();
  const unsigned seconds = Setting("MONKEY_SECONDS", 60),
                 seed = Setting("MONKEY_SEED", static_cast<unsigned>(time(nullptr)));
  printf("MONKEY_SEED=%u\n", seed);
  Shell(Format("mkdir -p %s", kFolder));
  PutMachine({"tom"});
  MountNew("ext4", "/volumeUSB1/usbshare", "200M");
  MountNew("ext4", "/volumeUSB2/usbshare", "200M");
  for (int i = 0; i < kWorkers; i++) MountNew("ext4", Format("/volumeUSB%d/usbshare", atoi(kSmallDisk) + i), "20M");
  Put("/etc/teboinfo.conf", "");
  Shell("mkdir -p /var/services /etc/firewall");
  MountVolumes("200M");
  // Runs beside the rest of the set-up and is waited for further down, before the initiators
  // start.
  const pid_t mirror = kKernel ? StartMirror() : 0;
  for (const char *file : {kTargetFile, kMappingFile, kAclFile, "/etc/crontab"}) Put(file, "");
  PutInit();
  for (int i = 0; i < kWorkers; i++) {
    PutService(Format("service%d", i).c_str());
    PutService(Format("userofservice%d", i).c_str(), Format("\"service%d\"", i));
  }
  // "nodelay" spares the pause after a wrong password, which would slow the logins down.
  Put("/etc/pam.d/nas", "auth required pam_unix.so nodelay\naccount required pam_unix.so\n");
  StartFileServer();
  EQUAL(TEBOUserHomeEnable("/volumeUSB1/usbshare", nullptr), 0);
  Shell("mkdir -p /usr/tebo/etc/teboservice.override");
  ChangeLittle(9);
  // Made and deleted once before the files are listed, so that whatever this leaves behind belongs
  // to the state at the start.
  const Thing rule = {"rule", "afp"};
  EQUAL(ChangeRule({}, rule), 0);
  EQUAL(ChangeRule(rule, {}), 0);
  // This and the next line are what the reader asks for all the time; no worker may touch them.
  EQUAL(TLIBAppPrivUserAddOne("tom", "TEBO.FTP"), 0);
  EQUAL(TLIBCFileSetKeyValue("/etc/teboinfo.conf", "fixed", "yes", nullptr), 1);
  std::vector<pid_t> clients;
  if (kKernel) {
    int status = -1;
    waitpid(mirror, &status, 0);
    EQUAL(status, 0);
    clients = StartInitiators();
  }
  const std::vector<pid_t> guests = StartGuests();
  clients.insert(clients.end(), guests.begin(), guests.end());
  // Taken after the set-up and before the first worker, as JudgeMachine() gets both as the state
  // at the start.
  const std::set<std::string> files = AllFiles();
  const std::string mounts = Text("/proc/self/mounts");

  std::mt19937 random(seed);
  std::vector<pid_t> workers;
  workers.reserve(kWorkers + clients.size() + 1);
  unsigned lives = 0;
  int kills = 0;
  size_t killedAt[kWorkers] = {};  // how long their diaries were
  size_t seen[kWorkers] = {};      // and how long they were when they had last grown
  int64_t grownAt[kWorkers] = {};
  // Each life gets its own seed, 7000, 7001 and so on for seed 7, or a new worker would repeat the
  // choices of the dead one. Its patience starts afresh, too.
  const auto start = [&](int worker) {
    grownAt[worker] = Seconds();
    return Start(worker, seed * 1000 + lives++);
  };
  for (int i = 0; i < kWorkers; i++) workers.push_back(start(i));
  clients.push_back(StartReader());
  const auto watch = [&] {
    for (int i = 0; i < kWorkers; i++) {
      const std::string path = Format("%s/%d", kFolder, i);
      // A diary that doesn't change in length for longer than kPatience means that its worker
      // hangs, as each operation is noted there.
      const size_t length = ReadFile(path).value_or("").size();
      if (length != std::exchange(seen[i], length)) grownAt[i] = Seconds();
      if (Seconds() - grownAt[i] > kPatience)
        TestFailed(__FILE__, __LINE__, "hangs: " + Shell("tail -n 3 " + path + "; ps -ef --forest"));
    }
  };
  const time_t now = time(nullptr);
  for (const int64_t begun = Seconds(), end = begun + seconds; Seconds() < end; watch()) {
    usleep(300'000 + random() % 2'000'000);
    // As a time server does after an empty battery, and people do. Elsewhere the clock is that of the real machine.
    const timeval other = {now + Seconds() - begun + (static_cast<int>(random() % 13) - 6) * 3600, 0};
    if (kKernel && random() % 8 == 0) EQUAL(settimeofday(&other, nullptr), 0);
    const size_t who = random() % kWorkers;
    // What was cut off is seldom cut off again before it is done: on a slow machine a repair would never end.
    const size_t length = ReadFile(Format("%s/%zu", kFolder, who)).value_or("").size();
    // The same length as at the last attempt means no progress since; then the worker is mostly
    // left alone, but for one time in 16, or in 256 with the kernel.
    if (length == std::exchange(killedAt[who], length) && random() % (kKernel ? 256 : 16)) continue;
    KillAtWork(workers[who], 1 + random() % 20, random() % 2);
    int status;
    // Stops from the tracing may still be reported before the death, so they are read until the
    // end itself comes.
    while (waitpid(workers[who], &status, __WALL) == workers[who] && WIFSTOPPED(status)) {
    }
    // Any other end means that the worker failed by itself and not by the kill.
    if (!WIFSIGNALED(status) || WTERMSIG(status) != SIGKILL)
      Complain(Format("worker %zu ended with 0x%x", who, status));
    kills++;
    workers[who] = start(static_cast<int>(who));
  }
  Put(Format("%s/stop", kFolder), "");
  workers.insert(workers.end(), clients.begin(), clients.end());
  for (const pid_t worker : workers) {
    int status;
    for (Deadline end(kPatience); waitpid(worker, &status, WNOHANG) == 0;)
      if (!end.Sleep())
        TestFailed(__FILE__, __LINE__, "doesn't end: " + Shell(Format("tail -n 3 %s/[0-9]; ps -ef --forest", kFolder)));
    if (status != 0) Complain(Format("a worker ended with 0x%x", status));
  }
  // Finishes what the last kills cut off before the machine is judged.
  ChangeLittle(9);
  // "cifs" is no worker's rule, so adding and deleting it leaves theirs as the diaries tell.
  EQUAL(ChangeRule({}, {"rule", "cifs"}), 0);
  EQUAL(ChangeRule({"rule", "cifs"}, {}), 0);

  int count = 0;
  std::vector<Diary> diaries;
  for (int i = 0; i < kWorkers; i++) {
    Diary &diary = diaries.emplace_back(i);
    for (auto &[id, thing] : diary.things) {
      const std::string faults = Against(diary, i, id, thing);
      if (!faults.empty()) Complain(Format("worker %d, %d: ", i, id) + Joined(thing) + ": " + faults);
      count++;
    }
  }
  JudgeMachine(diaries, files, mounts);
  JudgeGuests(diaries);
  TryLogins(diaries);
  // The text from grep ends with a line break, so the format has none.
  printf("%d kills, %d things, %s", kills, count, Shell(Format("cat %s/[0-9] | grep -c ^=", kFolder)).c_str());
  const std::string complaints = ReadFile(Format("%s/complaints", kFolder)).value_or("");
  printf("%s", complaints.c_str());
  if (getenv("MONKEY_DIARIES")) printf("%s", Shell(Format("cd %s; tail -n +1 [0-9]", kFolder)).c_str());
  // Comes before the check, so that the machine is stopped even if there are complaints.
  if (kKernel) StopMachine();
  CHECK(complaints.empty());
}

}  // namespace
}  // namespace monkey

TEST("back-ends that work side by side, and die, leave a machine that is what they made of it") {
  monkey::PlayMonkeys();
}

KERNEL_TEST("the same where iSCSI targets serve, and disks are pulled") {
  StartInitiator();
  monkey::PlayMonkeys();
}
