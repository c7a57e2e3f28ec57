// Several processes change one machine at random, as back-ends do, and every few seconds one of them is killed in the middle
// of its work. In the end the machine has to be what their diaries say.
#pragma once

#include <algorithm>
#include <map>
#include <set>

#include "base/deadline.h"
#include "tests/copy/copy_test.h"
#include "tests/iscsilun/volumes.h"
#include "tests/user/file_server.h"

namespace monkey {

inline constexpr int kWorkers = 4;
inline constexpr char kFolder[] = "/tmp/monkey";
inline constexpr char kSmallDisk[] = "3";  // each worker has one of his own, which is full now and then

// Only there targets can serve.
inline const bool kKernel = getenv("KERNEL_MACHINE") != nullptr;
inline const int kSlow = kKernel ? 3 : 1;           // it is emulated
inline const int kPatience = kKernel ? 1200 : 120;  // in seconds: what takes longer hangs, also on a busy machine

// What somebody has made: its kind, its name and what it was given. Empty: there is no such thing. A field is never empty,
// but "-".
using Thing = std::vector<std::string>;
enum { kKind, kName };
enum { kPassword = 2, kEnds, kUid };           // of a user
enum { kMembers = 2, kText };                  // of a group: the users' ids
enum { kVolume = 2, kWrite, kRead, kDeny };    // of a share: "1", "2" or kSmallDisk; ids of users and groups
enum { kShare = 2, kOwner };                   // of a file: the share's id, a uid
enum { kUser = 2, kHas };                      // of a right or a letter: the user's id; "1" or "0", or his uid
enum { kNumber = 2, kPlace, kSize, kFilled };  // of a LUN, in MiB, and the number of a target
enum { kStays = 2, kNew, kPulls };             // of a mirror: its disks, and how often one was pulled
enum { kTarget = 2, kLun, kTid, kLid };        // of a mapping: ids, and the numbers behind them
enum { kValue = 2 };  // of a setting, a service ("on", "off", "paused") or the homes (a volume)

inline std::string Joined(const Thing &fields, const char *glue = "\t") {
  std::string text;
  for (const std::string &field : fields) text += (text.empty() ? "" : glue) + field;
  return text;
}

inline int64_t Seconds() {  // that have passed, whatever the clock is set to
  struct timespec now {};
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec;
}

inline void Complain(const std::string &text) {
  const Fd file = Open(Format("%s/complaints", kFolder).c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644);
  WriteAll(file.Get(), text + "\n");
}

// What a worker wanted ("?"), and what became of it ("="), line by line. It outlives the worker.
class Diary {
 public:
  explicit Diary(int worker) : path_(Format("%s/%d", kFolder, worker)) {
    const std::string text = ReadFile(path_).value_or("");
    for (const std::string_view line : Split(std::string_view(text), "\n")) {
      if (line[0] == '#') continue;
      Thing fields;
      for (const std::string_view field : Split(line.substr(1), "\t")) fields.emplace_back(field);
      const int id = atoi(fields[0].c_str());
      fields.erase(fields.begin());
      next = std::max(next, id + 1);
      open.erase(id);
      if (line[0] == '?')
        open[id] = fields;
      else
        Keep(id, fields);
    }
  }

  void Want(int id, const Thing &thing) {
    Write('?', id, thing);
    open[id] = thing;
  }
  void Have(int id, const Thing &thing) {
    Write('=', id, thing);
    open.erase(id);
    Keep(id, thing);
  }
  void Note(const std::string &text) const {
    WriteAll(Open(path_.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644).Get(), "# " + text + "\n");
  }

  Thing Get(int id) const {
    const auto found = things.find(id);
    return found == things.end() ? Thing() : found->second;
  }
  std::vector<int> All(std::string_view kind) const {
    std::vector<int> ids;
    for (const auto &[id, thing] : things)
      if (thing[kKind] == kind) ids.push_back(id);
    return ids;
  }
  // The names behind a list of ids, without those that are gone.
  std::set<std::string> Names(const std::string &ids) const {
    std::set<std::string> names;
    for (const std::string_view id : Split(std::string_view(ids), ",")) {
      if (id[0] == 'u') {  // another worker's user, by his uid: what he is called now
        TEBOUSER *user = nullptr;
        if (TEBOUserGetLocalByUID(static_cast<uint32_t>(atoi(id.data() + 1)), &user) == 0) names.insert(user->szName);
        TEBOUserFree(user);
        continue;
      }
      const Thing thing = Get(atoi(std::string(id).c_str()));
      if (!thing.empty()) names.insert((thing[kKind] == "group" ? "@" : "") + thing[kName]);
    }
    return names;
  }

  std::map<int, Thing> things;
  std::map<int, Thing> open;  // what was wanted of things when their worker was killed: several in a batch
  int next = 1;

 private:
  void Keep(int id, const Thing &thing) {
    if (thing.empty())
      things.erase(id);
    else
      things[id] = thing;
    next = std::max(next, id + 1);
  }
  void Write(char mark, int id, const Thing &thing) const {
    Thing fields = thing;
    fields.insert(fields.begin(), std::to_string(id));
    WriteAll(Open(path_.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644).Get(), mark + Joined(fields) + "\n");
  }
  std::string path_;
};

inline std::string Listed(const std::set<std::string> &names) { return Joined({names.begin(), names.end()}, ","); }
inline std::set<std::string> Unlisted(const char *list) {
  std::set<std::string> names;
  for (const std::string_view name : Split(std::string_view(list), ",")) names.emplace(name);
  return names;
}

// ---- changes.cpp: from what a thing is to what it shall be. 0 or -1, as the library says ----
int Change(const Diary &diary, int worker, int id, const Thing &old, Thing &now);
int ChangeUser(const Thing &old, Thing &now);
// Several in one call: all are there and stay, or all go. Which of them are done.
std::vector<bool> ChangeUsers(const std::vector<Thing> &old, std::vector<Thing> &now);
int ChangeRule(const Thing &old, const Thing &now);
std::string PathOf(int worker, int id, const Thing &share);
bool MayWrite(const Diary &diary, int share, int user);
std::string Content(const std::string &name);  // of a file that a client has stored
int NumberOf(const Thing &thing);              // of the LUN or target that has a name; 0: there is none
std::string FileOf(const Thing &lun);
int MappingsOf(const Thing &mapping);
// Runs a client of the file server, which is killed with its worker. Its exit status, and its output.
int Client(const std::string &share, const std::string &user, const std::string &password, const std::string &command,
           std::string *said);

// ---- disks.cpp: what is used while something happens below it ----
pid_t StartMirror();  // makes a volume on two disks, which belongs to the first worker
int ChangeMirror(const Thing &old, const Thing &now);
std::string AgainstMirror(const Thing &mirror);
// Initiators that have LUNs of some workers as their disks, and write to them until the monkeys stop.
std::vector<pid_t> StartInitiators();
std::string AgainstInitiator(const Thing &lun, const std::string &data);  // what was written, and isn't there

// ---- guests.cpp: who writes to the shares meanwhile, beside the file server ----
std::vector<pid_t> StartGuests();              // until the monkeys stop
void InviteGuests(const std::string &folder);  // to a share that is about to move
// Whether all is there that they were told is stored; then the NFS server ends.
void JudgeGuests(const std::vector<Diary> &diaries);

// ---- judge.cpp ----
// What speaks against a thing being so; nothing when it is. It fills in the numbers that a thing was given.
std::string Against(const Diary &diary, int worker, int id, Thing &thing);
std::string Left(const Thing &thing);  // what is left of a thing that is gone
std::set<std::string> AllFiles();      // but for those that changes make
void JudgeMachine(const std::vector<Diary> &diaries, const std::set<std::string> &filesBefore,
                  const std::string &mountsBefore);
void TryLogin(const Thing &user);                   // through PAM
void TryLogins(const std::vector<Diary> &diaries);  // who may log in can, and who may not can't

}  // namespace monkey
