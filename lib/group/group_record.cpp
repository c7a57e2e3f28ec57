#include "common/common.h"

#include "group/group_internal.h"

int TEBOGroupAlloc(TEBOGROUP **group, const char *name, uint32_t gid, const char *const *members) {
  if (INVALID(!group || !name || !members)) return -1;
  void *block = *group;
  int allocated = block ? static_cast<int>((*group)->cbAlloc) : 0;
  const auto inside = [&](const char *text) {
    return reinterpret_cast<uintptr_t>(text) - reinterpret_cast<uintptr_t>(block) < static_cast<size_t>(allocated);
  };
  if (INVALID(inside(name))) return -1;
  std::vector<std::string_view> kept;
  size_t needed = sizeof(TEBOGROUP) + sizeof(char *) + strlen(name) + 1;
  for (; *members; members++) {
    if (INVALID(inside(*members))) return -1;
    const std::string_view member = *members;
    if (member.empty() || member == "nobody") continue;
    kept.push_back(member);
    needed += sizeof(char *) + member.size() + 1;
  }
  if (TLIBCCheckAndRealloc(&block, &allocated, static_cast<int>(needed)) < 0)
    return FAILED("TLIBCCheckAndRealloc failed. teboerr=0x%04X", TLIBCErrGet());

  *group = static_cast<TEBOGROUP *>(block);
  auto **const pointers = reinterpret_cast<char **>(*group + 1);
  char *next = reinterpret_cast<char *>(pointers + kept.size() + 1);
  const auto place = [&](std::string_view text) {
    char *const placed = next;
    next += text.copy(next, text.size());
    *next++ = '\0';
    return placed;
  };
  **group = {.szName = place(name),
             .gid = gid,
             .rgszMember = pointers,
             .authType = static_cast<uint32_t>(TEBOGetAuthType(name)),
             .cbAlloc = static_cast<uint32_t>(allocated)};
  std::transform(kept.begin(), kept.end(), pointers, place);
  pointers[kept.size()] = nullptr;
  return 0;
}

void TEBOGroupFree(TEBOGROUP *group) { free(group); }

int TLIBGroupNameIsValid(const char *name) {
  if (INVALID(!name)) return 0;
  const std::string_view text = name;
  if (text.empty() || strchr(" -", text.front()) || text.back() == ' ') return 0;
  if (text.find("  ") != std::string_view::npos) return 0;  // which Samba takes for one
  const auto allowed = [](char c) { return isalnum(static_cast<unsigned char>(c)) || c & 0x80 || strchr("_-. ", c); };
  return std::all_of(text.begin(), text.end(), allowed) && TLIBCUnicodeUTF8StrCountChar(name) <= 32;
}

int TEBOGroupIsReservedLocalGid(uint32_t gid) { return gid < kFirstGid; }

TEBOGROUP *TEBOGroupUnpack(const char *line) {
  if (INVALID(!line)) return nullptr;
  const auto fields = ColonFields(line);
  if (fields.size() != 4) return RECORD(kErrMalformed);
  if (fields[0].empty()) return RECORD(kErrBadGroupName);
  const auto gid = CachedId(fields[2]);
  if (!gid) return RECORD(kErrMalformed);
  StringList members;
  for (const std::string_view member : Split(fields[3], ",")) members.Push(std::string(member));
  std::vector<const char *> pointers(members.begin(), members.end());
  pointers.push_back(nullptr);
  Group group;
  TEBOGroupAlloc(Out(group), std::string(fields[0]).c_str(), *gid, pointers.data());
  return group.release();
}
