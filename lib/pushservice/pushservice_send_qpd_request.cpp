#include "common/common.h"

#include <pwd.h>

#include "base/curl_option.h"
#include "base/memory_file.h"
#include "common/as_user.h"
#include "common/run_with_input.h"
#include "pushservice/pushservice_internal.h"

namespace {

constexpr int kMostParameters = 24;

// Gives each pair to add(name, value). How many there are, or -1, recorded.
template <class Add>
int ForEachPair(PTLIBSZHASH pairs, const Add &add) {
  StringList names;
  if (!names) return RECORD(kErrFailure);
  if (TLIBCSzHashEnumKey(pairs, &names.get) <= 0) return RECORD(kErrCommand);
  for (const char *name : names) {
    const char *value = TLIBCSzHashGetValue(pairs, name);
    if (!value) return RECORD(kErrKeyAbsent);
    add(std::string(name), std::string(value));
  }
  return names.size();
}

// Nothing leaves the machine that the caller may not read.
Fd OpenForCaller(const std::string &path) {
  constexpr gid_t kNoGroup = 65534;
  const uid_t caller = AsRoot::Caller();
  if (caller == geteuid()) return Open(path.c_str(), O_RDONLY);
  const passwd *account = getpwuid(caller);
  const AsUser user(account ? account->pw_name : "", caller, account ? account->pw_gid : kNoGroup);
  return user ? Open(path.c_str(), O_RDONLY) : Fd();
}

}  // namespace

int TEBOSendQpdRequest(const char *page, PTLIBSZHASH parameters, PTLIBSZHASH *files, char *reply, size_t size) {
  const AsRoot root;
  if (!page || !reply || size == 0) return RECORD(kErrBadParameter);
  const auto server = KeyValue(kDefaults, "pushservice_server");
  if (!server) return FAIL(kErrKeyAbsent, "Cant get pushservice_server in %s", kDefaults);
  const bool hasFiles = files && *files;
  std::string options;
  std::vector<Fd> uploaded;
  int count = 0;
  if (parameters) {
    const char *kind = hasFiles ? "form-string" : "data-urlencode";
    const int data = ForEachPair(parameters, [&](const std::string &name, const std::string &value) {
      options += CurlOption(kind, name + "=" + value);
    });
    const auto upload = [&](const std::string &name, const std::string &path) {
      uploaded.push_back(OpenForCaller(path));
      if (!uploaded.back()) return LOG(LOG_ERR, "Failed to open %s, errno=%m", path.c_str());
      options += CurlOption("form", Format("%s=@/proc/%d/fd/%d;filename=%s", name.c_str(), getpid(),
                                           uploaded.back().Get(), CurlQuoted(BaseName(path)).c_str()));
    };
    const int uploads = data > 0 && hasFiles ? ForEachPair(*files, upload) : 0;
    if (data < 0 || uploads < 0) return -1;
    if (std::any_of(uploaded.begin(), uploaded.end(), [](const Fd &file) { return !file; })) return RECORD(kErrCommand);
    count = data + uploads;
  }
  if (count > kMostParameters) return FAIL(kErrBadParameter, "Too many parameters.");

  memset(reply, 0, size);
  const MemoryFile answer;  // written anew when curl tries again: the last reply counts
  if (!answer) return FAIL(kErrCommand, "Failed to make a file for the reply, errno=%m");
  options += CurlOption("output", answer.Path()) + CurlOption("write-out", "%{http_code}");
  const std::string url = *server + page;
  // "ulimit" counts blocks of 512 bytes: nobody fills the memory with a reply that never ends.
  const ToolOutput curl = RunWithInput(
      {"/bin/sh", "-c", "ulimit -f 2048 && exec \"$0\" \"$@\"", "/usr/bin/curl", "-q", "-Ss", "-m", "30",
       "--connect-timeout", "10", "--retry", "1", "--retry-delay", "0", "--retry-max-time", "20", url, "-K", "-"},
      options);
  const std::string body = ReadFile(answer.Path()).value_or("");
  const size_t start = std::min(body.find_first_not_of('\n'), body.size());
  CopyText(reply, size, std::string_view(body).substr(start, body.find('\n', start) - start + 1));
  if (curl.status != 0) return FAIL(kErrCommand, "Send to [%s] failed: %s", url.c_str(), reply);
  if (!*reply) return FAIL(kErrRead, "No reply from %s", url.c_str());
  return curl.text == "200" || curl.text == "100" ? 0 : -1;
}
