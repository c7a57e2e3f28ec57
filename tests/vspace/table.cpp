#include <tebosdk/steps/vspace.h>
#include <tebosdk/vspace.h>

#include "tests/test.h"

namespace {

// The layers that a stage takes, walking from the bottom up.
std::string Chosen(int stage, int type) {
  std::string names;
  int started = 0, stop = 0;
  for (const VSPACE_IMP *layer = gVSpaceImp; layer->type; layer++) {
    if (IsMatchStage(stage, layer->type, type, &started, &stop))
      names += std::string(layer->name) + ' ';
    else if (stop)
      break;
  }
  return names;
}

}  // namespace

TEST("stages part the layers of a space, which lie over each other in their order") {
  EQUAL(Chosen(VSPACE_STAGE_BEFORE, VSPACE_SNAPSHOT_ORG), "FCACHE HA ");
  EQUAL(Chosen(VSPACE_STAGE_AT, VSPACE_SNAPSHOT_ORG), "SNAPSHOT_ORG ");
  EQUAL(Chosen(VSPACE_STAGE_AT, VSPACE_FCACHE), "FCACHE ");
  EQUAL(Chosen(VSPACE_STAGE_AFTER, VSPACE_FCACHE), "HA SNAPSHOT_ORG ");
  EQUAL(Chosen(4, VSPACE_FCACHE), "");

  PTLIBSZHASH entry = nullptr;
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/md2");
  Put("/tmp/vspace_layer.status", "a=\"SPACE:/dev/md2,FCACHE:/dev/a,SNAPSHOT_ORG:/dev/b,REFERENCE:/volume1\"\n");
  EQUAL(TEBOVSpaceCommonInputGet(&space, nullptr, &entry), 0);
  const struct {
    int type;
    const char *below;
  } cases[] = {{VSPACE_SNAPSHOT_ORG, "/dev/a"}, {VSPACE_HA, "/dev/a"}, {VSPACE_FCACHE, "/dev/md2"}, {8, "/dev/md2"}};
  char path[128];
  for (const auto &layer : cases) {
    EQUAL(GetUnderDevPath(layer.type, entry, path, sizeof path), 0);
    EQUAL(path, layer.below);
  }
  EQUAL(GetLayerTopPath(entry, path, sizeof path), 0);
  EQUAL(path, "/dev/b");
  TEBOVSpaceCommonInputFree(nullptr, entry);
}

TEST("what can be done with a layer depends on the model, the space and its other layers") {
  const std::string command = CaseCommand(), program = command.substr(command.rfind(' ') + 1);
  const std::string package = program.substr(0, program.rfind('/')) + "/libteboha.so";
  Shell("install -D " + package + " /usr/tebo/teboha/lib/libteboha.so");
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/md2");
  space.referenceType = SPACE_REF_VOLUME;
  const auto ask = [&](int action, int type) {
    TLIBCErrSetEx(0, "", 0);
    int answer = -1;
    const int result = TEBOVSpaceCanDo(&space, action, type, &answer);
    return Format("%d %d %04X", result, answer, TLIBCErrGet());
  };
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "0 -1 D100");
  Put("/etc.defaults/teboinfo.conf", "supportsnapshot=\"yes\"\n");
  Put("/etc/teboinfo.conf", "enable_snapshot_origin=\"yes\"\n");
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "1 1 0000");
  EQUAL(ask(VSPACE_ACT_CREATE, 8), "0 -1 BC00");
  EQUAL(ask(VSPACE_ACT_RELOAD, VSPACE_HA), "0 1 0000");
  EQUAL(ask(VSPACE_ACT_UNLOAD, VSPACE_HA), "1 0 0000");
  EQUAL(ask(VSPACE_ACT_RESIZE_ALL, VSPACE_ALL), "1 0 0000");

  Put("/tmp/vspace_layer.status", "a=\"SPACE:/dev/md2,HA:/dev/drbd0,REFERENCE:/volume1\"\n");
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "1 1 0000");
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_HA), "0 0 C000");
  EQUAL(ask(VSPACE_ACT_CREATE_ALL, VSPACE_ALL), "0 0 C000");
  EQUAL(ask(VSPACE_ACT_LOAD_ALL, 0), "1 1 0000");
  EQUAL(ask(VSPACE_ACT_RELOAD, VSPACE_HA), "1 1 0000");
  EQUAL(ask(VSPACE_ACT_RESIZE_ALL, VSPACE_ALL), "1 0 0000");
  EQUAL(ask(13, 0), "0 1 0D00");
  Put("/tmp/vspace_layer.status", "a=\"SPACE:/dev/md2,FCACHE:/dev/mapper/cachedev_0,REFERENCE:/volume1\"\n");
  EQUAL(ask(VSPACE_ACT_RESIZE_ALL, VSPACE_ALL), "1 1 0000");  // a cache can't grow while it is used
  space.referenceType = SPACE_REF_ISCSI;
  EQUAL(ask(VSPACE_ACT_CREATE, VSPACE_SNAPSHOT_ORG), "0 -1 0300");
}

TEST("a library that may be missing is opened once for several of its functions") {
  void *handle = nullptr;
  CHECK(!MyDlOpen(&handle, "libnone.so", "cos") && !handle);
  EQUAL(TLIBCErrGet(), 0x0900);
  CHECK(!MyDlOpen(&handle, "libm.so.6", "no_such_function") && !handle);
  EQUAL(TLIBCErrGet(), 0x8000);
  const auto cosine = reinterpret_cast<double (*)(double)>(MyDlOpen(&handle, "libm.so.6", "cos"));
  const auto root = reinterpret_cast<double (*)(double)>(MyDlOpen(&handle, nullptr, "sqrt"));
  CHECK(cosine && cosine(0) == 1 && root && root(4) == 2);
  MyDlClose(handle);
}
