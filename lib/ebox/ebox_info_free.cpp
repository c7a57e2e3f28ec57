#include "common/common.h"

#include <tebosdk/ebox.h>

void TEBOEBoxInfoFree(EBOX_INFO *unit) {
  if (!unit) return;
  TLIBCSzListFree(unit->disks);
  unit->disks = nullptr;
}

void TEBOEBoxHandleListFree(EBOX_UNIT_HANDLE *chip) {
  while (chip) free(std::exchange(chip, chip->next));
}

void TEBOEBoxInfoEnumFree(EBOX_INFO *list) {
  while (list) {
    TEBOEBoxInfoFree(list);
    TEBOEBoxHandleListFree(list->handle);
    free(std::exchange(list, list->next));
  }
}
