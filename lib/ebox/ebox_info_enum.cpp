#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxInfoEnum(EBOX_INFO **list) {
  const AsRoot root;
  if (INVALID(!list)) return -1;
  *list = nullptr;
  if (access("/sys/class/scsi_host", R_OK) != 0) return RECORD(kErrOpen);
  const auto paths = Glob("/sys/class/scsi_host/host*");
  if (!paths) return -1;
  EBOX_INFO *hosts = nullptr, **end = &hosts;
  for (const std::string &path : *paths) {
    Heap<EBOX_INFO> host(static_cast<EBOX_INFO *>(calloc(1, sizeof(EBOX_INFO))));
    if (!host || !TEBOEBoxInfoGet(BaseName(path), host.get())) continue;
    *end = host.release();
    end = &(*end)->next;
  }
  *list = TEBOEBoxHostInfoMerge(hosts);
  TEBOEBoxInfoEnumFree(hosts);
  int count = 0;
  for (const EBOX_INFO *unit = *list; unit; unit = unit->next) count++;
  return count;
}
