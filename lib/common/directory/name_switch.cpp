/*
 * Edits the services named in /etc/nsswitch.conf. WithService turns one text into another and
 * touches no file, so a callback can chain several calls. ChangeNameSwitch reads the text, hands
 * it to that callback and saves the result once.
 */
#include "common/common.h"

#include "base/change.h"
#include "common/directory/name_switch.h"
#include "common/lines.h"

namespace {

constexpr char kSwitch[] = "/etc/nsswitch.conf", kSwitchDefaults[] = "/etc.defaults/nsswitch.conf";

// "passwd: files ldap [NOTFOUND=return] winbind # all": without a service go the conditions that follow it, which else
// would hold for the one before.
std::string WithoutService(std::string line, std::string_view service) {
  for (size_t end = 0, start; (start = line.find_first_not_of(kBlanks, end)) != std::string::npos;) {
    if (line[start] == '#') break;
    end = std::min(line.find_first_of(line[start] == '[' ? "]" : kBlanks, start), line.size());
    if (std::string_view(line).substr(start, end - start) != service) continue;
    const size_t next = line.find_first_not_of(kBlanks, end);
    // With "ldap" at 14 in "passwd: files ldap [NOTFOUND=return] winbind" the end moves from 18 to
    // 36, which leaves "passwd: files winbind". An unclosed bracket takes the rest of the line.
    if (next != std::string::npos && line[next] == '[') end = std::min(line.find(']', next), line.size() - 1) + 1;
    const size_t before = line.find_last_not_of(kBlanks, start - 1) + 1;
    line.erase(before, end - before);
    end = before;
  }
  return line;
}

}  // namespace

std::string WithService(std::string_view text, const char *database, const char *service, bool add) {
  const std::string key = Format("%s:", database);
  std::string line = key + " files";  // as the system does without a line
  for (const std::string_view old : Split(text, "\n"))
    if (old.starts_with(key)) {
      line = old;
      break;
    }
  const std::string without = WithoutService(line, service);
  // The two differ just when the service was there: adding a present one or removing an absent one
  // changes nothing.
  if ((without != line) == add) return std::string(text);
  // Goes before a comment: "passwd: files # all" becomes "passwd: files winbind # all".
  if (add) line.insert(line.find_last_not_of(kBlanks, line.find('#') - 1) + 1, Format(" %s", service));
  return WithLine(
      text, [&](std::string_view old) { return old.starts_with(key); }, add ? line.c_str() : without.c_str());
}

int ChangeNameSwitch(const std::function<void(std::string &text)> &change, Place caller) {
  const AsRoot root;
  FileChange file(kSwitch, {.create = true});
  if (!file) return FAIL_AT(caller, file.Code(), "Failed to change %s, errno=%m", kSwitch);
  // From an empty text the change would save its own lines alone, without the other databases.
  if (file.text.empty()) {
    const auto defaults = ReadFile(kSwitchDefaults);
    if (!defaults) return FAIL_AT(caller, kErrVanished, "File %s is not found", kSwitchDefaults);
    file.text = *defaults;
  }
  change(file.text);
  const int code = file.Save();
  return code ? FAIL_AT(caller, code, "Failed to replace %s, errno=%m", kSwitch) : 0;
}
