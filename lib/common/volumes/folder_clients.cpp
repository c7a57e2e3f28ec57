#include "common/common.h"

#include "common/volumes/folder_clients.h"

#include <tebosdk/share.h>

#include "base/deadline.h"
#include "common/accounts/homes.h"
#include "common/folders.h"
#include "common/samba/sections.h"
#include "common/volumes/mapped_share.h"
#include "common/volumes/mount_users.h"

namespace {

int AddSection(const TEBOSHARE *share, void *argument) {
  auto &[folder, sections] = *static_cast<std::pair<std::string, std::vector<std::string>> *>(argument);
  if (IsAtOrBelow(share->szPath, folder)) sections.push_back(SectionName(share->szName));
  return SHARE_SKIP;
}

}  // namespace

bool EndClients(const std::string &folder, const std::string &now) {
  std::pair<std::string, std::vector<std::string>> shares = {folder, {}};
  const TEBOSHARE_FILTER filter = {AddSection, &shares};
  StringList none;
  if (TLIBCFileExist(kShareDb) && TLIBShareEnum(&none.get, &filter) < 0)
    LOG(LOG_ERR, "Failed to look for shares at %s", folder.c_str());
  if (IsHomes(folder)) shares.second.push_back("home");  // each user's own
  CloseSections(shares.second);
  const Deadline end(10);
  while (const pid_t client = FindClient(now)) {
    const std::string name = ReadFirstLine(Format("/proc/%d/comm", client)).value_or("");
    if (end.IsOver()) return LOG(LOG_ERR, "%s is in use by %s (%d)", folder.c_str(), name.c_str(), client), false;
    Pause(100'000);
  }
  return true;
}
