// All spaces with their state against the tools that tell the same facts. It runs in the emulated machine, where bench/run
// has made the first N of these spaces: each on an array of its own, every fourth a pool with two volumes.
#include <tebosdk/space.h>

#include "bench/measure.h"

namespace {

constexpr int kFirstArray = 2;  // behind the system's
bool IsPool(int number) { return number % 4 == 0; }

// What creating them would have left, if one disk could belong to more than one space.
std::string Entry(int number) {
  const std::string raid = Format(R"(<raid path="/dev/md%d" uuid="bench:%d" level="raid1" version="1.2"></raid>)",
                                  number - 1 + kFirstArray, number);
  if (!IsPool(number)) {
    return Format(R"(<space path="/dev/md%d" reference="/volume%d"><device>%s</device>)"
                  R"(<reference><volume path="/volume%d" dev_path="/dev/md%d"></volume></reference></space>)",
                  number - 1 + kFirstArray, number, raid.c_str(), number, number - 1 + kFirstArray);
  }
  const std::string vg = Format("/dev/vg%d", number);
  std::string volumes;
  for (int i = 1; i <= 2; i++)
    volumes += Format(R"(<volume path="/volume%d" dev_path="%s/volume_%d"></volume>)", 100 * i + number, vg.c_str(), i);
  return Format(
      R"(<space path="%s" reference="@storage_pool"><device><lvm path="%s" uuid="vg%d" designed_pv_counts="1" )"
      R"(status="normal" total_size="8388608" free_size="0" pe_size="4194304"><raids>%s</raids></lvm></device>)"
      R"(<reference><volumes>%s</volumes></reference></space>)",
      vg.c_str(), vg.c_str(), number, raid.c_str(), volumes.c_str());
}

}  // namespace

int main(int argumentCount, char **arguments) {
  const int count = argumentCount > 1 ? atoi(arguments[1]) : 0;
  std::string document = "<spaces>";
  for (int number = 1; number <= count; number++) document += Entry(number);
  Require(TEBOSpaceTmpFolderCreate() == 0, "/tmp/space");
  const Fd file = Open("/tmp/space/space_mapping.xml", O_WRONLY | O_CREAT | O_TRUNC);
  Require(WriteAll(file.Get(), document + "</spaces>"), "mapping file");

  const int records = count + count / 4 * 2;
  Compare(
      5, Format("state of %d spaces", count).c_str(), "mdadm, lvs, ...",
      [records](int) {
        SPACE_INFO *spaces = nullptr;
        bool isRight = TEBOSpaceInfoEnum(SPACE_REF_ALL, &spaces) == records;
        for (const SPACE_INFO *space = spaces; space; space = space->next)
          isRight = isRight && TEBOSpaceIsNormal(space) && space->raids && space->size > 0;
        TEBOSpaceInfoFree(spaces);
        return isRight;
      },
      [count](int) {
        bool success = TLIBCExec("/bin/lsblk", "-J", nullptr) == 0;
        for (int i = 0; i < count; i++)
          success = success &&
                    TLIBCExec("/sbin/mdadm", "--detail", Format("/dev/md%d", i + kFirstArray).c_str(), nullptr) == 0;
        return success && TLIBCExec("/sbin/lvs", nullptr) == 0 && TLIBCExec("/sbin/pvs", nullptr) == 0;
      });
}
