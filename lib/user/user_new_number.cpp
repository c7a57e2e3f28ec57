// What a user who gets another number has had by the old one.
#include "common/common.h"

#include "common/accounts/account_folders.h"
#include "common/background.h"
#include "common/tree.h"
#include "user/user_internal.h"

namespace {

constexpr char kTurn[] = "/run/given_homes";

// Those of one user whose files may still have any of the old ones: he may get yet another one before they have the last.
using NewNumbers = std::vector<NewNumber>;

bool HasOne(const NewNumbers &numbers, uid_t old) {
  return std::any_of(numbers.begin(), numbers.end(), [old](const NewNumber &each) { return each.old == old; });
}

NewNumber NumberIn(const Chore &chore) {
  return {ParseNumber<uid_t>(chore[1]).value_or(0), ParseNumber<uid_t>(chore[2]).value_or(0)};
}

// Of all users, as they are noted: the earlier ones first.
std::vector<NewNumbers> NotedNumbers() {
  const KeepRecord keep;
  std::vector<NewNumbers> users;
  for (const Chore &each : NotedChores(kAccountChores).value_or(Chores())) {
    if (each[0] != kNewOwner) continue;
    const NewNumber number = NumberIn(each);
    const auto user = std::find_if(users.begin(), users.end(),
                                   [&](const NewNumbers &earlier) { return earlier.back().now == number.old; });
    (user == users.end() ? users.emplace_back() : *user).push_back(number);
  }
  return users;
}

NewNumbers AllOfUser(const NewNumber &number) {
  for (NewNumbers &user : NotedNumbers())
    if (std::find(user.begin(), user.end(), number) != user.end()) return std::move(user);
  return {number};
}

// Empty when he has gone; nothing when that can't be asked.
std::optional<std::string> NameOf(const NewNumbers &numbers) {
  const KeepRecord keep;
  User user;
  if (TEBOUserGetLocalByUID(numbers.back().now, Out(user)) == 0) return IsEntryName(user->szName) ? user->szName : "";
  return TLIBCErrGet() == kErrNoSuchUser ? std::optional("") : std::nullopt;
}

// The very file that was looked at: its user may put a link to another one in its place meanwhile.
bool GiveFile(int folder, const std::string &name, const NewNumbers &numbers) {
  const Fd file(openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (!file) return errno == ENOENT;
  if (fstat(file.Get(), &status) != 0) return false;
  return !HasOne(numbers, status.st_uid) ||
         fchownat(file.Get(), "", numbers.back().now, static_cast<gid_t>(-1), AT_EMPTY_PATH) == 0;
}

// The top comes last: its owner tells whether all is done. What is mounted there stays as it is.
bool GiveTree(Fd top, const NewNumbers &numbers) {
  Descent way(std::move(top));
  std::vector<std::vector<std::string>> left;  // at each level, the folders still to be given
  bool isGiven = true;
  const auto begin = [&] {
    auto &folders = left.emplace_back();
    if (!way.IsOnMountOfTop()) return;
    auto entries = ListFolder(way.Folder());
    if (!entries) isGiven = false;
    for (FolderEntry &entry : entries ? *entries : std::vector<FolderEntry>())
      if (entry.type == DT_DIR)
        folders.push_back(std::move(entry.name));
      else
        isGiven = GiveFile(way.Folder(), entry.name, numbers) && isGiven;
  };
  if (!way) return false;
  for (begin(); !left.empty();) {
    if (left.back().empty()) {
      isGiven = (!way.IsOnMountOfTop() || GiveFile(way.Folder(), ".", numbers)) && isGiven;
      left.pop_back();
      if (!left.empty() && !way.Leave()) return false;
      continue;
    }
    const std::string name = std::move(left.back().back());
    left.back().pop_back();
    if (way.Enter(name))
      begin();
    else if (errno != ENOENT)
      isGiven = false;
  }
  return isGiven;
}

int Give(const NewNumbers &numbers, Place caller) {
  const auto name = NameOf(numbers);
  if (!name) return FAIL_AT(caller, kErrRead, "Who has the number %u now can't be read", numbers.back().now);
  if (name->empty()) return 0;
  std::vector<Fd> folders;
  folders.push_back(Open(Format("%s/%s", kPreferences, name->c_str()).c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
  WaitForHomes();
  {
    const HomesFolder homes;
    if (IsHomeAway(homes, *name))
      return FAIL_AT(caller, kErrNoVolume, "The home of %s is not there: he gets it later", name->c_str());
    if (homes.Folder()) folders.push_back(OpenHome(homes, *name));
  }
  int result = 0;
  for (Fd &folder : folders)
    if (folder && !GiveTree(std::move(folder), numbers))
      result = FAIL_AT(caller, kErrPermission, "Some files of %s still have his old number", name->c_str());
  return result;
}

}  // namespace

int GiveBelongings(const NewNumber &number, Place caller) {
  constexpr int kSeconds = 3600;
  const ChangeLock turn(kTurn, kSeconds);  // what another one gives meanwhile may have an older number of his
  if (turn.Code()) return FAIL_AT(caller, turn.Code(), "Others still give files to users with new numbers, errno=%m");
  return Give(AllOfUser(number), caller);
}

int ForgetGivenHomes(Chores &chores) {
  const HomesFolder homes;
  if (homes.IsAway()) return 0;
  std::erase_if(chores, [&](const Chore &each) {
    const NewNumbers numbers = AllOfUser(NumberIn(each));
    const auto name = NameOf(numbers);
    if (!name || name->empty() || !homes.Folder()) return name.has_value();
    if (IsHomeAway(homes, *name)) return false;
    const Fd home = OpenHome(homes, *name);
    struct stat status;
    return !home || (fstat(home.Get(), &status) == 0 && !HasOne(numbers, status.st_uid));
  });
  return 0;
}

void GiveLeftHomes() {
  if (NotedNumbers().empty()) return;
  const KeepRecord keep;
  InBackground([] {
    if (const ChangeLock turn(kTurn, 0); !turn.Code())
      for (const NewNumbers &each : NotedNumbers()) Give(each, Here());
  });
}
