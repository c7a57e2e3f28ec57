// What people call the spaces, mirrored from the disks into a file for quick reading.
#include "common/common.h"

#include "space/space_internal.h"

namespace {

// One line of a section: a tab, the key and the quoted value, as in desc="Music".
constexpr char kLineFormat[] = "\t%s=\"%s\"\n";
constexpr char kDescription[] = "desc", kReuseId[] = "reuse_space_id";

// A null wanted value matches everything. An empty one is no wildcard: it matches only an empty
// value.
bool IsWanted(const char *wanted, const char *value) { return !wanted || (value && strcmp(wanted, value) == 0); }

bool MatchesMeta(const SPACE_META_FILTER &filter, const SPACE_META &meta) {
  return IsWanted(filter.path, meta.path) && IsWanted(filter.reuseId, meta.reuseId) &&
         IsWanted(filter.description, meta.description);
}

// Only what isn't empty has a line.
bool FillPairs(const SPACE_META &meta, StringHash &pairs) {
  return (!*meta.description || pairs.Set(kDescription, meta.description)) &&
         (!*meta.reuseId || pairs.Set(kReuseId, meta.reuseId));
}

}  // namespace

SPACE_META *TEBOSpaceMetaAlloc() {
  // The zeroed memory makes the strings empty and next null, which the walks over the list rely
  // on.
  auto *meta = static_cast<SPACE_META *>(calloc(1, sizeof(SPACE_META)));
  return meta ? meta : FAIL(kErrNoMemory, "failed to alloc space meta, errno=%m");
}

// The exchange reads next and moves list on before the old node is freed.
void TEBOSpaceMetaFree(SPACE_META *list) {
  while (list) free(std::exchange(list, list->next));
}

// Appends at the end and hands the node over to the list. The node's own next isn't touched, so it
// must be null or lead to a valid chain.
int TEBOSpaceMetaPush(SPACE_META **list, SPACE_META *meta) {
  if (!list || !meta) return FAIL(kErrBadParameter, "Bad parameters");
  while (*list) list = &(*list)->next;
  *list = meta;
  return 0;
}

// Returns 1 or 0. The node in *found still belongs to the list and mustn't be freed by itself;
// without a match *found stays as it was.
int TEBOSpaceMetaSearch(const SPACE_META_FILTER *filter, SPACE_META *list, SPACE_META **found) {
  if (!filter) return RECORD(kErrBadParameter), 0;
  while (list && !MatchesMeta(*filter, *list)) list = list->next;
  if (list && found) *found = list;
  return list != nullptr;
}

// Returns the number of matches and replaces *list instead of appending to it. Without a file the
// result is 0 and *list isn't touched. A null list only counts, and a null filter matches every
// section.
int TEBOSpaceMetaEnum(const SPACE_META_FILTER *filter, SPACE_META **list) {
  const AsRoot root;
  if (access(kMetaFile, F_OK) != 0 && errno == ENOENT) return 0;
  StringList paths;
  if (!paths || TLIBCFileEnumSection(kMetaFile, &paths.get) < 0)
    return FAILED_BY("failed to enum file sections [%s] ", kMetaFile);
  Owned<SPACE_META, TEBOSpaceMetaFree> metas;
  int count = 0;
  for (const char *path : paths) {
    StringHash values;
    Owned<SPACE_META, TEBOSpaceMetaFree> meta(TEBOSpaceMetaAlloc());
    // One unreadable section fails the whole call; the records gathered so far are freed and *list
    // stays unchanged.
    if (!values || !meta || TLIBCFileGetSection(kMetaFile, path, &values.get) < 0) return -1;
    CopyText(meta->path, sizeof meta->path, path);
    if (values[kDescription]) CopyText(meta->description, sizeof meta->description, values[kDescription]);
    if (values[kReuseId]) CopyText(meta->reuseId, sizeof meta->reuseId, values[kReuseId]);
    if (filter && !MatchesMeta(*filter, *meta)) continue;
    TEBOSpaceMetaPush(Out(metas), meta.release());
    count++;
  }
  if (list) *list = metas.release();
  return count;
}

int TEBOSpaceMetaGet(const char *path, SPACE_META **meta) {
  if (!path || !meta) return RECORD(kErrBadParameter);
  const SPACE_META_FILTER filter = {path, nullptr, nullptr};
  const int count = TEBOSpaceMetaEnum(&filter, meta);
  // Finding nothing is an error here. Otherwise a count such as 1 becomes 0 and a negative one
  // passes through.
  return count == 0 ? RECORD(kErrSectionAbsent) : std::min(count, 0);
}

int TEBOSpaceMetaRegister(const char *path, const SPACE_META *meta) {
  const AsRoot root;
  if (!path || !meta) return RECORD(kErrBadParameter);
  // Each value becomes one quoted line of the file, so the text is checked before it is written.
  if (!IsMetaText(*meta)) return -1;
  StringHash pairs;
  if (!pairs || !FillPairs(*meta, pairs)) return RECORD(kErrNoMemory);
  if (TEBOSpaceTmpFolderCreate() < 0) return -1;
  const int added = TLIBCFileAddSection(kMetaFile, path, pairs.get, kLineFormat);
  // Zero isn't success here: it is recorded as an error of its own, apart from a negative result.
  if (added == 0) return RECORD(kErrSection);
  return added > 0 ? 0 : FAILED_BY("Failed to add section on %s:[%s], ", kMetaFile, path);
}

int TEBOSpaceMetaUnregister(const char *path) {
  const AsRoot root;
  if (!path) return RECORD(kErrBadParameter);
  // A missing file is treated like a missing section, so both end in kErrSection.
  const int removed = access(kMetaFile, F_OK) == 0 ? TLIBCFileRemoveSection(kMetaFile, path) : 0;
  if (removed == 0) return RECORD(kErrSection);
  return removed > 0 ? 0 : FAILED_BY("Failed to remove section on %s:[%s], ", kMetaFile, path);
}

// Makes the file's section for path agree with meta, whether or not there was one. It doesn't
// become root for its own file calls; TEBOSpaceMetaSet and TEBOSpaceMetaUpdate have done that
// before they get here.
int WriteSpaceMeta(const char *path, const SPACE_META &meta) {
  StringHash pairs;
  if (!pairs || !FillPairs(meta, pairs)) return RECORD(kErrNoMemory);
  const bool exists = access(kMetaFile, F_OK) == 0;
  if (!*meta.description && !*meta.reuseId) {
    // With both values empty the section has to go. One that was already absent is fine here,
    // unlike in TEBOSpaceMetaUnregister.
    if (!exists || TLIBCFileRemoveSection(kMetaFile, path) >= 0) return 0;
    return FAILED_BY("Failed to delete section [%s] on %s, ", path, kMetaFile);
  }
  // Zero means that no section was replaced, so one is added below. A positive result becomes 0
  // and a negative one is returned.
  const int replaced = exists ? TLIBCFileSetSection(kMetaFile, path, nullptr, pairs.get, kLineFormat) : 0;
  if (replaced != 0) return std::min(replaced, 0);
  return TEBOSpaceMetaRegister(path, &meta);
}

// Replaces the whole file, so sections that aren't in the list are lost, and a null list leaves an
// empty file. Both keys are written even when their values are empty.
int TEBOSpaceMetaDump2File(const SPACE_META *list) {
  const AsRoot root;
  std::string text;
  for (; list; list = list->next) {
    text += Format("[%s]\n", list->path);
    text += Format("\t %s=\"%s\"\n\t %s=\"%s\"\n", kDescription, list->description, kReuseId, list->reuseId);
  }
  if (TEBOSpaceTmpFolderCreate() < 0) return -1;
  const int code = ReplaceFile(kMetaFile, text, 0644, Links::kReplace);
  return code ? FAIL(code, "failed to write space meta file [%s], errno=%m", kMetaFile) : 0;
}

int TEBOSpaceMetaCanHaveReuseID(int referenceType, int isInPool) {
  if (referenceType == SPACE_REF_POOL || referenceType == SPACE_REF_UNUSED) return 1;
  // Volumes and iSCSI spaces qualify only outside a pool; an SSD cache doesn't qualify at all.
  return (referenceType == SPACE_REF_VOLUME || referenceType == SPACE_REF_ISCSI) && !isInPool;
}

int TEBOSpaceReuseIDParse(const char *text, int32_t *number) {
  constexpr std::string_view kPrefix = "reuse_";
  if (!text || !number) return RECORD(kErrBadParameter);
  const std::string_view id = text;
  // "reuse_12" gives 12, while "12" and "reuse_x" are malformed and leave *number unchanged.
  const auto parsed = id.starts_with(kPrefix) ? ParseNumber(id.substr(kPrefix.size())) : std::nullopt;
  if (!parsed) return FAIL(kErrMalformed, "failed to parse reuse id: [%s]", text);
  *number = *parsed;
  return 0;
}
