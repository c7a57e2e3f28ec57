/* Storage spaces. */
#ifndef TEBOSDK_SPACE_H
#define TEBOSDK_SPACE_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* A long storage task, as its process announces it to all others. */
typedef struct SPACE_BUILD_FILE_OBJ {
  int32_t pid, sequence;
  int32_t spaceType, deviceType;
  int32_t task, step;
  char path[257];
  PTLIBSZLIST buildingDevices, disks;
  char poolPath[128];
  int32_t raidLevel, addsSpare;
  char reuseId[128];
  struct SPACE_BUILD_FILE_OBJ *next;
  char targetPath[257];
} SPACE_BUILD_FILE_OBJ;

TEBO_API_BEGIN

/* Lists the tasks whose processes are alive, into a head that holds NULL. 0 or -1. */
int TEBOSpaceBuildFileGet(SPACE_BUILD_FILE_OBJ **tasks);
void TEBOSpaceBuildFileObjFree(SPACE_BUILD_FILE_OBJ *tasks); /* the whole list */

TEBO_API_END
#endif
