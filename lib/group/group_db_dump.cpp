#include "common/common.h"

#include "common/accounts/account_chores.h"
#include "group/group_internal.h"

namespace {

// The file of the groups' passwords and administrators has their members, too. Groups that it lacks need no line there.
std::string WithGroups(std::string_view text, const LineChanges &groups) {
  std::string changed;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const auto fields = ColonFields(line);
    const auto change = std::find_if(groups.All().begin(), groups.All().end(), [&](const LineChanges::Change &each) {
      return fields[0] == each.name || (each.line && fields[0] == AccountName(*each.line));
    });
    if (fields.size() != 4 || change == groups.All().end()) {
      changed.append(line) += '\n';
    } else if (fields[0] == change->name && change->line) {  // else it is what an older group of the name has left
      const auto now = ColonFields(*change->line);
      for (const std::string_view field : {now[0], fields[1], fields[2]}) changed.append(field) += ':';
      changed.append(now[3]) += '\n';
    }
  }
  return changed;
}

}  // namespace

int TEBOGroupDbGetFreeGid(GROUP_DB *db, uint32_t *gid) {
  if (INVALID(!db || !gid)) return -1;
  const auto found = FreeId(db->gid, kCurrentGid, kFirstGid, kLastGid, kErrNoFreeGid);
  if (!found) return -1;
  *gid = *found;
  return 0;
}

int TEBOGroupDbDump(GROUP_DB *db) {
  if (INVALID(!db)) return -1;
  const AsRoot root;
  if (!root) return FAIL(kErrPermission, "seteuid(0) failed (%m)");
  const AccountFilesLock lock;
  if (!lock) return -1;
  if (!FinishAccountFiles()) return RECORD(kErrOpen);  // somebody may have been killed since the caches were opened
  const auto gid = LastIdGet(db->gid, kCurrentGid);
  const auto groups = ReadFile(kGroup), descriptions = ReadFile(kGroupDesc);
  if (!gid) return FAILED_BY("Failed to dump group DB");
  if (!groups || !descriptions) return FAIL(kErrOpen, "Failed to open %s, errno=%m", groups ? kGroupDesc : kGroup);
  const LineChanges(&changes)[4] = db->changes->lines;
  std::vector<NewText> texts = {{kGroup, WithIndex(changes[kGroupLines].Apply(*groups), kGidIndex, *gid), 0644},
                                {kGroupDesc, changes[kGroupDescLines].Apply(*descriptions), 0644}};
  const auto secrets = ReadFile(kGroupShadow);
  if (!secrets && errno != ENOENT) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kGroupShadow);
  if (secrets && !changes[kGroupLines].IsEmpty())
    texts.push_back({kGroupShadow, WithGroups(*secrets, changes[kGroupLines]), 0640});
  Chores chores = db->changes->chores;
  if (FollowInLists(changes[kGroupLines], "@", chores) < 0 || NoteChores(texts, kAccountChores, chores) < 0 ||
      ReplaceTogether(kGroupCaches.journal, texts) < 0)
    return FAILED_BY("Failed to dump group DB");
  *db->changes = {};
  if (TEBOGroupDbSyncTimeSet(db) < 0) LOG(LOG_ERR, "TEBOGroupDbSyncTimeSet failed");  // then they are built anew
  return 0;
}
