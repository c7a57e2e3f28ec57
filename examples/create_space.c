/* Joins blank disks of any sizes to a space that outlives one of them, with a volume on it:
 * create_space /volume1 /dev/sda /dev/sdb ... All that the disks held is lost. */
#include <string.h>
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "example.h"

int main(int count, char **arguments) {
  if (count < 3) return fprintf(stderr, "usage: %s VOLUME DISK ...\n", arguments[0]), 2;
  SPACE_CREATE_INPUT request = {.referenceType = SPACE_REF_VOLUME, .deviceType = SPACE_DEV_VXR, .protection = 1};
  snprintf(request.reference, sizeof request.reference, "%s", arguments[1]);
  request.disks = TLIBCSzListAlloc(count);
  for (int i = 2; i < count; i++) TLIBCSzListPush(&request.disks, arguments[i]);

  char path[128];
  if (TEBOSpaceCreate(&request, path, sizeof path) < 0) return Fail("The space can't be created");
  TLIBCSzListFree(request.disks);

  SPACE_INFO *space = NULL;
  if (TEBOSpaceInfoGet(path, &space) != 1 || TEBOVolumeCreate(space, FS_EXT4) < 0) return Fail(path);
  printf("%s is ready, on %s.\n", space->reference, space->path);
  TEBOSpaceInfoFree(space);
  return 0;
}
