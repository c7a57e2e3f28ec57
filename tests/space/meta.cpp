/*
 * Checks the file that keeps a description and a reuse id for each space, and the rules for which
 * spaces may have them. Meta builds an entry, the library writes it as a section named after the
 * path, and Find reads it back as one short text or as the error code. The first case works on the
 * store by path; the second goes through SPACE_INFO, where the kinds of reference and device
 * decide whether a name is accepted.
 */
#include <tebosdk/space.h>

#include "tests/test.h"

namespace {

constexpr char kFile[] = "/tmp/space/space_meta.status";

SPACE_META Meta(const char *path, const char *reuseId, const char *description) {
  SPACE_META meta = {};
  CopyText(meta.path, sizeof meta.path, path);
  CopyText(meta.reuseId, sizeof meta.reuseId, reuseId);
  CopyText(meta.description, sizeof meta.description, description);
  return meta;
}

// "description/reuse id" of what the file says about a space, or the error.
std::string Find(const char *path) {
  SPACE_META *meta = nullptr;
  if (TEBOSpaceMetaGet(path, &meta) < 0) return Format("0x%04X", TLIBCErrGet());
  const std::string text = Format("%s/%s", meta->description, meta->reuseId);
  // The text is a copy, so the entry can go before it is returned.
  TEBOSpaceMetaFree(meta);
  return text;
}

}  // namespace

TEST("the names of spaces are found by what is asked") {
  EQUAL(TEBOSpaceMetaEnum(nullptr, nullptr), 0);
  EQUAL(Find("/dev/md2"), "0x2200");
  SPACE_META second = Meta("/dev/vg1", "reuse_3", ""), first = Meta("/dev/md2", "reuse_1", "Our \"best\" photos");
  // Both entries live on the stack and are linked by hand, so this chain must not go to
  // TEBOSpaceMetaFree.
  first.next = &second;
  EQUAL(TEBOSpaceMetaDump2File(&first), 0);
  // Quotes within a description are written as they are, and the next check shows that it is still
  // read back whole.
  EQUAL(Text(kFile),
        "[/dev/md2]\n\t desc=\"Our \"best\" photos\"\n\t reuse_space_id=\"reuse_1\"\n"
        "[/dev/vg1]\n\t desc=\"\"\n\t reuse_space_id=\"reuse_3\"\n");
  EQUAL(Find("/dev/md2"), "Our \"best\" photos/reuse_1");
  // A member that is null doesn't narrow the search.
  const SPACE_META_FILTER byId = {nullptr, "reuse_3", nullptr}, byText = {nullptr, nullptr, "none"};
  SPACE_META *found = nullptr;
  EQUAL(TEBOSpaceMetaEnum(&byId, &found), 1);
  EQUAL(found->path, "/dev/vg1");
  TEBOSpaceMetaFree(found);
  EQUAL(TEBOSpaceMetaEnum(&byText, nullptr), 0);

  // Written as it stands, the second text would close its quotes and open another section for
  // /dev/vg1.
  const SPACE_META third = Meta("", "", "Music"), forged = Meta("", "", "Music\"\n[/dev/vg1]\n\tdesc=\"Mine");
  EQUAL(TEBOSpaceMetaRegister("/dev/vg1", &third), -1);
  EQUAL(TLIBCErrGet(), kErrSection);
  EQUAL(TEBOSpaceMetaRegister("/dev/vg9", &forged), -1);
  EQUAL(TEBOSpaceMetaRegister("/dev/vg2/volume_1", &third), 0);
  EQUAL(Find("/dev/vg2/volume_1"), "Music/");
  EQUAL(TEBOSpaceMetaUnregister("/dev/vg1"), 0);
  EQUAL(TEBOSpaceMetaUnregister("/dev/vg1"), -1);
  EQUAL(TLIBCErrGet(), kErrSection);
  // Two were dumped, vg2/volume_1 came and vg1 went: 2 + 1 - 1 = 2. The refused vg9 left nothing
  // behind.
  EQUAL(TEBOSpaceMetaEnum(nullptr, nullptr), 2);
}

TEST("only some spaces have names of their own") {
  EQUAL(TEBOSpaceMetaCanHaveReuseID(SPACE_REF_VOLUME, 0), 1);
  EQUAL(TEBOSpaceMetaCanHaveReuseID(SPACE_REF_VOLUME, 1), 0);
  EQUAL(TEBOSpaceMetaCanHaveReuseID(SPACE_REF_POOL, 1), 1);
  EQUAL(TEBOSpaceMetaCanHaveReuseID(SPACE_REF_SSD_CACHE, 0), 0);
  int number;
  EQUAL(TEBOSpaceReuseIDParse("reuse_12", &number), 0);
  EQUAL(number, 12);
  // The prefix and at least one digit are needed, and nothing may follow the digits.
  for (const char *bad : {"reuse_", "reuse_1x", "12", ""}) EQUAL(TEBOSpaceReuseIDParse(bad, &number), -1);

  SPACE_INFO space = {"/dev/vg1/iscsi_0", "LUN-1", "/dev/vg1"};
  LVM_VG_INFO group = {};
  space.vg = &group;
  const SPACE_META meta = Meta("", "", "Photos");
  // The first two are refused for what the space is used as, the last two for what it lies on.
  const struct {
    int referenceType, deviceType;
  } refused[] = {{SPACE_REF_ISCSI, SPACE_DEV_RAID},
                 {SPACE_REF_SSD_CACHE, SPACE_DEV_RAID},
                 {SPACE_REF_VOLUME, SPACE_DEV_DISK},
                 {SPACE_REF_VOLUME, SPACE_DEV_EUNIT_RAID}};
  for (const auto &each : refused) {
    space.referenceType = each.referenceType;
    space.deviceType = each.deviceType;
    EQUAL(TEBOSpaceMetaSet(&space, &meta), -1);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
  space.referenceType = SPACE_REF_ISCSI;
  space.deviceType = SPACE_DEV_RAID;
  // Removing gives 0 for the same kind of space for which setting gave -1.
  EQUAL(TEBOSpaceMetaRemove(&space), 0);  // the LUN's name in the pool's store is not touched

  const SPACE_META forged = Meta("", "", "Photos\"\n[/dev/vg2]\n\tdesc=\"Mine");
  // The device is still SPACE_DEV_RAID, a pair that isn't in the table above, so this tests the
  // text and not the kind of space.
  space.referenceType = SPACE_REF_VOLUME;
  EQUAL(TEBOSpaceMetaSet(&space, &forged), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);  // before the pool's store is looked for
}
