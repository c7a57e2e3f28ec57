#include "tests/test.h"

namespace {

constexpr char kSections[] = "/etc/some/sections.conf";

PTLIBSZHASH Hash(std::initializer_list<std::pair<const char *, const char *>> pairs) {
  PTLIBSZHASH hash = TLIBCSzHashAlloc(8);
  for (const auto &[key, value] : pairs) TLIBCSzHashSetValue(&hash, key, value);
  return hash;
}

std::string Joined(PTLIBSZHASH hash) {
  PTLIBSZLIST keys = TLIBCSzListAlloc(8);
  TLIBCSzHashEnumKey(hash, &keys);
  std::string all;
  for (int i = 0; i < keys->count; i++)
    all += Format("%s=%s|", keys->items[i], TLIBCSzHashGetValue(hash, keys->items[i]));
  TLIBCSzListFree(keys);
  return all;
}

}  // namespace

TEST("a section's keys are added to the hash in their order and as they are spelled") {
  Put(kSections,
      "[a]\nx=1\n [ a/b|c:d@e ] \n\tQName = \"q\" \n# note\n;off = 1\nx=2\nx=3\n[b] text = 4\n[empty]\n[a]\nx=5");
  PTLIBSZHASH hash = Hash({{"x", "old"}, {"mine", "m"}});
  EQUAL(TLIBCFileGetSection(kSections, " a/b|c:d@e ", &hash), 4);
  EQUAL(Joined(hash), "x=2|mine=m|QName=q|;off=1|[b] text=4|");
  EQUAL(TLIBCFileGetSection(kSections, "a", &hash), 1);
  EQUAL(TLIBCSzHashGetValue(hash, "x"), "1");
  TLIBCErrSetEx(7, "x.c", 1);
  EQUAL(TLIBCFileGetSection(kSections, "empty", &hash), 0);
  EQUAL(TLIBCFileGetSection(kSections, "b", &hash), 0);
  EQUAL(TLIBCErrGet(), 7);
  CHECK(TLIBCFileGetSection("/missing", "a", &hash) < 0);
  EQUAL(TLIBCErrGet(), kErrOpen);
  TLIBCSzHashFree(hash);

  PTLIBSZLIST names = TLIBCSzListAlloc(8);
  EQUAL(TLIBCFileEnumSection(kSections, &names), 4);
  EQUAL(TLIBCSzListGet(names, 1), " a/b|c:d@e ");
  CHECK(TLIBCFileEnumSection("/missing", &names) < 0);
  TLIBCSzListFree(names);
}

TEST("a section is replaced where it stands, and every byte outside stays") {
  const std::string before = "; top\n[a]\nx=1\n\n", after = "  [c]  \r\n; c\n y = 1";
  Put(kSections, before + "[b]\n\t; note\n\tk = 1\n\tq=\"2\"\n" + after);
  PTLIBSZHASH hash = TLIBCSzHashAlloc(8);
  TLIBCFileGetSection(kSections, "b", &hash);
  TLIBCSzHashSetValue(&hash, "new", "\"3\"");
  EQUAL(TLIBCFileSetSection(kSections, "b", "b", hash, nullptr), 1);
  EQUAL(Text(kSections), before + "[b]\n\tk=1\n\tq=2\n\tnew=\"3\"\n" + after);
  EQUAL(TLIBCFileSetSection(kSections, "b", "B", hash, "    %s = %s\n"), 1);
  EQUAL(Text(kSections), before + "[B]\n    k = 1\n    q = 2\n    new = \"3\"\n" + after);
  EQUAL(TLIBCFileSetSection(kSections, "b", nullptr, hash, nullptr), 0);
  EQUAL(TLIBCFileRemoveSection(kSections, "B"), 1);
  EQUAL(TLIBCFileRemoveSection(kSections, "B"), 0);
  EQUAL(Text(kSections), before + after);
  CHECK(TLIBCFileSetSection(kSections, "a", "a]\n[b", hash, nullptr) < 0);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  CHECK(TLIBCFileSetSection("/missing", "a", nullptr, hash, nullptr) < 0);
  TLIBCSzHashFree(hash);
}

TEST("a section is added once, and one without keys is filled") {
  PTLIBSZHASH hash = Hash({{"k", "v"}});
  EQUAL(TLIBCFileAddSection(kSections, "a", hash, nullptr), -1);  // no such folder
  Put(kSections, "[empty]\n\n; leads a\n[a]");
  EQUAL(TLIBCFileAddSection(kSections, "a", hash, "%s=\"%s\"\n"), 1);
  EQUAL(TLIBCFileAddSection(kSections, "a", hash, nullptr), 0);
  EQUAL(TLIBCFileAddSection(kSections, "empty", hash, nullptr), 1);
  EQUAL(TLIBCFileAddSection(kSections, "b", hash, nullptr), 1);
  EQUAL(Text(kSections), "[empty]\n\tk=v\n\n; leads a\n[a]\nk=\"v\"\n[b]\n\tk=v\n");
  EQUAL(TLIBCFileAddSection("/etc/some/new", "b", hash, nullptr), 1);
  EQUAL(Text("/etc/some/new"), "[b]\n\tk=v\n");
  TLIBCSzHashFree(hash);
}

TEST("single keys of a section are read and set in place") {
  Put(kSections, "[a]\nk=1\n\n[b]\n; note\nk = \"2\"\nempty=\n\n# leads c\n[c]\nz=1\n");
  char value[4];
  EQUAL(TLIBCFileGetSectionValue(kSections, "b", "k", value, sizeof value), 0);
  EQUAL(value, "2");
  EQUAL(TLIBCFileGetSectionValue(kSections, "b", "empty", value, sizeof value), 0);
  EQUAL(value, "");
  const struct {
    const char *path, *section, *key;
    int code;
  } cases[] = {
      {kSections, "b", "z", kErrKeyAbsent}, {kSections, "x", "k", kErrSectionAbsent}, {"/missing", "b", "k", kErrOpen}};
  for (const auto &each : cases) {
    CHECK(TLIBCFileGetSectionValue(each.path, each.section, each.key, value, sizeof value) < 0);
    EQUAL(TLIBCErrGet(), each.code);
    TLIBCErrSetEx(0, nullptr, 0);
    CHECK(TLIBCFileSetSectionValue(each.path, each.section, "a=b", "", nullptr) < 0);
    EQUAL(TLIBCErrGet(), each.code == kErrKeyAbsent ? kErrBadParameter : each.code);
  }

  EQUAL(TLIBCFileSetSectionValue(kSections, "b", "k", "3", "%s=\"%s\"\n"), 0);
  PTLIBSZHASH hash = Hash({{"new", "4"}, {"empty", "no"}});
  EQUAL(TLIBCIFileModifySection(kSections, "b", hash, 1), 1);
  EQUAL(TLIBCIFileModifySection(kSections, "x", hash, 1), 0);
  EQUAL(Text(kSections), "[a]\nk=1\n\n[b]\n; note\nk=\"3\"\n\tempty=no\n\tnew=4\n\n# leads c\n[c]\nz=1\n");
  TLIBCSzHashFree(hash);
}

TEST("a header line is one that brackets enclose") {
  EQUAL(TLIBCIFileIsSection(" [a b]\r\n"), 1);
  EQUAL(TLIBCIFileIsSection("[a] b\n"), 0);
  EQUAL(TLIBCIFileIsSection("]"), 0);
  EQUAL(TLIBCIFileMatchSection("[[a]]\n", "[a]"), 1);
  EQUAL(TLIBCIFileMatchSection("[ab]", "a"), 0);
}
