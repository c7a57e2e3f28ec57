/*
 * Brings the volume table into line with the spaces that are there now. The spaces are enumerated
 * before the lock is taken, and the round starts again when the files have changed by then. Under
 * the lock, Updated goes through the old text, keeps, replaces or drops its lines, and appends the
 * volumes that had none. LineOf writes a line and ParseVolumeRow reads it back, so the two must
 * agree on the format.
 */
#include "common/common.h"

#include <base/change.h>

#include "common/file_marks.h"
#include "common/folders.h"
#include "common/spaces/space_records.h"
#include "volume/volume_space.h"
#include "volume/volume_table.h"

namespace {

const char *WordOf(int code) {
  for (const VolumeWord &each : kVolumeContainers)
    if (each.code == code) return each.word;
  return "cnr-none";
}

std::string LineOf(const SPACE_INFO &space) {
  const std::string device = DeviceOfSpace(space);
  // ParseVolumeRow wants exactly six fields, so an absent device is written as "-".
  return Format("%s %s %s %s loc-internal %s", device.empty() ? "-" : device.c_str(), space.reference,
                TEBOSpaceIsCrashed(&space) ? "crashed" : "normal",
                space.action == SPACE_ACTION_BUILDING ? "building" : "not-building", WordOf(space.container));
}

// The location is left out on purpose of the comparison: LineOf writes loc-internal for any space,
// and a loc-eunit line is not to be replaced for that alone.
bool SaysTheSame(const VOLUME_TABLE_ROW &a, const VOLUME_TABLE_ROW &b) {
  return strcmp(a.device, b.device) == 0 && a.status == b.status && a.task == b.task && a.container == b.container;
}

// The table for these volumes. Lines about other disks, and those that nobody here understands, stay.
std::string Updated(std::string_view table, const SPACE_INFO *spaces) {
  std::string text;
  std::vector<std::string> written;
  const auto isWritten = [&written](const char *path) {
    return std::find(written.begin(), written.end(), path) != written.end();
  };
  for (const std::string_view line : Split(table, "\n")) {
    const auto row = ParseVolumeRow(line);
    if (!row || !(row->location & (VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT))) {
      text.append(line).append("\n");
      continue;
    }
    const SPACE_INFO *space = spaces;
    while (space && strcmp(space->reference, row->path) != 0) space = space->next;
    // Drops the line of a volume that no longer exists, and a second line for a path that has been
    // written already.
    if (!space || isWritten(row->path)) continue;
    const std::string current = LineOf(*space);
    const auto now = ParseVolumeRow(current);
    // The old text also stays when the new line can't be parsed back.
    text.append(now && !SaysTheSame(*row, *now) ? current : std::string(line)).append("\n");
    written.emplace_back(row->path);
  }
  for (const SPACE_INFO *space = spaces; space; space = space->next) {
    const std::string line = LineOf(*space);
    if (isWritten(space->reference)) continue;
    // A line that could not be read again is logged and left out; a blank inside a name, for
    // instance, would make seven fields of six.
    if (ParseVolumeRow(line))
      text.append(line).append("\n");
    else
      LOG(LOG_ERR, "Fail to add line [%s] to [%s]", line.c_str(), kVolumeTable);
  }
  return text;
}

}  // namespace

int TLIBVolumeTableUpdate() {
  const AsRoot root;
  const std::string folder = std::string(kVolumeTable).substr(0, std::string_view(kVolumeTable).rfind('/'));
  if (!MakeOpenFolder(folder)) return FAIL(kErrMakeFolder, "Fail to mkdir [%s]. errno=%m", folder.c_str());
  for (;;) {
    // The marks come before the enumeration, so that a change made during it is noticed once the
    // lock is held.
    const FileMarks before({kMappingFile, kVolumeTable});
    Spaces spaces;
    if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0) return FAILED("Fail enum space info of volume");
    const FileLock lock(LOCK_SPACE | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return FAIL(kErrLock, "Fail to lock LOCK_SPACE");
    if (before.HaveChanged()) continue;
    const auto update = [&spaces](std::string &text) { return text = Updated(text, spaces.get()), true; };
    if (const int code = ChangeFile(kVolumeTable, update, {.create = true}))
      return FAIL(code, "Fail to write [%s], errno=%m", kVolumeTable);
    utimensat(AT_FDCWD, kVolumeTable, nullptr, 0);  // an older view may differ where this one did not
    return 0;
  }
}
