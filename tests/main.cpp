// Runs one test case, or lists them: cases --list [copy|kernel], cases NAME
#include "tests/test.h"

#include <signal.h>
#include <sys/wait.h>

#include <filesystem>

namespace {
// Set before the constructor of a static object in any file runs, so cases can enter themselves in
// whatever order the files are initialised. The newest comes first.
TestCase *first = nullptr;
std::string program;

// Makes "mail/texts: NAME" of a case in /src/tests/mail/texts.cpp. The path has to contain
// "tests/".
std::string FullName(const TestCase &test) {
  std::string_view file = test.file;
  file.remove_prefix(file.find("tests/") + 6);
  return std::string(file.substr(0, file.rfind('.'))) + ": " + test.name;
}
}  // namespace

TestCase::TestCase(const char *caseName, const char *caseFile, bool kernel, void (*body)())
    : name(caseName), file(caseFile), onKernel(kernel), run(body), next(first) {
  first = this;
}

// _exit() runs no destructors and flushes nothing, hence the fflush() before it.
void TestFailed(const char *file, int line, const std::string &why) {
  printf("%s:%d: %s\n", file, line, why.c_str());
  if (TLIBCErrGet()) printf("recorded: 0x%04X %s:%d\n", TLIBCErrGet(), TLIBCErrorGetFile(), TLIBCErrorGetLine());
  fflush(stdout);
  _exit(1);
}

void TestSkipped(const std::string &why) {
  printf("skipped: %s\n", why.c_str());
  fflush(stdout);
  // Keeps a skipped case apart from a passed one (0) and a failed one (1).
  _exit(77);
}

void Put(const std::string &path, std::string_view text) {
  std::error_code ignored;  // what is missing shows when the file is opened
  std::filesystem::create_directories(path.substr(0, path.rfind('/') + 1), ignored);
  Fd fd;
  // A text that begins with "#!" becomes an executable script. The mode counts only when the file
  // is new.
  do fd = Open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, text.starts_with("#!") ? 0755 : 0644);
  while (!fd && errno == ETXTBSY);  // a script that is being started just now
  if (!fd || !WriteAll(fd.Get(), text)) TestFailed(__FILE__, __LINE__, path + ": " + strerror(errno));
}

std::string Text(const std::string &path) {
  const auto text = ReadFile(path);
  if (!text) TestFailed(__FILE__, __LINE__, path + ": " + strerror(errno));
  return *text;
}

// Returns what the command prints to its standard output. An exit status other than 0 ends the
// test case, so a command that may fail has to end in something like "; true".
std::string Shell(const std::string &command) {
  fflush(stdout);
  FILE *pipe = popen(command.c_str(), "re");
  if (!pipe) TestFailed(__FILE__, __LINE__, command + ": " + strerror(errno));
  const auto output = ReadAll(fileno(pipe));
  const int status = pclose(pipe);
  if (status != 0)
    TestFailed(__FILE__, __LINE__,
               Format("status 0x%x of: %s\n%s", status, command.c_str(), output ? output->c_str() : ""));
  return *output;
}

std::string CaseCommand() { return program; }

int main(int count, char **arguments) {
  const std::string_view wanted = count > 1 ? arguments[1] : "--list";
  const char *emulator = getenv("EMULATOR");
  program = Format("%s %s", emulator ? emulator : "", arguments[0]);
  for (const TestCase *test = first; test; test = test->next) {
    if (wanted == "--list") {
      // "kernel" lists the cases that need one, another word such as "copy" lists the rest, and no
      // word lists them all.
      if (count < 3 || (strcmp(arguments[2], "kernel") == 0) == test->onKernel) puts(FullName(*test).c_str());
    } else if (FullName(*test) == wanted) {
      signal(SIGALRM, [](int) { _exit(SIGALRM); });  // the first process of a machine ends by no signal itself
      test->run();
      return 0;
    }
  }
  // 2 says that there is no case of the wanted name.
  return wanted == "--list" ? 0 : 2;
}
