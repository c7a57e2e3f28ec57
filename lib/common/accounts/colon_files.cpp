#include "common/common.h"

#include "common/accounts/colon_files.h"

#include <unordered_map>

#include "base/system.h"

void LineChanges::Set(std::string_view name, std::optional<std::string> line) {
  const auto known = name.empty() ? byName_.end() : byName_.find(std::string(name));
  const size_t place = known == byName_.end() ? changes_.size() : known->second;
  if (known != byName_.end()) byName_.erase(known);
  if (line) byName_[std::string(AccountName(*line))] = place;
  if (place < changes_.size())
    changes_[place].line = std::move(line);
  else
    changes_.push_back({std::string(name), std::move(line)});
}

const std::string *LineChanges::Find(std::string_view name) const {
  const auto known = byName_.find(std::string(name));
  return known == byName_.end() ? nullptr : &*changes_[known->second].line;
}

std::string LineChanges::Apply(std::string_view text) const {
  std::unordered_map<std::string_view, const Change *> wanted;
  for (const Change &change : changes_)
    if (!change.name.empty()) wanted[change.name] = &change;
  // A line that an older account of the name has left would count before the new one.
  for (const Change &change : changes_)
    if (change.line) wanted.try_emplace(AccountName(*change.line), nullptr);
  std::string changed;
  changed.reserve(text.size() + 256);
  const auto add = [&](std::string_view line) { changed.append(line).push_back('\n'); };
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    const auto found = line.find(':') == std::string_view::npos ? wanted.end() : wanted.find(AccountName(line));
    if (found == wanted.end())
      add(line);
    else if (const Change *change = std::exchange(found->second, nullptr); change && change->line)
      add(*change->line);
  }
  for (const Change &change : changes_)
    if (change.line && (change.name.empty() || wanted[change.name])) add(*change.line);
  return changed;
}

std::vector<std::string_view> ColonFields(std::string_view line) {
  std::vector<std::string_view> fields;
  for (size_t colon; (colon = line.find(':')) != std::string_view::npos; line.remove_prefix(colon + 1))
    fields.push_back(line.substr(0, colon));
  fields.push_back(line);
  return fields;
}

bool IsFieldText(std::string_view text, std::string_view separators) {
  return std::none_of(text.begin(), text.end(), [&](char c) {
    return static_cast<unsigned char>(c) < ' ' || c == 0x7F || separators.find(c) != std::string_view::npos;
  });
}

namespace {

std::string IndexPrefix(std::string_view tag) { return "#$" + std::string(tag) + "$"; }

}  // namespace

std::optional<unsigned> IndexIn(std::string_view text, std::string_view tag) {
  const std::string prefix = IndexPrefix(tag);
  for (const std::string_view line : Split(text, "\n")) {
    if (!line.starts_with(prefix)) continue;
    const std::string_view rest = line.substr(prefix.size());
    const size_t end = rest.find('$');
    if (end != std::string_view::npos) return ParseNumber<unsigned>(rest.substr(0, end));
  }
  return std::nullopt;
}

std::string WithIndex(std::string_view text, std::string_view tag, unsigned index) {
  const std::string prefix = IndexPrefix(tag), line = prefix + std::to_string(index) + "$\n";
  size_t start = text.starts_with(prefix) ? 0 : text.find("\n" + prefix);
  if (start == std::string_view::npos) return line + std::string(text);
  start += text[start] == '\n';
  const size_t end = std::min(text.find('\n', start), text.size() - 1) + 1;
  return std::string(text.substr(0, start)) + line + std::string(text.substr(end));
}
