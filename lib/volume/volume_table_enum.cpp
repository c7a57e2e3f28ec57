/*
 * Turns the text of the volume table into a list of rows that the caller owns. A line is parsed
 * first, then a selector gives its verdict on the row, and a chosen row is copied to the heap.
 * ReadVolumeTable does this with a selector that compares locations with a mask.
 */
#include "common/common.h"

#include "common/fields.h"
#include "volume/volume_internal.h"
#include "volume/volume_table.h"

std::optional<VOLUME_TABLE_ROW> ParseVolumeRow(std::string_view line) {
  const auto fields = Fields(line, ' ');
  if (fields.size() != 6) {
    LOG(LOG_DEBUG, "Wrong volume table row format [%s]", std::string(line).c_str());
    return std::nullopt;
  }
  VOLUME_TABLE_ROW row{};
  CopyText(row.device, sizeof row.device, fields[0]);
  CopyText(row.path, sizeof row.path, fields[1]);
  row.status = fields[2] == "crashed" ? 2 : 1;
  row.task = fields[3] == "building" ? 2 : 1;
  for (const VolumeWord &each : kVolumeLocations)
    if (fields[4] == each.word) row.location = each.code;
  row.container = VOLUME_CNR_NONE;
  for (const VolumeWord &each : kVolumeContainers)
    if (fields[5] == each.word) row.container = each.code;
  // An unknown location word leaves 0 here and the line is refused, while an unknown container
  // word is let through as VOLUME_CNR_NONE.
  if (row.location) return row;
  LOG(LOG_DEBUG, "Fail to parse volume table column from [%s]", std::string(line).c_str());
  return RECORD(kErrBadLocation);
}

// The verdicts that TLIBVolumeTableEnum acts on: 0 keeps the row, 1 skips it, 2 keeps it and ends
// the walk, 3 fails the whole call.
int VolTabEnumSelector(const VOLUME_TABLE_ROW *row, void *locations) {
  if (!row) return 3;
  return locations && *static_cast<const int *>(locations) & row->location ? 0 : 1;
}

void TLIBVolumeTableFree(VOLUME_TABLE_ROW *rows) {
  while (rows) free(std::exchange(rows, rows->next));
}

int TLIBVolumeTableEnum(VOLUME_TABLE_ROW **rows, const VOLUME_TABLE_SELECTOR *selector) {
  const AsRoot root;
  if (!rows || !selector || !selector->select) return FAIL(kErrBadParameter, "Bad parameters");
  const auto text = ReadFile(kVolumeTable);
  // A missing table counts as an empty one: the call succeeds and *rows stays as the caller set
  // it, so it should hold NULL beforehand.
  if (!text && errno == ENOENT) return 0;
  if (!text) {
    LOG(LOG_DEBUG, "Fail to open [%s]", kVolumeTable);
    return RECORD(kErrOpen);
  }
  VolumeRows kept;
  for (const std::string_view line : Fields(*text, '\n')) {
    const auto row = ParseVolumeRow(line);
    const int verdict = row ? selector->select(&*row, selector->context) : 1;
    if (verdict == 3) return -1;
    if (verdict == 1) continue;
    auto *copy = static_cast<VOLUME_TABLE_ROW *>(malloc(sizeof(VOLUME_TABLE_ROW)));
    if (!copy) return RECORD(kErrNoMemory);
    *copy = *row;
    // A new row goes in front, so lines A, B, C come out as C, B, A.
    copy->next = kept.release();
    kept.reset(copy);
    if (verdict == 2) break;
  }
  *rows = kept.release();
  return 0;
}

std::optional<VolumeRows> ReadVolumeTable(int locations, Place caller) {
  const VOLUME_TABLE_SELECTOR selector = {VolTabEnumSelector, &locations};
  VOLUME_TABLE_ROW *rows = nullptr;
  if (TLIBVolumeTableEnum(&rows, &selector) == 0) return VolumeRows(rows);
  LogLine(LOG_ERR, caller.file, caller.line, "Fail to enum volume table");
  return std::nullopt;
}
