#include "common/common.h"

#include <tebosdk/index.h>

int gfSupportPhoto = -1, gfSupportMedia = -1, gfSupportVideo = -1, gfSupportPersonalPhoto = -1, gfSupportFileIndex = -1,
    gfNeedIndex = -1;

static int Support(int *flag, const char *key) {
  if (*flag == -1) *flag = TLIBCFileCheckKeyValue(kDefaults, key, "yes", 0);
  return *flag;
}

int TEBOPhotoServiceIsSupport() {
  const AsRoot root;
  return Support(&gfSupportPhoto, "supportphoto");
}
int TEBOMediaServiceIsSupport() {
  const AsRoot root;
  return Support(&gfSupportMedia, "supportmediaservice");
}
int TEBOVideoServiceIsSupport() {
  const AsRoot root;
  return Support(&gfSupportVideo, "supportreelport");
}
int TEBOPPhotoServiceIsSupport() {
  const AsRoot root;
  return Support(&gfSupportPersonalPhoto, "supportphotopersonal");
}
int TEBOFileIndexIsSupport() {
  const AsRoot root;
  return Support(&gfSupportFileIndex, "supportfileindex");
}

void TEBOInitSupportValue() {
  TEBOPhotoServiceIsSupport();
  TEBOMediaServiceIsSupport();
  TEBOVideoServiceIsSupport();
  TEBOPPhotoServiceIsSupport();
  TEBOFileIndexIsSupport();
}

int TEBOIndexIsNeed() {
  TEBOInitSupportValue();
  if (gfNeedIndex == -1)
    gfNeedIndex = gfSupportPhoto == 1 || gfSupportMedia == 1 || gfSupportVideo == 1 || gfSupportPersonalPhoto == 1;
  return gfNeedIndex;
}
