// What a user who gets another number has had by the old one.
#include "common/common.h"

#include "common/accounts/account_folders.h"
#include "common/background.h"
#include "common/tree.h"
#include "user/user_internal.h"

namespace {

constexpr char kTurn[] = "/run/given_homes";

// The very file that was looked at: its user may put a link to another one in its place meanwhile.
bool GiveFile(int folder, const std::string &name, const NewNumber &number) {
  const Fd file(openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (!file) return errno == ENOENT;
  if (fstat(file.Get(), &status) != 0) return false;
  return status.st_uid != number.old ||
         fchownat(file.Get(), "", number.now, static_cast<gid_t>(-1), AT_EMPTY_PATH) == 0;
}

// The top comes last: its owner tells whether all is done. What is mounted there stays as it is.
bool GiveTree(Fd top, const NewNumber &number) {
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
        isGiven = GiveFile(way.Folder(), entry.name, number) && isGiven;
  };
  if (!way) return false;
  for (begin(); !left.empty();) {
    if (left.back().empty()) {
      isGiven = (!way.IsOnMountOfTop() || GiveFile(way.Folder(), ".", number)) && isGiven;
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

Fd OpenFolderOf(const HomesFolder &homes, const std::string &name) {
  return Fd(openat(homes.Folder().Get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

}  // namespace

int GiveBelongings(const NewNumber &number, Place caller) {
  if (!IsEntryName(number.name)) return 0;
  std::vector<Fd> folders;
  folders.push_back(
      Open(Format("%s/%s", kPreferences, number.name.c_str()).c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
  WaitForHomes();
  {
    const HomesFolder homes;
    if (homes.IsAway())
      return FAIL_AT(caller, kErrNoVolume, "The homes are not there: %s gets his own later", number.name.c_str());
    folders.push_back(OpenFolderOf(homes, number.name));
  }
  const ChangeLock turn(kTurn, 0);  // so that nobody else begins with it
  int result = 0;
  for (Fd &folder : folders)
    if (folder && !GiveTree(std::move(folder), number))
      result = FAIL_AT(caller, kErrPermission, "Some files of %s still have his old number", number.name.c_str());
  return result;
}

static NewNumber NumberIn(const Chore &chore) {
  const KeepRecord keep;
  const auto old = ParseNumber<uid_t>(chore[1]), now = ParseNumber<uid_t>(chore[2]);
  User user;
  if (!old || !now || TEBOUserGetByUID(*now, Out(user)) < 0) return {};
  return {user->szName, *old, *now};
}

int ForgetGivenHomes(Chores &chores) {
  const HomesFolder homes;
  if (homes.IsAway()) return 0;
  std::erase_if(chores, [&](const Chore &each) {
    const NewNumber number = NumberIn(each);
    const Fd home = IsEntryName(number.name) ? OpenFolderOf(homes, number.name) : Fd();
    struct stat status;
    return !home || fstat(home.Get(), &status) != 0 || status.st_uid != number.old;
  });
  return 0;
}

void GiveLeftHomes() {
  const KeepRecord keep;
  std::vector<NewNumber> numbers;
  for (const Chore &each : NotedChores(kAccountChores).value_or(Chores()))
    if (each[0] == kNewOwner) numbers.push_back(NumberIn(each));
  const auto give = [&numbers] {
    if (const ChangeLock turn(kTurn, 0); turn.Code()) return;
    for (const NewNumber &each : numbers) GiveBelongings(each);
  };
  if (!numbers.empty()) InBackground(give);
}
