// Requests for spaces of any kind, in short.
#pragma once

#include <tebosdk/space.h>

#include "tests/space/system_arrays.h"

struct RequestedSpace {
  const char *name;
  int deviceType, referenceType, level, protection;
  // The names come without "/dev/", which Request puts before them. At least one group is needed,
  // as the first one is read for every kind that isn't a RAID group.
  const char *disks;  // "sdb sdc"; groups are parted by "|"
};

// A request with all that it points to.
struct Request {
  explicit Request(const RequestedSpace &kind) {
    input.referenceType = kind.referenceType;
    input.deviceType = kind.deviceType;
    input.level = kind.level;
    input.protection = kind.protection;
    CopyText(input.reference, sizeof input.reference, kind.referenceType == SPACE_REF_ISCSI ? "LUN-1" : "/volume1");
    for (const std::string_view group : Split(kind.disks, "|")) {
      PTLIBSZLIST disks = TLIBCSzListAlloc(8);
      for (const std::string_view disk : Split(group)) TLIBCSzListPush(&disks, ("/dev/" + std::string(disk)).c_str());
      groups.push_back({disks, nullptr, nullptr});
    }
    // Linked only when the vector has its final size: push_back may move the elements, and earlier
    // links would then point to freed memory.
    for (size_t i = 1; i < groups.size(); i++) groups[i - 1].next = &groups[i];
    if (kind.deviceType == SPACE_DEV_RAID_GROUP)
      input.groups = groups.data();
    else
      input.disks = groups[0].disks;
  }
  // input.disks is the same list as that of the first group, so freeing the groups' lists frees it
  // too, and just once.
  ~Request() {
    for (const SPACE_MULTI_DISKGROUP_IN &group : groups) TLIBCSzListFree(group.disks);
  }
  // A copy would free the same lists again, and its input would still point into the first one's
  // vector.
  Request(const Request &) = delete;
  Request &operator=(const Request &) = delete;

  SPACE_CREATE_INPUT input = {};
  std::vector<SPACE_MULTI_DISKGROUP_IN> groups;
};

// The path of a new space.
inline std::string Create(const RequestedSpace &kind) {
  const Request request(kind);
  char path[128];
  if (TEBOSpaceCreate(&request.input, path, sizeof path) < 0)
    TestFailed(__FILE__, __LINE__, std::string(kind.name) + " can't be created");
  return path;
}
