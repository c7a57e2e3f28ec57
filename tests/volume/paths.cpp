/*
 * Compares the library's reading of volume paths and its handling of record lists with tables of
 * expected answers; nothing is mounted for it. The first test gives the same path to three
 * parsers, which may judge it differently. The second builds a list out of order, sorts it, then
 * counts and searches in it before freeing it as a whole.
 */
#include <tebosdk/volume.h>

#include "tests/test.h"

TEST("a path tells its volume") {
  // The parsers ask different things: /volumeUSB3 has number 3 and type 4 but no root, as a share
  // must follow, while /volume2.snap_5 is a root that VolumePathParse rejects and TEBOVolIDParse
  // still gives as 2.
  const struct {
    const char *path, *root;  // NULL: on no volume
    int type;
    int parsed, number, shortType;  // VolumePathParse
    int id;
  } cases[] = {
      {"/volume1", "/volume1", 1, 1, 1, 1, 1},
      {"/volume12/photo/a.jpg", "/volume12", 1, 1, 12, 1, 12},
      {"/volume2.snap_5/x", "/volume2.snap_5", 1, 0, 0, 0, 2},
      {"/volumeX3/a", "/volumeX3", 2, 1, 3, 2, 3},
      {"/volumeGluster4/a", "/volumeGluster4", 64, 1, 4, 64, 4},
      {"/volumeUSB3/usbshare1-2/dir", "/volumeUSB3/usbshare1-2", 4, 1, 3, 4, 3},
      {"/volumeUSB3/usbshareABC", "/volumeUSB3/usbshareABC", 4, 1, 3, 4, 3},
      {"/volumeUSB3", nullptr, 0, 1, 3, 4, 3},
      {"/volumeUSB3/other", nullptr, 0, 1, 3, 4, 3},
      {"/volumeSATA1/satashare/x", "/volumeSATA1/satashare", 8, 1, 1, 8, 1},
      {"/volumeSATA1/satashare1/x", "/volumeSATA1/satashare1", 8, 1, 1, 8, 1},
      {"/volumeSATA1/satashareX", nullptr, 0, 1, 1, 8, 1},
      {"/volumeSATA/satashare2-1/x", "/volumeSATA/satashare2-1", 8, 1, 0, 8, 0},
      {"/volumeSATA/satashare7", "/volumeSATA/satashare", 8, 1, 0, 8, 0},
      {"/volume", nullptr, 0, 1, 0, 1, 0},
      {"/home/user", nullptr, 0, 0, 0, 0, 0},
      // Other folders than the volume that they look like.
      {"/volume1abc", nullptr, 0, 0, 0, 0, 0},
      {"/volume01", nullptr, 0, 0, 0, 0, 0},
      {"/volume-1/a", nullptr, 0, 0, 0, 0, 0},
      {"/volume99999999999", nullptr, 0, 0, 0, 0, 0},
      {"/volume1/../etc/passwd", nullptr, 0, 0, 0, 0, 0},
      {"/volume1/a/../../etc", nullptr, 0, 0, 0, 0, 0},
      {"/volume1/a/../b..c", "/volume1", 1, 1, 1, 1, 1},
      {"/volumeUSB1/usbshare/../../etc", nullptr, 0, 0, 0, 0, 0},
  };
  for (const auto &each : cases) {
    VOLUME_PATH_INFO info{};
    const int found = VolumePathParseEx(each.path, &info);
    // The path is part of both texts, so a mismatch tells its row.
    EQUAL(Format("%s %d %s %d", each.path, found, info.root, info.type),
          Format("%s %d %s %d", each.path, each.root ? 0 : -1, each.root ? each.root : "", each.type));
    int parsed[2] = {0, 0};
    const int result = VolumePathParse(each.path, parsed);
    EQUAL(Format("%s %d %d %d %d", each.path, result, parsed[0], parsed[1], TEBOVolIDParse(each.path)),
          Format("%s %d %d %d %d", each.path, each.parsed, each.number, each.shortType, each.id));
  }
  VOLUME_PATH_INFO info;
  // The root would have 220 characters, 20 and the 200 added ones; it is cut to 127 and the call
  // still succeeds.
  EQUAL(VolumePathParseEx(Format("/volumeUSB1/usbshare%s", std::string(200, 'a').c_str()).c_str(), &info), 0);
  EQUAL(strlen(info.root), 127);
}

TEST("volume records are sorted, counted and searched") {
  MOUNT_VOL_INFO *list = nullptr;
  for (const int number : {2, 3, 1}) {
    MOUNT_VOL_INFO *record = TEBOMountVolInfoAlloc();
    record->number = number;
    record->type = number == 3 ? VOLUME_USB : VOLUME_INTERNAL;
    record->writable = number != 1;
    CopyText(record->path, sizeof record->path, Format("/volume%d", number));
    list = TEBOMountVolInfoInsert(list, record);
  }
  list = TEBOMountVolInfoSort(list);
  EQUAL(list->number * 100 + list->next->number * 10 + list->next->next->number, 123);
  const int internal = VOLUME_INTERNAL, both = VOLUME_INTERNAL | VOLUME_USB, usb = VOLUME_USB, yes = 1, no = 0, two = 2;
  EQUAL(TEBOMountVolInfoCount(list, nullptr), 3);
  EQUAL(TEBOMountVolInfoCount(list, &internal), 2);
  // Counting compares the type as a whole, so two bits together match no record, whereas the
  // search below takes them as a choice and finds volume 3.
  EQUAL(TEBOMountVolInfoCount(list, &both), 0);
  const struct {
    MOUNT_VOL_FILTER filter;
    int number;  // 0: none
  } cases[] = {{{}, 1},
               {{&yes}, 2},
               {{&two}, 0},
               {{&yes, &usb}, 3},
               {{&no, &usb}, 0},
               {{&yes, &both, "/volume3"}, 3},
               {{nullptr, nullptr, "/volume"}, 0}};
  // An empty filter gives the first record, volume 1. Asking for writable ones skips it and gives
  // 2, and a value of 2 for the flag matches nothing.
  for (const auto &each : cases) {
    MOUNT_VOL_INFO *found = nullptr;
    EQUAL(TEBOMountVolInfoSearch(list, &each.filter, &found), each.number != 0);
    EQUAL(found ? found->number : 0, each.number);
  }
  TEBOMountVolInfoFree(list);
}
