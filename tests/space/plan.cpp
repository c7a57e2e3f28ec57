/*
 * Checks how disks of unequal room are planned into layers, with numbers instead of real disks.
 * Disks turns a list of rooms into planned disks, Layers and Rooms write the outcome as one line
 * of text, and the tests compare that text with what is expected.
 */
#include "common/spaces/partition_plan.h"

#include "tests/test.h"

namespace {

// In sectors of 512 bytes: 2^30 / 512 = 2097152.
constexpr uint64_t kGiB = 2097152;

std::vector<PlanDisk> Disks(std::initializer_list<uint64_t> rooms) {
  std::vector<PlanDisk> disks;
  // The name comes from the count before the push, so the first disk is "a", the second "b".
  for (const uint64_t room : rooms)
    disks.push_back({std::string(1, static_cast<char>('a' + disks.size())), room, room});
  return disks;
}

// "5:abc=100 6:ab=200"
std::string Layers(std::initializer_list<uint64_t> rooms, int protection, bool fill = true, int first = 5) {
  const auto layers = PlanLayers(Disks(rooms), first, protection, fill);
  // No plan at all is told apart from a plan without layers, which gives an empty text.
  if (!layers) return "refused";
  std::string text;
  for (const PlanLayer &layer : *layers) {
    text += Format("%s%d:", text.empty() ? "" : " ", layer.number);
    for (const std::string &disk : layer.disks) text += disk;
    text += Format("=%llu", static_cast<unsigned long long>(layer.size));
  }
  return text;
}

std::string Rooms(std::vector<PlanDisk> disks) {
  EqualizeRoom(disks);
  std::string text;
  for (const PlanDisk &disk : disks) text += Format("%llu ", static_cast<unsigned long long>(disk.room));
  return text;
}

}  // namespace

TEST("disks of different sizes are cut into layers that each become an array") {
  const struct {
    std::initializer_list<uint64_t> rooms;
    int protection;
    const char *layers;
  } cases[] = {
      {{7800000000, 3900000000, 3900000000}, 1, "5:abc=3899971488"},  // the rest of one disk alone protects nothing
      {{8 * kGiB, 4 * kGiB, 8 * kGiB, 2 * kGiB}, 1, "5:abcd=4176864 6:abc=4176864 7:ac=8369824"},
      {{8 * kGiB, 4 * kGiB, 8 * kGiB, 2 * kGiB}, 2, "5:abcd=4176864"},
      {{4 * kGiB, 4 * kGiB, 4 * kGiB}, 2, ""},
      {{4 * kGiB, 4 * kGiB + kGiB - 1}, 1, "5:ab=8369824"},  // too little is left for another
      {{4 * kGiB, kGiB - 1, 4 * kGiB}, 1, "5:ac=8369824"},   // too small from the start
      {{4 * kGiB, 0, 4 * kGiB}, 1, "5:ac=8369824"},
      {{4 * kGiB}, 1, "5:a=8369824"},
      {{4 * kGiB}, 2, "5:a=8369824"},
      {{20000}, 1, ""},  // less than the gap before a partition
      {{4 * kGiB, 4 * kGiB}, 3, "refused"},
      {{}, 1, ""},
  };
  // Rooms of 8, 4, 8 and 2 GiB are cut at 2, 4 and 8: abcd share 2 GiB, abc the next 2, ac the
  // last 4. With protection 2 just the layer of four disks stays.
  for (const auto &each : cases) EQUAL(Layers(each.rooms, each.protection), each.layers);
  EQUAL(Layers({8 * kGiB, 4 * kGiB, 8 * kGiB}, 1, true, 7), "7:abc=8369824 8:ac=8369824");
  EQUAL(Layers({8 * kGiB, 4 * kGiB, 8 * kGiB}, 1, true, 15), "15:abc=8369824");  // no more partitions
}

TEST("disks of similar size get partitions of one size") {
  // 8000000 - 204800 = 7795200 is also what 9000000 and 9999999 get; 20000000 stands alone and
  // becomes 19795200. A room below 204800 ends at 0, not below it.
  EQUAL(Rooms(Disks({8000000, 9000000, 20000000, 9999999})), "7795200 7795200 19795200 7795200 ");
  EQUAL(Rooms(Disks({100000})), "0 ");
  EQUAL(Layers({8 * kGiB, 8 * kGiB + 1000000, 8 * kGiB + 2000000}, 1, false), "5:abc=16546912");
}
