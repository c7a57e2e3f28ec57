#include "common/common.h"

#include <tebosdk/vhost.h>

TEBO_VHOST_INFO *TEBOVHostCreate() { return static_cast<TEBO_VHOST_INFO *>(calloc(1, sizeof(TEBO_VHOST_INFO))); }

void TEBOVHostDestory(TEBO_VHOST_INFO *one) {
  if (!one) return;
  free(one->serverName);
  free(one->documentFolder);
  free(one);
}

void TEBOVHostFree(TEBO_VHOST_INFO *list) {
  while (list) TEBOVHostDestory(std::exchange(list, list->next));
}

void TEBOVHostAppend(TEBO_VHOST_INFO **list, TEBO_VHOST_INFO *one) {
  if (INVALID(!list)) return;
  while (*list) list = &(*list)->next;
  *list = one;
}

int TEBOVHostJoin(TEBO_VHOST_INFO *list, TEBO_VHOST_INFO *more) {
  if (!list || !more) return FAIL(kErrBadParameter, "Bad Parameters.");
  TEBOVHostAppend(&list, more);
  return 0;
}
