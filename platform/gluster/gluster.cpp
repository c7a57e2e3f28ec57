// A machine outside any cluster.
#include "teboglusterfs.h"

int TEBOGlusterFsIsStorageNode() { return 0; }
