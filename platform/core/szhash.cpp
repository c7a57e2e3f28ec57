#include <list>
#include <unordered_map>

#include "core_internal.h"

struct TLIBSZHASH {
  struct Pair {
    std::string key, value;
  };
  std::list<Pair> pairs;                                                  // in the order of insertion
  std::unordered_map<std::string_view, std::list<Pair>::iterator> index;  // its keys are the pairs' own
};

PTLIBSZHASH TLIBCSzHashAlloc(int) {
  auto *hash = new (std::nothrow) TLIBSZHASH;
  if (!hash) RECORD(TLIBC_ERR_NO_MEMORY);
  return hash;
}

void TLIBCSzHashFree(PTLIBSZHASH hash) { delete hash; }

int TLIBCSzHashSetValue(PTLIBSZHASH *hash, const char *key, const char *value) {
  if (!hash || !*hash || !key || !*key || !value) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  auto &[pairs, index] = **hash;
  std::string copy(value);  // first: key and value may be texts of this hash
  if (const auto found = index.find(key); found != index.end()) {
    found->second->value.swap(copy);
  } else {
    const auto pair = pairs.insert(pairs.end(), {key, std::move(copy)});
    index.emplace(pair->key, pair);
  }
  return 0;
}

char *TLIBCSzHashGetValue(PTLIBSZHASH hash, const char *key) {
  if (!hash || !key || !*key) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto found = hash->index.find(key);
  return found == hash->index.end() ? nullptr : found->second->value.data();
}

int TLIBCSzHashEnumKey(PTLIBSZHASH hash, PTLIBSZLIST *keys) {
  if (!hash || !keys || !*keys) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  for (const auto &pair : hash->pairs)
    if (TLIBCSzListPush(keys, pair.key.c_str()) < 0) return -1;
  return TLIBCSzHashPairNum(hash);
}

int TLIBCSzHashPairNum(PTLIBSZHASH hash) {
  return hash ? static_cast<int>(hash->pairs.size()) : RECORD(TLIBC_ERR_BAD_PARAMETER);
}

int TLIBCSzHashRemoveKey(PTLIBSZHASH hash, const char *key) {
  if (!hash || !key || !*key) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto found = hash->index.find(key);
  if (found == hash->index.end()) return 0;
  const auto pair = found->second;
  hash->index.erase(found);  // before the pair, which holds the key's text
  hash->pairs.erase(pair);
  return 0;
}

int TLIBCHashRemoveAll(PTLIBSZHASH hash) {
  if (!hash) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  hash->index.clear();
  hash->pairs.clear();
  return 0;
}
