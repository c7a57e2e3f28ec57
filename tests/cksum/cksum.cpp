/*
 * A folder is checked against its checksum.tebo, whose lines give a CRC, a size, a name, a
 * position and the sum of four bytes. Lists are written with right and wrong values and given to a
 * strict and a lenient function, which differ over a missing last line. The second case tests
 * directly how the position in a line is turned into a place in the file.
 */
#include <tebosdk/cksum.h>

#include "tests/test.h"

TEST("a copied folder is compared with its list") {
  // python3 has the same CRC as the appliance's tool.
  Shell(
      "mkdir -p /tmp/copy/deep && cd /tmp/copy && printf 'photograph' > deep/photo && mkfifo pipe && ln -s photo link");
  const std::string crc(Trim(Shell("/usr/bin/python3 -c 'import zlib; print(zlib.crc32(b\"photograph\"))'")));
  // The position in the list is the file's size plus the place to read from: 10 for a file of 10
  // bytes means place 0, thus "phot" with the sum 443. Position 11 would read "hoto", which gives
  // 442.
  const int sum = 'p' + 'h' + 'o' + 't';
  const std::string photo = Format("%s 10 deep/photo 10 %d\n", crc.c_str(), sum),
                    others = "0 0 pipe 5 1824\n0\t5 link 6 1\n";
  // The last line adds up the columns: sizes 10 + 0 + 5 = 15, positions 10 + 5 + 6 = 21, and sums
  // 443 + 1824 + 1 = 2268.
  const std::string end = Format("#Tebocksum 15 21 %d\n", sum + 1824 + 1);
  const struct {
    std::string list;
    int strict, lenient;
  } cases[] = {
      {photo + others + end, 0, 0},
      {photo + others, kErrMismatch, 0},
      {photo + others + Format("#Tebocksum 15 21 %d\n", sum + 1824 + 2), kErrMismatch, kErrMismatch},
      {Format("%s 11 deep/photo 10 %d\n", crc.c_str(), sum), kErrMismatch, kErrMismatch},
      {Format("1%s 10 deep/photo 10 %d\n", crc.c_str(), sum), kErrMismatch, kErrMismatch},
      {Format("%s 10 deep/photo 11 %d\n", crc.c_str(), sum), kErrMismatch, kErrMismatch},
      {Format("%s 10 deep/photo 9 %d\n", crc.c_str(), sum), kErrBadPosition, kErrBadPosition},  // in front of the file
      {"1 10 gone 10 1\n", kErrStat, kErrStat},
      {"\n" + photo, kErrMismatch, kErrMismatch},
      {std::string(400, ' ') + photo, kErrMismatch, 0},
      {std::string(500, ' ') + photo, kErrMismatch, kErrMismatch},  // no list has such a line
      {"", kErrMismatch, kErrMismatch},
  };
  // A folder of that name keeps a file from being created there.
  Shell("mkdir /tmp/cksum.tmp");  // the result is the same when nothing can be written down
  for (const auto &each : cases) {
    Put("/tmp/copy/checksum.tebo", each.list);
    EQUAL(ErrTEBOUpdateCksum("/tmp/copy"), each.strict);
    EQUAL(ErrTEBOUpdateCksum1("/tmp/copy"), each.lenient);
  }
  Shell("rmdir /tmp/cksum.tmp");
  // Nothing outside the folder stands for a file of it.
  Shell("cd /tmp && mkdir other && cp copy/deep/photo other && ln -s ../other copy/away");
  // All four names lead to the same bytes, so the numbers in the list are right for each. Only the
  // first, whose third character is 'd', stays in the folder.
  for (const char *name : {"./deep/photo", "away/photo", "../other/photo", "deep/../../other/photo"}) {
    Put("/tmp/copy/checksum.tebo", Format("%s 10 %s 10 %d\n", crc.c_str(), name, sum));
    EQUAL(ErrTEBOUpdateCksum1("/tmp/copy"), name[2] == 'd' ? 0 : kErrStat);
  }
  EQUAL(ErrTEBOIParseTwoCols(crc.c_str(), "10"), 0);
  EQUAL(ErrTEBOIParseTwoCols(crc.c_str(), "1"), kErrMismatch);
  // More than is read at once.
  Shell(
      "cd /tmp/copy && head -c 300000 /dev/zero > large && /usr/bin/python3 -c 'import zlib; "
      "print(zlib.crc32(bytes(300000)), "
      "\"300000 large 300000 0\")' > checksum.tebo");
  EQUAL(ErrTEBOUpdateCksum1("/tmp/copy"), 0);
  // The good line is now followed by zero bytes up to a terabyte, nearly all of it a hole in the
  // file.
  Shell("truncate -s 1T /tmp/copy/checksum.tebo");
  EQUAL(ErrTEBOUpdateCksum1("/tmp/copy"), kErrMismatch);
  Shell("rm /tmp/copy/checksum.tebo");
  EQUAL(ErrTEBOUpdateCksum("/tmp/copy"), kErrOpen);
  // Opening a pipe that has no writer would normally wait for one; the call has to return an
  // error.
  Shell("mkfifo /tmp/copy/checksum.tebo");
  EQUAL(ErrTEBOUpdateCksum("/tmp/copy"), kErrOpen);
  EQUAL(ErrTEBOUpdateCksum(""), kErrEmptyPath);
}

TEST("four bytes are read where the list says, also far inside a large file") {
  const struct {
    // Four bytes from place 6 just fit into 10. From 7 they don't, and the place goes back by four
    // to 3, not to the last possible one. With size 6 and place 3 that would be in front of the
    // file, and 2 is used.
    int64_t size, from, place;  // where the list has them, and where they are read
  } cases[] = {{10, 5, 5},  {10, 6, 6}, {10, 7, 3}, {10, 9, 5},
               {10, 10, 6}, {6, 3, 2},  {3, 1, 0},  {5'000'000'000, 4'500'000'000, 4'500'000'000}};
  for (const auto &each : cases) {
    Put("/tmp/file", "");
    CHECK(truncate("/tmp/file", each.size) == 0);
    const Fd file = Open("/tmp/file", O_WRONLY);
    // The rest of the file is zero and the four values are different bits, so a shifted reading
    // gives less than 15. A file of three bytes gets the first three: 1 + 2 + 4 = 7.
    CHECK(pwrite(file.Get(), "\x01\x02\x04\x08", std::min<size_t>(4, static_cast<size_t>(each.size)), each.place) > 0);
    int64_t offset = each.size + each.from, sum, size;
    EQUAL(ErrTEBOICheckSum("/tmp/file", &offset, &sum, &size), 0);
    EQUAL(offset, each.place);
    EQUAL(sum, each.size < 4 ? 7 : 15);
    EQUAL(size, each.size);
  }
}
