/* The cluster file system of the appliance. */
#ifndef TEBOGLUSTERFS_H
#define TEBOGLUSTERFS_H

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

int TEBOGlusterFsIsStorageNode(void); /* 1 when this machine is a storage node of a cluster volume, 0 when not */

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
