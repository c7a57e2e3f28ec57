/*
 * Makes the system follow a change in the diary. Change() gets a thing before and after it, picks
 * a function by its kind, and that one calls the SDK or Samba's client; an empty old thing means
 * creation, an empty new one removal. Things refer to others by their ids in the diary, which are
 * resolved to names just before use. What only the system knows, such as a uid or a LUN's number,
 * is written back into the new thing. Results that no other worker's doing can explain go to
 * Complain().
 */
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/statvfs.h>
#include <tebosdk/apppriv.h>
#include <tebosdk/firewall.h>
#include <tebosdk/group.h>
#include <tebosdk/home.h>
#include <tebosdk/iscsilun.h>
#include <tebosdk/schedule.h>
#include <tebosdk/wins.h>

#include "common/accounts/homes.h"
#include "tests/monkey/monkey.h"
#include "tests/service/services.h"

namespace monkey {

// Changes several users in one call and tells for each whether it was done. The first new thing
// decides for the whole batch whether it is a deletion, so deletions can't be mixed with other
// changes. A null old name marks a new user.
std::vector<bool> ChangeUsers(const std::vector<Thing> &old, std::vector<Thing> &now) {
  const size_t count = now.size();
  std::vector<bool> done(count);
  std::vector<char *> oldNames;
  std::vector<TEBOUSER *> known(count), users(count);
  PTLIBCMRESULT results = TLIBCMResultAlloc();
  int result = 0;
  for (size_t i = 0; i < count; i++) {
    oldNames.push_back(old[i].empty() ? nullptr : const_cast<char *>(old[i][kName].c_str()));
    if (now[i].empty()) continue;
    if (!old[i].empty() && TEBOUserGet(old[i][kName].c_str(), &known[i]) < 0) {
      // A lock held by somebody else is an ordinary failure; not finding a user that the diary
      // knows is worth a complaint. In both cases nothing of the batch is carried out.
      if (TLIBCErrGet() != kErrLock) Complain(Format("a user isn't found, 0x%04X: ", TLIBCErrGet()) + Joined(old[i]));
      result = -1;
      break;
    }
    // An unchanged password is handed back as the system returned it, instead of being set anew
    // from the diary's text.
    const bool keeps = known[i] && old[i][kPassword] == now[i][kPassword];
    TEBOUserAlloc(&users[i], now[i][kName].c_str(), nullptr, UINT32_MAX, UINT32_MAX, "", "", "/sbin/nologin",
                  now[i][kEnds] == "ended" ? 10000 : -1, 0, "");
    // The record borrows this text from known or now, so both have to last until TEBOUserSet() has
    // returned.
    users[i]->szPasswd = keeps ? known[i]->szPasswd : const_cast<char *>(now[i][kPassword].c_str());
  }
  if (result == 0 && count > 0) {
    result = now[0].empty() ? TEBOUserDelete(oldNames.data(), static_cast<int>(count), &results)
                            : TEBOUserSet(oldNames.data(), users.data(), static_cast<int>(count), &results);
    const int *const codes = TLIBCMResultCoreErrorsGet(results);
    for (size_t i = 0; i < count; i++) {
      // When the call fails for a batch, the codes of the single users tell who was changed
      // nevertheless. For one user the result alone counts.
      done[i] = result == 0 || (count > 1 && codes && codes[i] == 0);
      // New users are given without a uid; the record holds the one that the system chose.
      if (done[i] && users[i]) now[i][kUid] = std::to_string(users[i]->uid);
    }
  }
  for (size_t i = 0; i < count; i++) TEBOUserFree(users[i]), TEBOUserFree(known[i]);
  TLIBCMResultFree(results);
  return done;
}

// Goes by way of a copy, since ChangeUsers() writes the uid into its own vector.
int ChangeUser(const Thing &old, Thing &now) {
  std::vector<Thing> changed = {now};
  const bool isDone = ChangeUsers({old}, changed)[0];
  now = changed[0];
  return isDone ? 0 : -1;
}

static int ChangeGroup(const Diary &diary, const Thing &old, const Thing &now) {
  if (now.empty()) {
    const char *name = old[kName].c_str();
    return TEBOGroupDelete(&name, 1);
  }
  // A new text goes this way without touching the members, so text and members have to change in
  // separate steps.
  if (!old.empty() && old[kText] != now[kText]) return TEBOGroupDescSet(now[kName].c_str(), now[kText].c_str());
  const std::set<std::string> names = diary.Names(now[kMembers]);
  std::vector<const char *> members;
  members.reserve(names.size() + 1);
  // The pointers lead into the set of names, which has to live until TEBOGroupAlloc() is done. The
  // list ends with a null pointer.
  for (const std::string &name : names) members.push_back(name.c_str());
  members.push_back(nullptr);
  TEBOGROUP *group = nullptr;
  TEBOGroupAlloc(&group, now[kName].c_str(), UINT32_MAX, members.data());
  const int result = TEBOGroupSet(old.empty() ? nullptr : old[kName].c_str(), group);
  TEBOGroupFree(group);
  return result;
}

std::string PathOf(int worker, int id, const Thing &share) {
  // On the small disk each worker gets a disk of its own, as its number is added. Were that volume
  // 3, worker 2 with id 7 would use /volumeUSB5/usbshare/folder2-7.
  const int disk = atoi(share[kVolume].c_str()) + (share[kVolume] == kSmallDisk ? worker : 0);
  return Format("/volumeUSB%d/usbshare/folder%d-%d", disk, worker, id);
}

// Stricter than the server needs to be: a share that denies anybody at all is left out, as is a
// user who has ended. Ids are compared whole, so 1 isn't found in "12".
bool MayWrite(const Diary &diary, int share, int user) {
  const Thing folder = diary.Get(share);
  const auto has = [&](int field) {
    for (const std::string_view id : Split(std::string_view(folder[static_cast<size_t>(field)]), ","))
      if (id == std::to_string(user)) return true;
    return false;
  };
  return has(kWrite) && folder[kDeny] == "-" && diary.Get(user)[kEnds] == "-";
}

namespace {

// A client that has a file of a share open, and writes it when it is told to: what the server took has to arrive.
class OpenFile {
 public:
  // Starts a client that stores from a FIFO, so the upload stays unfinished until Write() supplies
  // the text. If nobody may write to the share or the FIFO can't be made, client_ stays 0 and
  // Write() does nothing.
  OpenFile(const Diary &diary, int share) : name_(Format("open%d", getpid())), pipe_(kFolder + ("/" + name_)) {
    int writer = 0;
    for (const int user : diary.All("user"))
      if (MayWrite(diary, share, user)) writer = user;
    if (!writer || mkfifo(pipe_.c_str(), 0600) != 0) return;
    client_ = fork();
    if (client_ == 0) {
      // The client must not outlive a worker that is killed.
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      const Thing user = diary.Get(writer);
      std::string said;
      const int status =
          Client(diary.Get(share)[kName], user[kName], user[kPassword], "put " + pipe_ + " " + name_, &said);
      _exit(status == 0 && said.find("NT_STATUS") == std::string::npos ? 0 : 1);
    }
    // Opening a FIFO for writing without blocking fails while nobody reads it. The loop therefore
    // ends when the client has opened it, or when the time is up.
    for (Deadline end(10 * kSlow); !(end_ = Open(pipe_.c_str(), O_WRONLY | O_NONBLOCK)) && end.Sleep();) continue;
    // The text is larger than a pipe usually holds; without blocking, the write would stop when it
    // is full.
    if (end_) fcntl(end_.Get(), F_SETFL, 0);
  }
  // The folder is where the share is now.
  void Write(const std::string &folder) {
    if (!client_) return;
    // If the client has gone, the write should fail rather than kill the worker.
    signal(SIGPIPE, SIG_IGN);
    WriteAll(end_.Get(), Content(name_));
    // Closing gives the client its end of file. It has to come before waitpid(), or the two would
    // wait for each other.
    end_.Reset();
    int status = -1;
    waitpid(client_, &status, 0);
    unlink(pipe_.c_str());
    // A client that failed proves nothing. One that reported success must find its whole text in
    // the share.
    if (status == 0 && ReadFile(folder + "/" + name_).value_or("") != Content(name_))
      Complain("a client has stored " + name_ + ", which isn't whole in " + folder);
  }

 private:
  std::string name_, pipe_;
  pid_t client_ = 0;
  Fd end_;
};

// Takes the room of a disk, but for some KiB, until it is closed or its holder is killed.
Fd FillDisk(const std::string &folder, unsigned kibibytes) {
  struct statvfs room {};
  // A file without a name vanishes with its last descriptor, so the room comes back even after a
  // kill. It is made in the parent folder, as the share's own folder may not exist yet.
  Fd file = Open(folder.substr(0, folder.rfind('/')).c_str(), O_TMPFILE | O_WRONLY, 0600);
  if (!file || fstatvfs(file.Get(), &room) != 0) return file;
  const off_t size = static_cast<off_t>(room.f_bfree * room.f_bsize) - kibibytes * 1024;
  if (size > 0) static_cast<void>(fallocate(file.Get(), 0, 0, size));  // it takes what there is
  return file;
}

// To a full disk a share moves wholly or not at all. Then there is room again. It stays also while a guest writes, who pauses
// now and then.
int MoveShare(const std::string &from, const std::string &path, bool isSmall) {
  const auto move = [&] { return ShareMove(from.c_str(), path.c_str(), SHARE_MOVE_BOTH, nullptr); };
  if (isSmall) {
    // The room left over varies with the process, from 0 to 599 KiB, so that the copy runs out at
    // different places: process 1000 leaves 37000 % 600 = 400. The filler is closed at the end of
    // this block, before the next attempts.
    const Fd filler = FillDisk(path, static_cast<unsigned>(getpid()) * 37 % 600);
    if (move() == 0) return 0;
  }
  // A folder still in use or a copy that was disturbed may succeed later, so these two errors are
  // tried again until the time is up. Others end it at once.
  for (Deadline end(60 * kSlow); move() < 0; usleep(500'000))
    if ((TLIBCErrGet() != kErrUnmount && TLIBCErrGet() != kErrCopy) || end.IsOver()) return -1;
  return 0;
}

}  // namespace

// May be repeated after it was cut off.
static int ChangeShare(const Diary &diary, int worker, int id, const Thing &old, const Thing &now) {
  // Works in three stages: the folder is made or moved, then the entry in the share database is
  // changed under the lock, and for a removal the folder goes last.
  const std::string path = now.empty() ? "" : PathOf(worker, id, now);
  if (old.empty() && TEBOShareSetDestFolder(path.c_str(), 1, 0777) < 0) return -1;
  if (!old.empty() && !now.empty() && old[kVolume] != now[kVolume]) {
    const std::string from = PathOf(worker, id, old);
    const bool isThere =
        access(path.c_str(), F_OK) == 0;  // in case it has moved before: what was left is brought along
    // The client has to have its file open before the move starts; its text is written afterwards,
    // to wherever the share is by then.
    OpenFile file(diary, id);
    InviteGuests(from);
    const int moved = MoveShare(from, path, now[kVolume] == kSmallDisk);
    file.Write(access(from.c_str(), F_OK) == 0 ? from : path);
    // A failed move is passed over only if the old folder is gone and the new one was there
    // beforehand: then an earlier attempt had already done the work.
    if (moved < 0 && (access(from.c_str(), F_OK) == 0 || !isThere)) return -1;
  }
  constexpr unsigned kAll = LOCK_USER | LOCK_GROUP | LOCK_SHARE;  // names stay what they are meanwhile
  if (TLIBCFileLock(kAll | TLIBC_LOCK_EXCLUSIVE, 30) < 0) return -1;
  TEBOSHARE_DB *db = TEBOShareDBOpen();
  int result = -1;
  if (db && now.empty()) {
    result = TEBOShareDBDelete(db, old[kName].c_str());
  } else if (db) {
    const std::string write = Listed(diary.Names(now[kWrite])), read = Listed(diary.Names(now[kRead])),
                      deny = Listed(diary.Names(now[kDeny]));
    const TEBOSHARE share = {.szName = now[kName].c_str(),
                             .szPath = path.c_str(),
                             .szDeny = deny.c_str(),
                             .szReadWrite = write.c_str(),
                             .szReadOnly = read.c_str(),
                             .browseable = 1,
                             .keyLength = 32};
    // The entry is looked up by its old name while the record carries the new one, which is how a
    // share is renamed.
    result = TEBOShareDBSet(db, (old.empty() ? now : old)[kName].c_str(), &share);
  }
  if (result == 0) result = TEBOShareDBDump(db);
  TEBOShareDBClose(db);
  // The folder is removed after the lock is released, because waiting for guests to leave may take
  // long and would hold up the other workers.
  TLIBCFileUnlock(kAll);
  if (result == 0 && now.empty())
    for (Deadline end(10 * kSlow); (result = SHAREIRemoveDir(PathOf(worker, id, old).c_str(), 0) == 1 ? 0 : -1) < 0;)
      if (!end.Sleep()) break;  // else a guest made a file meanwhile
  return result;
}

// The text follows from the name alone, so a reader can rebuild it for comparison without keeping
// a copy. For "file12" it is 14286 lines of 7 bytes, 100002 in all.
std::string Content(const std::string &name) {
  std::string text;
  while (text.size() < 100000) text += name + "\n";
  return text;
}

// Runs a client of the file server, which is killed with its worker. Its exit status, and its output.
int Client(const std::string &share, const std::string &user, const std::string &password, const std::string &command,
           std::string *said) {
  const std::string out = Format("%s/said%d", kFolder, getpid());
  // The clock's lead over Seconds(). If it differs by more than 30 after the client's run, the
  // clock was set meanwhile, and a connection that was cut off is tried again.
  const auto ahead = [] { return time(nullptr) - Seconds(); };
  const int64_t before = ahead();
  const pid_t client = fork();
  if (client == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const int file = open(out.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    dup2(file, 1);
    dup2(file, 2);
    // An empty configuration keeps the machine's Samba settings from influencing the client.
    execlp("smbclient", "smbclient", "-s", "/dev/null", ("//127.0.0.1/" + share).c_str(), "-U",
           (user + "%" + password).c_str(), "-c", command.c_str(), nullptr);
    // Reached only when the client couldn't be started; the caller sees a status other than 0.
    _exit(127);
  }
  int status = -1;
  waitpid(client, &status, 0);
  *said = ReadFile(out).value_or("");
  unlink(out.c_str());
  // The server ends who has no share open after a minute, by the clock: who was cut off when that was set comes again.
  if (std::abs(ahead() - before) > 30 && said->find(" failed: NT_STATUS_CONNECTION_") != std::string::npos)
    return Client(share, user, password, command, said);
  return status;
}

// Samba's client counts its time by the clock, which is set an hour ahead while it waits.
static bool HasWaitedTooLong(const std::string &said) {
  return kKernel && said.find("NT_STATUS_IO_TIMEOUT") != std::string::npos;
}

static int StoreFile(const Diary &diary, Thing &file) {
  const Thing share = diary.Get(atoi(file[kShare].c_str())), user = diary.Get(atoi(file[kOwner].c_str()));
  const std::string own = Format("%s/file%d", kFolder, getpid());
  WriteAll(Open(own.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644).Get(), Content(file[kName]));
  std::string said;
  const int status = Client(share[kName], user[kName], user[kPassword], "put " + own + " " + file[kName], &said);
  unlink(own.c_str());
  // From here on the field holds the uid instead of the diary's id, as the stored file belongs to
  // that uid. A second call with the same thing would look up the wrong user.
  file[kOwner] = user[kUid];
  // The output is searched as well as the status, so an error that the client merely prints counts
  // too.
  if (status == 0 && said.find("NT_STATUS") == std::string::npos) return 0;
  if (!HasWaitedTooLong(said))
    Complain("a client can't store a file: " + Joined(share) + " | " + Joined(user) + " | " + said);
  return -1;
}

static int StoreLetter(const Diary &diary, Thing &letter) {
  const Thing user = diary.Get(atoi(letter[kUser].c_str()));
  const Fd calm = Open(Format("%s/homes", kFolder).c_str(), O_RDWR | O_CREAT, 0644);
  // Letters share this lock with one another, while ChangeHomes() takes it exclusively. It ends
  // with calm at the return, thus after the client is done.
  flock(calm.Get(), LOCK_SH);  // what is written while homes move may be lost
  for (Deadline end(30 * kSlow); access(kHomesMove, F_OK) == 0 && end.Sleep();)  // a killed move is put in order
    TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr);
  const std::string own = Format("%s/file%d", kFolder, getpid());
  WriteAll(Open(own.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644).Get(), Content(letter[kName]));
  std::string said;
  const int status = Client("home", user[kName], user[kPassword], "put " + own + " " + letter[kName], &said);
  unlink(own.c_str());
  letter[kHas] = user[kUid];
  if (status == 0 && said.find("NT_STATUS") == std::string::npos) return 0;
  if (!HasWaitedTooLong(said))
    Complain("a client can't write home: " + Joined(user) + " | " + said +
             Shell("ls -ld /var/services/homes /var/services/homes/. /var/services/homes/* 2>&1; true"));
  return -1;
}

// Everybody adds his users to one group, and takes them out.
static int ChangeMember(const Diary &diary, const Thing &now) {
  const Thing user = diary.Get(atoi(now[kUser].c_str()));
  constexpr unsigned kAll = LOCK_USER | LOCK_GROUP | LOCK_SHARE;
  // The member list is read, changed and written back as a whole, so the lock must span all three,
  // or another worker's change in between would be lost.
  if (TLIBCFileLock(kAll | TLIBC_LOCK_EXCLUSIVE, 30) < 0) return -1;
  TEBOGROUP *staff = nullptr, *changed = nullptr;
  int result = TEBOGroupGetLocal("staff", &staff);
  if (result == 0) {
    std::vector<const char *> members;
    // The user is left out first and added again only if wanted. Repeating a change therefore
    // neither doubles him nor fails because he has gone.
    for (char **member = staff->rgszMember; *member; member++)
      if (*member != user[kName]) members.push_back(*member);
    if (now[kHas] == "1") members.push_back(user[kName].c_str());
    members.push_back(nullptr);
    TEBOGroupAlloc(&changed, "staff", UINT32_MAX, members.data());
    result = TEBOGroupSet("staff", changed);
  }
  TLIBCFileUnlock(kAll);
  // The new list points into the names of staff, which is why that is freed only now.
  TEBOGroupFree(staff);
  TEBOGroupFree(changed);
  return result;
}

// A setting of Samba's that isn't a share's.
static int ChangeSamba(const Thing &now) {
  return TEBOWinsSetSectionKey("global", now[kName].c_str(), now[kValue].c_str());
}

static int StoreNote(const Diary &diary, const Thing &note) {
  char path[256] = "";
  if (TEBOUserPreferenceDirGet(diary.Get(atoi(note[kUser].c_str()))[kName].c_str(), path, sizeof path) < 0) return -1;
  // The file isn't truncated, but its one byte is the same each time, so a repeated change leaves
  // the same note.
  return WriteAll(Open((std::string(path) + "/" + note[kName]).c_str(), O_WRONLY | O_CREAT, 0644).Get(), "x") ? 0 : -1;
}

static int ChangeJob(const Thing &old, const Thing &now) {
  if (now.empty()) return TEBOScheduleRemoveNoHup(old[kName].c_str());
  TEBOSCHEDULE job{};
  job.days = 127;
  job.startHour = job.endHour = atoi(now[kValue].c_str());
  // The thing's name is the job's command, and by it the job is also removed.
  CopyText(job.command, sizeof job.command, now[kName]);
  return TEBOScheduleSetNoHup(&job, old.empty());
}

// The number of the LUN or target that has a name; 0: there is none.
int NumberOf(const Thing &thing) {
  // Kinds other than "target" are looked up as LUNs. Both names are filled in below, and the flags
  // say which one counts.
  const bool isLun = thing[kKind] != "target";
  ISCSI_CONF_QUERY query{};
  query.flags = isLun ? ISCSI_LOAD_LUNS | ISCSI_BY_LUN_NAME : ISCSI_LOAD_TARGETS | ISCSI_BY_TARGET_NAME;
  query.lun_name = query.target_name = thing[kName].c_str();
  ISCSI_TARGET conf{};
  int number = 0;
  // -1 says that the configuration can't be read, which callers must not take for a missing thing
  // (0).
  if (TEBOiSCSIConfGet(&query, &conf) < 0) return -1;
  if (isLun && conf.lun_count) number = ISCSI_RECORD(conf.luns.next, ISCSI_LUN_STRUCT)->lid;
  if (!isLun && conf.target_count) number = ISCSI_RECORD(conf.targets.next, ISCSI_TARGET_STRUCT)->tid;
  TEBOiSCSIConfFree(&conf);
  return number;
}

// For place 1, number 3 and name "a" this is /volume1/@iSCSITrg/iSCSI_3_a_000. The number has to
// be known, so the LUN must have been created.
std::string FileOf(const Thing &lun) {
  return Format("/volume%s/@iSCSITrg/iSCSI_%s_%s_000", lun[kPlace].c_str(), lun[kNumber].c_str(), lun[kName].c_str());
}

static int ChangeLun(const Thing &old, Thing &now) {
  const Thing &either = now.empty() ? old : now;
  ISCSI_LUN_STRUCT lun = ALun(either[kName], atoi(either[kNumber].c_str()), "/volume" + either[kPlace]);
  // The diary counts in MiB: 5 becomes 5242880 bytes.
  lun.bytes = strtoull(either[kSize].c_str(), nullptr, 10) << 20;
  if (now.empty()) return TEBOiSCSILunDelete(&lun);
  if (!old.empty() && old[kFilled] != now[kFilled]) {  // as an initiator does
    const Fd file = Open(FileOf(now).c_str(), O_WRONLY);
    return WriteAll(file.Get(), now[kFilled]) ? 0 : -1;
  }
  if (!old.empty()) return TEBOiSCSILunUpdate(&lun);
  // One whose maker was killed is completed, or refused when it is whole.
  if (TEBOiSCSILunCreate(&lun) < 0 && (TLIBCErrGet() != kErrExists || (lun.lid = NumberOf(now)) < 1)) return -1;
  // Comes from the creation or, for a LUN that was there already, from NumberOf(). FileOf() and
  // later changes depend on it.
  now[kNumber] = std::to_string(lun.lid);
  return 0;
}

static int ChangeTarget(const Thing &old, Thing &now) {
  const Thing &either = now.empty() ? old : now;
  ISCSI_TARGET_STRUCT target = ATarget(either[kName], atoi(either[kNumber].c_str()));
  target.enabled = kKernel;
  if (now.empty()) return TEBOiSCSITargetRemove(&target);
  if (!old.empty()) return TEBOiSCSITargetUpdate(&target);
  target.tid = NumberOf(now);
  // With tid 0 there is no target of this name yet, and it is created. One left by an attempt that
  // was cut off keeps its number and is just enabled, which is skipped without a kernel.
  if (target.tid ? kKernel && TEBOiSCSITargetEnable(&target) < 0 : TEBOiSCSITargetCreate(&target) < 0) return -1;
  now[kNumber] = std::to_string(target.tid);
  return 0;
}

// Counts the mappings between this one target and this one LUN; -1 if the configuration can't be
// read.
int MappingsOf(const Thing &mapping) {
  ISCSI_CONF_QUERY query{};
  query.flags = ISCSI_LOAD_MAPPINGS | ISCSI_BY_TID | ISCSI_BY_LID;
  query.tid = atoi(mapping[kTid].c_str());
  query.lid = atoi(mapping[kLid].c_str());
  ISCSI_TARGET conf{};
  if (TEBOiSCSIConfGet(&query, &conf) < 0) return -1;
  const int count = conf.mapping_count;
  TEBOiSCSIConfFree(&conf);
  return count;
}

static int ChangeMapping(const Thing &old, const Thing &now) {
  const Thing &either = now.empty() ? old : now;
  const int target = atoi(either[kTid].c_str()), lun = atoi(either[kLid].c_str());
  return now.empty() ? TEBOiSCSIMappingRemove(target, lun) : TEBOiSCSIMappingAdd(target, lun, 999);
}

static int ChangeHomes(const Thing &now) {
  const Fd calm = Open(Format("%s/homes", kFolder).c_str(), O_RDWR | O_CREAT, 0644);
  // Waits until the letters being written are done, and keeps new ones out until the homes have
  // moved and calm is closed.
  flock(calm.Get(), LOCK_EX);
  return TEBOUserHomeEnable(Format("/volumeUSB%s/usbshare", now[kValue].c_str()).c_str(), nullptr);
}

static int ChangeRight(const Diary &diary, const Thing &now) {
  const Thing user = diary.Get(atoi(now[kUser].c_str()));
  // A right that is withdrawn is entered as a denial for the user, not merely taken off the list.
  return (now[kHas] == "1" ? TLIBAppPrivUserAddOne : TLIBAppPrivUserDenyOne)(user[kName].c_str(), "TEBO.FTP");
}

int ChangeRule(const Thing &old, const Thing &now) {
  return now.empty() ? TEBOFwServRemoveByAdapter("global", old[kName].c_str(), 0)
                     : TEBOFwRuleServInsertByAdapter("global", now[kName].c_str(), 1, 0, FW_PORTS_SERVICE);
}

// With one that needs it, and goes where it goes.
static int ChangeService(const Thing &old, const Thing &now) {
  const char *name = now[kName].c_str();
  if (now[kValue] == "paused") return TLIBServicePause(name);
  if (now[kValue] == "off") return TLIBServiceStop(name, 1);
  // The wanted state is asked for before the old one, so here the service is to run: after a pause
  // it is resumed, otherwise started.
  if (old[kValue] == "paused") return TLIBServiceResume(name);
  return TLIBServiceStart(name, 0) < 0 ? -1 : TLIBServiceStart(("userof" + now[kName]).c_str(), 0);
}

int Change(const Diary &diary, int worker, int id, const Thing &old, Thing &now) {
  // A removed thing is empty, so its kind has to come from the old one.
  const std::string kind = (old.empty() ? now : old)[kKind];
  if (kind == "user") return ChangeUser(old, now);
  if (kind == "group") return ChangeGroup(diary, old, now);
  if (kind == "share") return ChangeShare(diary, worker, id, old, now);
  if (kind == "file") return StoreFile(diary, now);
  if (kind == "letter") return StoreLetter(diary, now);
  if (kind == "homes") return ChangeHomes(now);
  if (kind == "right") return ChangeRight(diary, now);
  if (kind == "member") return ChangeMember(diary, now);
  if (kind == "samba") return ChangeSamba(now);
  if (kind == "note") return StoreNote(diary, now);
  if (kind == "job") return ChangeJob(old, now);
  if (kind == "lun" || kind == "disk") return ChangeLun(old, now);
  if (kind == "mirror") return ChangeMirror(old, now);
  if (kind == "target") return ChangeTarget(old, now);
  if (kind == "mapping") return ChangeMapping(old, now);
  if (kind == "rule") return ChangeRule(old, now);
  if (kind == "service") return ChangeService(old, now);
  // The remaining kinds are settings in teboinfo.conf. The call returns 1 on success, which is
  // turned into the 0 used here.
  return TLIBCFileSetKeyValue("/etc/teboinfo.conf", now[kName].c_str(), now[kValue].c_str(), nullptr) == 1 ? 0 : -1;
}

}  // namespace monkey
