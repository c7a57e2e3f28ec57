/*
 * Says whether the model has the FindMe option: those in two lists don't, and a model that can't
 * be read counts as one of them.
 */
#include "common/common.h"

#include "common/kernel/bios.h"

// Ends each list in place of a length. IsIn would run past the array without it.
constexpr int kNoModel = 199;
const int grgSeries06[] = {0, 1, 2, kNoModel};
const int grgSeries07[] = {3, 4, 5, 6, 7, 8, 9, 10, 11, kNoModel};

static bool IsIn(const int *series, int model) {
  while (*series != kNoModel && *series != model) series++;
  return *series != kNoModel;
}

int ExternalIsFindMeSupport() {
  const AsRoot root;
  const Fd bios(OpenBiosDev());
  if (!bios) return FAIL(kErrOpen, "Fail to open tebobios."), 0;
  int32_t model = kNoModel;
  if (ioctl(bios.Get(), BIOS_MODEL, &model) < 0) return FAIL(kErrIoctl, "Fail to get model name"), 0;
  if (IsIn(grgSeries06, model) || IsIn(grgSeries07, model)) {
    LOG(LOG_ERR, "Not support the option of FindMe.");
    return 0;
  }
  return 1;
}
