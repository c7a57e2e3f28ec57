#include "common/common.h"
#include "ebox/ebox_internal.h"

static const char *Name(EBOX_UNIT_HANDLE *chip, EBoxChip family) {
  const EBoxModel *model = INVALID(!chip) ? nullptr : FindEBoxModel(chip, family);
  return model ? model->name : "Unknown";
}

const char *TEBOEBox3xxxUniqueGet(EBOX_UNIT_HANDLE *chip) { return Name(chip, EBoxChip::k3xxx); }
const char *TEBOEBox9705UniqueGet(EBOX_UNIT_HANDLE *chip) { return Name(chip, EBoxChip::k9705); }
