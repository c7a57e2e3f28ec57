// Random copies and moves in small trees whose names collide, held against laws that know nothing of how it is done.
//
// A plain run plays the same few rounds each time. PLAY=600 plays others for that many seconds, beginning with round SEED, as in
// "PLAY=600 CASE_SECONDS=700 make test ONLY=copy/any_order", and shows the smallest example of each broken law.
#include <grp.h>
#include <sys/mman.h>
#include <sys/xattr.h>
#include <tebosdk/ea.h>

#include <filesystem>
#include <map>
#include <random>
#include <set>

#include "base/deadline.h"
#include "common/owned.h"
#include "tests/caller.h"
#include "tests/copy/copy_test.h"

namespace {

// A plain run plays the seeds 1 to 60 with three calls each, 180 calls in all.
constexpr int kRounds = 60;

std::mt19937 dice;
// The remainder is taken directly because the standard leaves open how its distributions turn the
// generator's numbers into results. There must be at least one side, so lists are checked or known
// to be filled before one is picked from them.
size_t Roll(size_t sides) { return dice() % sides; }
template <class T>
T One(std::initializer_list<T> of) {
  // A value that is listed twice comes twice as often: {1, 1, 0, -1} gives 1 in half of the cases.
  return of.begin()[Roll(of.size())];
}
// So few names make collisions frequent, and "a" and "A" differ in case alone.
std::string Name() { return One({"a", "A", "b", "c"}); }

struct Thing {
  char kind = '-';  // a file, link or directory; or only metadata of something that isn't there
  // The content of a file or the target of a link; empty for a folder.
  std::string text;
  // The key is what follows the thing's name below @eaDir, with its "@" or "/" in front.
  std::map<std::string, std::string> tags;
  // Finder info in the file itself, as on ext4: each copy of any of its names may get it as a tag.
  bool hasInfo = false;
  struct stat status {};
  bool IsFolder() const { return kind == 'd'; }
};
using Tree = std::map<std::string, Thing>;

// Walks a folder and enters what it finds under its full path. @eaDir is not entered as a folder:
// the files in it become tags of the things beside it. The starting folder itself gets no entry,
// so the two volumes are missing from a tree, on which the choice of targets and MayChange rely.
void Look(const std::string &folder, Tree *tree) {
  for (const auto &entry : std::filesystem::directory_iterator(folder)) {
    const std::string path = entry.path(), name = entry.path().filename();
    if (name == "lost+found") continue;
    if (name == "@eaDir") {
      for (const auto &each : std::filesystem::recursive_directory_iterator(path)) {
        const std::string tag = each.path().string().substr(path.size() + 1);
        const size_t end = tag.find_first_of("@/");
        // "a/TEBO_thumb" becomes the tag "/TEBO_thumb" of "a". If "a" hasn't been visited yet,
        // this creates its entry, which is filled in later; if "a" doesn't exist, the entry keeps
        // the kind '-'.
        if (!each.is_directory()) (*tree)[folder + '/' + tag.substr(0, end)].tags[tag.substr(end)] = Text(each.path());
      }
      continue;
    }
    Thing &thing = (*tree)[path];
    CHECK(lstat(path.c_str(), &thing.status) == 0);
    // Links are asked about first, since is_directory follows them and a link to a folder would
    // pass for one.
    thing.kind = entry.is_symlink() ? 'l' : entry.is_directory() ? 'd' : 'f';
    if (thing.kind == 'l') thing.text = std::filesystem::read_symlink(path);
    if (thing.kind == 'f') thing.text = Text(path), thing.hasInfo = llistxattr(path.c_str(), nullptr, 0) > 0;
    if (thing.kind == 'd') Look(path, tree);
  }
}

Tree Look() {
  Tree tree;
  for (const char *volume : {"/volume1", "/volume2"}) Look(volume, &tree);
  return tree;
}

std::string Show(const std::string &path, const Thing &thing) {
  std::string text = Format("  %c %s '%s' %o %u", thing.kind, path.c_str(), thing.text.c_str(),
                            thing.status.st_mode & 07777, thing.status.st_uid);
  // The inode number shows which names belong to one file. Folders are left out because their link
  // count says nothing of the kind.
  if (thing.status.st_nlink > 1 && !thing.IsFolder())
    text += Format(" inode %d", static_cast<int>(thing.status.st_ino));
  for (const auto &[name, value] : thing.tags) text += ' ' + name + (value.size() < 9 ? '=' + value : "");
  return text + '\n';
}
std::string Show(const Tree &tree) {
  std::string text;
  for (const auto &[path, thing] : tree) text += Show(path, thing);
  return text;
}

void AddThumbnail(const std::string &path, const std::string &text) {
  const Fd thumbnail(TEBOEAOpen(EA_LAYOUT_FOLDER, path.c_str(), "TEBO_thumb", O_RDWR | O_CREAT, 0));
  CHECK(thumbnail && WriteAll(thumbnail.Get(), text));
}

void AddAttribute(const std::string &path, const std::string &text) {
  const Fd attributes(TEBOEAOpen(EA_LAYOUT_FILE, path.c_str(), EA_STREAM, O_RDWR | O_CREAT, 0));
  // Declared after the descriptor it works on, so it is closed before that.
  const Owned<TEBOEAS, TEBOEASClose> stream(TEBOEASOpen(attributes.Get(), EAS_LOCK_WRITE));
  CHECK(stream);
  EQUAL(TEBOEASWrite(stream.get(), "id", text.data(), text.size(), 0, 0), text.size());
}

void MakeFile(const std::string &path, const std::string &text, bool hasTags) {
  if (hasTags) {
    MakeFileWithMetadata(path);
    AddAttribute(path, text);
    AddThumbnail(path, text);
  }
  // The content comes last, so that it is this text whatever the file was made with.
  Put(path, text);
}

// Empties both volumes and fills them by the dice. The number runs on across the volumes and goes
// into text and time, so that texts which aren't empty tell where content came from. It starts
// again with each round.
void MakeTrees() {
  int number = 0;
  for (const std::string volume : {"/volume1", "/volume2"}) {
    for (const auto &entry : std::filesystem::directory_iterator(volume))
      if (entry.path().filename() != "lost+found") std::filesystem::remove_all(entry.path());
    std::vector<std::string> folders = {volume + "/web"}, files, all;
    CHECK(mkdir(folders[0].c_str(), 0777) == 0 && chmod(folders[0].c_str(), 0777) == 0 &&
          chmod(volume.c_str(), 0777) == 0);
    // One to nine attempts. A name that is already taken is skipped, so fewer things may come of
    // it.
    for (size_t count = 1 + Roll(9); count > 0; count--) {
      const std::string path = folders[Roll(folders.size())] + '/' + Name(), text = Format("text%d", ++number);
      struct stat status;
      if (lstat(path.c_str(), &status) == 0) continue;
      // Of ten sides, four make a folder, one a symbolic link and one a second name of an earlier
      // file. The others make an empty file, a plain one and, for two sides, one with tags.
      // Without an earlier file, side 5 makes a plain one.
      const size_t kind = Roll(10);
      if (kind < 4) {
        mkdir(path.c_str(), 0777);
        folders.push_back(path);
        if (Roll(4) == 0) AddThumbnail(path, text);
        if (Roll(8) == 0) AddAttribute(path, text);
      } else if (kind == 4) {
        // The target is an earlier thing of this volume, maybe itself a link or a folder, or a
        // name that leads nowhere.
        const std::string to = all.empty() || Roll(4) == 0 ? "nowhere" : all[Roll(all.size())];
        CHECK(symlink(to.c_str(), path.c_str()) == 0);
      } else if (kind == 5 && !files.empty()) {
        CHECK(link(files[Roll(files.size())].c_str(), path.c_str()) == 0);
      } else {
        MakeFile(path, kind == 6 ? "" : text, kind > 7);
        files.push_back(path);
      }
      all.push_back(path);
      // chmod follows links and would change the target's mode, or fail if there is none.
      if (kind != 4)
        CHECK(chmod(path.c_str(), kind < 4 ? One({0777, 0777, 0755, 0700}) : One({0644, 0666, 0600})) == 0);
      // All things belong to group 100, which is also the group the calling user gets. His rights
      // therefore come from the owner's or the group's bits.
      CHECK(lchown(path.c_str(), One({0U, 1000U, 1000U, 1001U}), 100) == 0);
      // The times are 100 seconds apart, so two things made here can be told apart by whole
      // seconds, which is what IsSame compares.
      const timespec times[2] = {{1'600'000'000 + number * 100, 0}, {1'600'000'000 + number * 100, 0}};
      CHECK(utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW) == 0);
    }
  }
}

struct Call {
  bool isTree;
  std::string from, to;
  TEBOCopyArgs options;
  uid_t user;
  // The result is 0 or -1 as the library gave it, -2 for other answers, and below -1000 if a
  // signal ended the process.
  int result = 0, code = 0;
  std::set<std::string> sources, targets;  // as they are named, and what links lead to
  bool isOntoItself = false;               // by any name of the file

  bool IsWithin() const { return from.substr(0, 8) == to.substr(0, 8); }  // one volume
  std::string Show() const {
    return Format("%s(%s, %s) overwrite %d move %d stopOnError %d keepOwner %d eaOption %d by %u = %d 0x%04X\n",
                  isTree ? "TEBOFileCopyDirectory" : "TEBOFileCopy", from.c_str(), to.c_str(), options.overwrite,
                  options.move, options.stopOnError, options.keepOwner, options.eaOption, user, result, code);
  }
};

// Resolves all links in a path. If it leads to nothing, only its folder is resolved and the last
// name kept, so a new target or a dangling link still gets a usable name. If the folder is missing
// too, the path comes back unchanged.
std::string Real(const std::string &path) {
  std::error_code error;
  const auto real = std::filesystem::canonical(path, error);
  if (!error) return real;
  const size_t slash = path.rfind('/');
  const auto folder = std::filesystem::canonical(path.substr(0, slash), error);
  return error ? path : folder.string() + path.substr(slash);
}

Call RandomCall(const Tree &tree) {
  std::vector<std::string> all, folders;
  for (const auto &[path, thing] : tree) {
    // Metadata without its thing can't be a source or a target.
    if (thing.kind != '-') all.push_back(path);
    if (thing.IsFolder()) folders.push_back(path);
  }
  Call call{};
  call.from = all[Roll(all.size())];
  const size_t where = Roll(10);
  const std::string folder = folders[Roll(folders.size())] + '/';
  const std::string parent = call.from.substr(0, call.from.rfind('/'));
  // Side 0 aims at the source itself or its parent folder, side 1 at a place below the source.
  // Sides 2 to 4 take something that exists, 5 and 6 the source's name in some folder, and the
  // rest a rolled name there. A parent that is a volume isn't in the tree, and then the source
  // itself is taken.
  call.to = where == 0   ? (Roll(3) == 0 || !tree.contains(parent) ? call.from : parent)
            : where == 1 ? call.from + '/' + Name()
            : where < 5  ? all[Roll(all.size())]
            : where < 7  ? folder + call.from.substr(call.from.rfind('/') + 1)
                         : folder + Name();
  // One time in eight the function is the wrong one for the source, such as the one for files with
  // a folder.
  call.isTree = tree.at(call.from).IsFolder() != (Roll(8) == 0);
  call.options = {.overwrite = One({1, 1, 0, -1}),
                  .move = Roll(3) != 0,
                  .stopOnError = Roll(2) == 0,
                  .keepOwner = Roll(2) == 0,
                  .eaOption = Roll(2) == 0};
  call.user = One({0U, 0U, 1000U});
  // Two entries mean that a link leads to the source, which IsLike makes use of.
  call.sources = {call.from, Real(call.from)};
  const size_t name = call.to.rfind('/');
  std::error_code error;
  call.isOntoItself = std::filesystem::equivalent(call.from, call.to, error);
  // The third name resolves the folder but not the last part. It names a link that stands at the
  // target, where the second one names what the link leads to.
  call.targets = {call.to, Real(call.to), Real(call.to.substr(0, name)) + call.to.substr(name)};  // also by links
  return call;
}

// The call runs in a process of its own, so that a crash, a hang or the change of user doesn't
// reach the test. The exit status carries the result and shared memory the error code, which may
// not fit into the status.
void Make(Call *call) {
  static int *const code =
      static_cast<int *>(mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  *code = 0;
  const pid_t worker = fork();
  if (worker == 0) {
    // A call that hangs is ended by SIGALRM after 30 seconds and counts as -1014.
    alarm(30);
    // The user is changed last, because without root's rights the groups could no longer be set.
    if (call->user) CHECK(setgroups(0, nullptr) == 0 && setegid(100) == 0 && seteuid(call->user) == 0);
    TLIBCErrSetEx(0, "", 0);
    const int result =
        (call->isTree ? TEBOFileCopyDirectory : TEBOFileCopy)(call->from.c_str(), call->to.c_str(), &call->options);
    *code = TLIBCErrGet();
    _exit(result == 0 ? 0 : result == -1 ? 1 : 2);
  }
  int status;
  waitpid(worker, &status, 0);
  call->result = WIFEXITED(status) ? -WEXITSTATUS(status) : -1000 - WTERMSIG(status);
  call->code = *code;
}

// Where a path comes to, or from, when one folder becomes another.
std::vector<std::string> Carried(const std::string &path, const std::set<std::string> &from,
                                 const std::set<std::string> &to) {
  // With "/volume1/web/a" becoming "/volume2/web/c", "/volume1/web/a/b" comes to
  // "/volume2/web/c/b", while "/volume1/web/ab" isn't below it and gives nothing. Swapping the two
  // sets leads back to the origins. Callers that pass {""} as the goal merely ask whether the path
  // lies within.
  std::vector<std::string> all;
  for (const std::string &top : from)
    if (path == top || path.starts_with(top + '/'))
      for (const std::string &other : to) all.push_back(other + path.substr(top.size()));
  return all;
}

// Compares the trees before and after a call and names the first law that is broken. Say looks
// first at what stood before, then at what is new, and last at whether a result of 0 is true. It
// keeps references, so the call and both trees must outlive it.
class Judge {
 public:
  Judge(const Call &call, const Tree &before, const Tree &after) : call_(call), before_(before), after_(after) {}

  // What is broken, and where.
  std::pair<std::string, std::string> Say() const {
    if (call_.result != 0 && call_.result != -1) return {"it doesn't end well", ""};
    for (const auto &[path, old] : before_) {
      const auto now = after_.find(path);
      const bool isThere = now != after_.end() && now->second.kind != '-';
      if (now != after_.end() && IsSame(old, now->second)) continue;
      if (call_.user && !old.IsFolder() && (!isThere || old.text != now->second.text) && !MayChange(path))
        return {"a user changes what he may not", path};
      // A failed copy of a folder may have done part of its work, but that of a single file must
      // leave everything as it was.
      if (call_.result == -1 && !call_.isTree && !call_.user)
        return {"a file's copy fails and changes something", path};
      // What may have been copied to this path, found by going back from target to source. Nothing
      // is found for a path outside the target.
      const auto origins = Carried(path, call_.targets, call_.sources);
      // By a move a thing may vanish if it has arrived elsewhere. Its place may then hold
      // something else if that came from the source.
      if (call_.options.move && HasMoved(path, old) && (!isThere || IsFrom(origins, now->second))) continue;
      if (origins.empty()) return {isThere ? "something else is changed" : "something else is gone", path};
      if (old.kind == '-') continue;
      // It is filled up, and gets its source's owner, mode and tags.
      if (isThere && old.IsFolder() && now->second.IsFolder()) continue;
      if (call_.options.overwrite != 1)
        return {isThere ? "what is to be kept is changed" : "what is to be kept is gone", path};
      if (!isThere) return {"what stood there is gone", path};
      if (old.IsFolder()) return {"a folder is replaced", path};
      if (!IsFrom(origins, now->second)) return {"it is replaced by something else", path};
    }
    // Content is traced by its text, so empty files are left out: their text would match any other
    // empty one.
    for (const auto &[path, now] : after_)
      if (call_.user && !call_.options.move && now.kind == 'f' && !now.text.empty() && !before_.contains(path) &&
          !MayRead(now.text))
        return {"a user gets what he may not read", path};
    for (const auto &[path, now] : after_)
      if (!before_.contains(path) && !IsFrom(Carried(path, call_.targets, call_.sources), now))
        return {now.kind == '-' ? "metadata of nothing appears" : "something appears", path};
    // Here 0 can also mean that the existing target was rightly left alone, so nothing needs to
    // have arrived.
    const bool isKept = !call_.isTree && call_.options.overwrite != 1 && before_.contains(call_.to);
    const bool isOntoItself =
        call_.isOntoItself || std::any_of(call_.sources.begin(), call_.sources.end(),
                                          [&](const std::string &source) { return call_.targets.contains(source); });
    if (call_.result == 0 && !isKept && !isOntoItself)
      for (const auto &[path, old] : before_) {
        if (old.kind == '-' || Carried(path, {call_.from}, {""}).empty()) continue;
        const auto goals = Carried(path, {call_.from}, call_.targets);
        // Something that stood at the goal may stay unless overwriting is on. If the goal was the
        // very same file, by device and inode, there was nothing to do.
        bool stood = false, isItself = false;
        for (const std::string &goal : goals)
          if (const auto there = before_.find(goal); there != before_.end() && there->second.kind != '-') {
            stood = true;
            isItself |=
                there->second.status.st_ino == old.status.st_ino && there->second.status.st_dev == old.status.st_dev;
          }
        if (isItself || (stood && call_.options.overwrite != 1)) continue;
        if (!HasMoved(path, old)) return {"it says 0, and something hasn't arrived", path};
        // A source that lies within the target is excepted, since something may rightly stand at
        // its path after the move.
        if (call_.options.move && call_.options.overwrite == 1 && after_.contains(path) &&
            after_.at(path).kind != '-' && Carried(path, call_.targets, {""}).empty())
          return {"it says 0, and the source stays", path};
      }
    return {};
  }

 private:
  // The time of a folder isn't compared, because it changes when something is put in or taken out.
  // Owner and group may differ if the file also had a name within the moved source: the names
  // share one inode, so a change made through one shows at the other.
  bool IsSame(const Thing &old, const Thing &now) const {
    const struct stat &a = old.status, &b = now.status;
    if (old.kind != now.kind || old.text != now.text || a.st_mode != b.st_mode) return false;
    if (old.kind != 'l' && !HasTags(now, old.tags, old.hasInfo)) return false;
    if (!old.IsFolder() && a.st_mtim.tv_sec != b.st_mtim.tv_sec) return false;
    if (a.st_uid == b.st_uid && a.st_gid == b.st_gid) return true;
    // Another name of what has moved.
    return call_.options.move && std::any_of(before_.begin(), before_.end(), [&](const auto &each) {
             return each.second.status.st_ino == a.st_ino && each.second.status.st_dev == a.st_dev &&
                    !Carried(each.first, call_.sources, {""}).empty();
           });
  }

  // The set of tags is a copy, because a new resource tag is allowed for a file that had
  // attributes of its own. insert doesn't replace, so a tag that was there before must still have
  // its old value.
  static bool HasTags(const Thing &now, std::map<std::string, std::string> tags, bool hasInfo) {
    const auto info = now.tags.find("@" EA_RESOURCE);
    if (hasInfo && info != now.tags.end()) tags.insert(*info);
    return tags == now.tags;
  }

  // The right is given as for others, 4 to read and 2 to write, and shifted to the class that
  // applies. With mode 0644 and right 2, the owner is tested with 0200 and may; group 100 is
  // tested with 0020 and may not.
  bool May(const Thing &thing, mode_t right) const {
    const struct stat &status = thing.status;
    return status.st_mode & (status.st_uid == call_.user ? right << 6 : status.st_gid == 100 ? right << 3 : right);
  }
  // Unless its whole folder has gone elsewhere.
  bool MayChange(const std::string &path) const {
    // Replacing or removing a name takes the right to write in its folder, not in the file. The
    // volumes aren't in the tree and are open to all with mode 0777, so a folder that isn't found
    // counts as allowed.
    const std::string folder = path.substr(0, path.rfind('/'));
    const auto old = before_.find(folder), now = after_.find(folder);
    return old == before_.end() || now == after_.end() || old->second.status.st_ino != now->second.status.st_ino ||
           May(old->second, 2);
  }
  bool MayRead(const std::string &text) const {
    return std::any_of(before_.begin(), before_.end(),
                       [&](const auto &each) { return each.second.text == text && May(each.second, 4); });
  }

  // Whether one thing can be the copy of another. For folders and links, kind and text are enough,
  // as owner, mode and time may change on the way.
  bool IsLike(const Thing &old, const Thing &now) const {
    if (old.kind != now.kind || old.text != now.text) return false;
    if (old.IsFolder() || old.kind == 'l') return true;
    // Group and others must not gain a right: 0600 becoming 0644 leaves 044 and is refused, while
    // 0644 becoming 0600 leaves nothing.
    if (now.status.st_mode & ~old.status.st_mode & 077) return false;
    if (call_.sources.size() > 1) return true;  // by a link, which has none of the tags
    auto tags = old.tags;  // of which a mere copy leaves out what older releases kept, as thumbnails
    if (!call_.options.move && !call_.options.eaOption)
      std::erase_if(tags, [](const auto &tag) { return tag.first.starts_with('/'); });
    return HasTags(now, tags, old.hasInfo);
  }

  // A link given as the source may arrive as a link or as a copy of what it leads to, hence the
  // second condition.
  bool HasMoved(const std::string &path, const Thing &old) const {
    for (const std::string &goal : Carried(path, call_.sources, call_.targets)) {
      const auto now = after_.find(goal);
      if (now != after_.end() &&
          (IsLike(old, now->second) || (path == call_.from && old.kind == 'l' && IsFrom(call_.sources, now->second))))
        return true;
    }
    return false;
  }

  template <class Paths>
  bool IsFrom(const Paths &origins, const Thing &now) const {
    return std::any_of(origins.begin(), origins.end(), [&](const std::string &origin) {
      const auto old = before_.find(origin);
      return old != before_.end() && IsLike(old->second, now);
    });
  }

  const Call &call_;
  const Tree &before_, &after_;
};

}  // namespace

TEST("copies and moves in any order lose nothing, and change only what they are to change") {
  CallAsItself();
  // Two file systems, so that a move between the volumes can't be a mere rename.
  MountNew("ext4", "/volume1", "60M");
  MountNew("btrfs", "/volume2", "150M");
  const auto number = [](const char *name, int otherwise) { return getenv(name) ? atoi(getenv(name)) : otherwise; };
  // With PLAY set and no SEED, the clock gives the first seed. The summary at the end prints the
  // range, so that a run can be repeated.
  const int seconds = number("PLAY", 0), first = number("SEED", seconds ? static_cast<int>(time(nullptr)) : 1);
  std::map<std::string, std::pair<size_t, std::string>> faults;  // the smallest example of each
  std::map<std::string, int> counts;
  int calls = 0, done = 0, seed = first;
  for (Deadline end(seconds); seconds ? !end.IsOver() : seed - first < kRounds; seed++) {
    // The seed is set anew for each round, so a round can be played alone by starting with its
    // seed.
    dice.seed(static_cast<unsigned>(seed));
    MakeTrees();
    Tree before = Look();
    for (int i = 0; i < 3; i++) {
      Call call = RandomCall(before);
      Make(&call);
      calls++;
      done += call.result == 0;
      Tree after = Look();
      const auto [fault, path] = Judge(call, before, after).Say();
      if (!fault.empty()) {
        // The path is left out, so that the same fault in different places is counted as one.
        const std::string kind =
            Format("%s: %s of a %c, overwrite %d, move %d%s", fault.c_str(),
                   call.isTree ? "TEBOFileCopyDirectory" : "TEBOFileCopy", before.at(call.from).kind,
                   call.options.overwrite, call.options.move, call.IsWithin() ? " within" : " across");
        counts[kind]++;
        auto &[size, text] = faults[kind];
        // A size of 0 marks a new entry, since a tree with a source in it has at least one thing.
        // After that, a smaller tree replaces a larger one.
        if (size == 0 || before.size() < size)
          size = before.size(), text = Format("seed %d, call %d: %s: %s\n", seed, i, fault.c_str(), path.c_str()) +
                                       call.Show() + "before\n" + Show(before) + "after\n" + Show(after);
      }
      // The next call works on what this one left, and so meets states that MakeTrees doesn't
      // build.
      before = std::move(after);
    }
  }
  for (const auto &[kind, example] : faults)
    printf("==== %d x %s\n%s", counts[kind], kind.c_str(), example.second.c_str());
  printf("seeds %d to %d, %d calls, %d of them with the answer 0\n", first, seed - 1, calls, done);
  // The examples are written out before the check below can end the case.
  fflush(stdout);
  CHECK(faults.empty());
}
