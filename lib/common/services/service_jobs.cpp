/*
 * Answers questions about Upstart's jobs from their definitions, from initctl and from the
 * processes, and can hold a job back from starting by itself. One table of daemons tells which of
 * them end on a faulty configuration and how to test it; the test follows the file named in the
 * job's own command. The list of running jobs serves those who want the names, and the wait for
 * jobs to settle, which finds their processes through it.
 */
#include "common/common.h"

#include "common/services/service_jobs.h"

#include <tebosdk/servicectl.h>

#include <map>

#include "base/deadline.h"
#include "common/links.h"
#include "common/outlive_caller.h"
#include "common/processes.h"

int DisableJobUntilRestart(const char *job) {
  // A link into a folder that the next start of the system finds empty. Each job has its own file there: one for all would
  // bring back the links of earlier pauses.
  const std::string path = Format("/etc/init/%s.override", job), manual = Format("/run/teboservice/manual/%s", job);
  mkdir("/run/teboservice", 0755);
  mkdir("/run/teboservice/manual", 0755);
  // The file comes before the link, so that the link doesn't point to nothing. A folder that
  // couldn't be made shows here, too.
  if (const int code = ReplaceFile(manual, "manual\n", 0644)) return RECORD(code);
  return ReplaceLink(path, manual) ? 0 : RECORD(kErrWrite);
}

static std::string JobDefinition(const std::string &job) {
  return ReadFile(Format("/etc/init/%s.conf", job.c_str())).value_or("");
}

bool IsTask(const std::string &job) {
  const std::string text = JobDefinition(job);
  const auto lines = Split(std::string_view(text), "\n");
  return std::any_of(lines.begin(), lines.end(), [](std::string_view line) { return Trim(line) == "task"; });
}

std::string JobAround() {
  const char *const name = getenv("UPSTART_JOB");  // also a daemon's, and of all that it starts
  if (!name) return {};
  const ToolOutput status = RunForOutput({"/sbin/initctl", "status", name});  // "db start/pre-start, process 36"
  // A daemon that runs already, and what it started, keeps nobody waiting. Of a task the init
  // daemon awaits the end even in this state.
  if (status.text.find("/running") != std::string::npos && !IsTask(name)) return {};
  const auto words = Split(std::string_view(status.text));
  const std::vector<pid_t> callers = WaitingCallers();
  // Inheriting the variable isn't enough: with "process 36" in the status, 36 has to be among the
  // callers that wait.
  const bool waits = std::any_of(callers.begin(), callers.end(), [&](pid_t each) {
    return std::find(words.begin(), words.end(), std::to_string(each)) != words.end();
  });
  return waits ? name : "";
}

// Daemons that end when what they read has a fault, their own tests of it, and the option that names another file.
static const struct {
  // The beginning of a job's name: "php-fpm" covers "php-fpm8.2", too.
  std::string_view job;
  Arguments test;
  std::string_view option;
  std::initializer_list<std::string_view> programs;
} kTests[] = {{"httpd", {"/usr/sbin/apache2ctl", "-t"}, "-f", {"httpd", "apache2", "apache2ctl"}},
              {"php-fpm", {"/usr/sbin/php-fpm", "-t"}, "-y", {"php-fpm", "php-fpm8.2"}},
              {"sshd", {"/usr/sbin/sshd", "-t"}, "-f", {"sshd"}},
              {"cupsd", {"/usr/sbin/cupsd", "-t"}, "-c", {"cupsd"}},
              {"ftpd", {"/usr/sbin/proftpd", "-t"}, "-c", {"proftpd"}}};

bool EndsOnFaults(std::string_view job) {
  return std::any_of(std::begin(kTests), std::end(kTests), [&](const auto &each) { return job.starts_with(each.job); });
}

// The file that a job's command gives its daemon by this option; empty when it gives none.
static std::string FileInCommand(const std::string &job, std::string_view option,
                                 std::initializer_list<std::string_view> programs) {
  const std::string text = JobDefinition(job);
  for (const std::string_view line : Split(std::string_view(text), "\n")) {
    const auto words = Split(line, " \t\"'");
    const auto isProgram = [&](std::string_view word) {
      const std::string_view name = word.substr(word.rfind('/') + 1);
      return std::find(programs.begin(), programs.end(), name) != programs.end();
    };
    // Starts at the program's name, so that in "[ -f /a ] && exec sshd -f /b" only the second -f
    // counts and gives /b. The first hit in the definition wins.
    for (auto word = std::find_if(words.begin(), words.end(), isProgram); word != words.end(); ++word) {
      if (!word->starts_with(option)) continue;
      if (word->size() > option.size()) return std::string(word->substr(option.size()));
      if (word + 1 != words.end()) return std::string(word[1]);
    }
  }
  return {};
}

bool IsJobConfigurationSound(const std::string &job) {
  for (const auto &each : kTests) {
    if (!job.starts_with(each.job) || access(each.test[0].c_str(), X_OK) != 0) continue;
    Arguments test = each.test;
    const std::string file = FileInCommand(job, each.option, each.programs);
    if (file.find('$') != std::string::npos) return true;  // only the job's script knows which
    // For a job with "exec sshd -f /b" this makes "/usr/sbin/sshd -t -f /b". Without it the test
    // would judge the default file.
    if (!file.empty()) test.insert(test.end(), {std::string(each.option), file});
    return Run(test) == 0;
  }
  return true;
}

namespace {

struct RunningJob {
  std::string name;
  pid_t process;  // its main one, or 0
};

std::optional<std::vector<RunningJob>> ListRunningJobs() {
  const ToolOutput list = RunForOutput({"/sbin/initctl", "list"});
  if (list.status != 0) return std::nullopt;
  std::vector<RunningJob> jobs;
  for (const std::string_view line : list.Lines()) {  // "sshd start/running, process 36"
    const auto words = Split(line);
    // From the example line come "sshd" and 36. A job without a process has no number at the end
    // and gets 0.
    if (words.size() > 1 && words[1].starts_with("start/running"))
      jobs.push_back({std::string(words[0]), ParseNumber(words.back()).value_or(0)});
  }
  return jobs;
}

}  // namespace

std::optional<std::vector<std::string>> RunningJobs() {
  const auto jobs = ListRunningJobs();
  if (!jobs) return std::nullopt;
  std::vector<std::string> names;
  for (const RunningJob &job : *jobs) names.push_back(job.name);
  return names;
}

void LetJobsSettle(const std::vector<std::string> &jobs) {
  std::map<pid_t, pid_t> mains;  // with their sessions
  // Without an answer, or when none of the jobs runs, no process is theirs, and the wait ends
  // after four looks, 400 milliseconds.
  const auto running = ListRunningJobs();
  for (const ProcessFacts &process : ListProcesses())
    for (const RunningJob &job : running.value_or(std::vector<RunningJob>()))
      if (job.process == process.id && std::find(jobs.begin(), jobs.end(), job.name) != jobs.end())
        mains[process.id] = process.session;
  // The session finds grandchildren, the parent those children that opened a session of their own.
  const auto isTheirs = [&](const ProcessFacts &process) {
    return mains.contains(process.parent) ||
           std::any_of(mains.begin(), mains.end(), [&](const auto &main) { return process.session == main.second; });
  };

  constexpr int kLook = 100, kMoment = 400, kLongest = 2000;  // milliseconds
  std::map<pid_t, long long> runTimes;
  int quiet = 0, busy = 0;
  for (const Deadline end(30); quiet < kMoment && busy < kLongest && !end.IsOver();) {
    Pause(kLook * 1000);
    bool works = false, waits = false;
    std::map<pid_t, long long> now;
    for (const ProcessFacts &process : ListProcesses()) {
      if (!isTheirs(process)) continue;
      now[process.id] = process.runTime;
      const auto before = runTimes.find(process.id);
      const bool hadTurn = before != runTimes.end() && before->second != process.runTime;
      // One that has ended waits for the init daemon to hear of it.
      const bool wantsTurn = strchr(mains.contains(process.id) ? "RDZ" : "RD", process.state);
      // At the first look every process is new, so four quiet ones in a row take at least five
      // looks, 500 milliseconds.
      works |= hadTurn || wantsTurn || before == runTimes.end();
      // It wanted to go on and didn't get to it: the machine is busy with others, and this look
      // doesn't count towards kLongest.
      waits |= wantsTurn && !hadTurn;
    }
    works |= now.size() != runTimes.size();
    quiet = works ? 0 : quiet + kLook;
    // A daemon that never rests is given up after 20 looks in which none had to wait, 2000
    // milliseconds; on a crowded machine the deadline may come first.
    busy += waits ? 0 : kLook;
    runTimes = std::move(now);
  }
}
