/*
 * Puts small shell scripts into the plug-in folders, opens runs on them through the SDK and reads
 * from files under /tmp what the scripts saw and did. A run is opened for a module and an event,
 * gets its facts, starts a stage and is closed. The plug-ins are picked when the run is opened, so
 * a script has to be in place before that and may be spoiled afterwards. Where a caller must die
 * or take long, a forked child plays it and the parent watches.
 */
#include <signal.h>
#include <sys/apparmor.h>
#include <sys/wait.h>
#include <tebosdk/plugin.h>

#include "base/deadline.h"
#include "tests/test.h"

namespace {

// Asked for its version, the script prints it and ends there through exec; with another option the
// body runs. The version is the format of the shell's printf, so "1.0\\n" in a test prints 1.0 and
// a line end.
void PutPlugin(const std::string &path, const std::string &script, const char *version = "1.0") {
  Put(path, Format("#!/bin/sh\n[ $1 != --sdk-mod-ver ] || exec printf '%s'\n%s\n", version, script.c_str()));
}

PTLIBPLUGIN OpenRun(const char *module, const char *event) {
  PTLIBPLUGIN run;
  EQUAL(TLIBPluginSDKInit(module, event, &run), 0);
  EQUAL(TLIBPluginHasInit(run), 1);
  return run;
}

// An empty result means that no plug-in was accepted for this module and event, which the tests
// below rely on.
std::string Names(const char *module, const char *event) {
  PTLIBPLUGIN run = OpenRun(module, event);
  std::string names;
  for (int i = 0; i < run->plugins->count; i++) names += std::string(i ? " " : "") + run->plugins->items[i];
  TLIBPluginExit(run);
  return names;
}

}  // namespace

// Each answer is offered to three modules, and those that accept it are collected in alphabetical
// order. 1.0 suits user and volume, 2.0 only share. Blanks around the version and further lines
// don't matter, but an empty first line, a missing minor number or a higher one rules the plug-in
// out.
TEST("a plug-in runs for the modules whose interface it was made for") {
  const struct {
    const char *printed, *modules;
  } cases[] = {
      {"1.0\\n", "user volume "},
      {"  1.0 \\nmore\\n", "user volume "},
      {"1.1\\n", ""},
      {"2.0\\n", "share "},
      {"2.1\\n", ""},
      {"1\\n", ""},
      {"\\n1.0\\n", ""},
      {"", ""},
  };
  for (const auto &each : cases) {
    PutPlugin("/usr/libexec/volume/mount/plugin", "", each.printed);
    std::string modules;
    for (const char *module : {"share", "user", "volume"})
      if (!Names(module, "volume/mount").empty()) modules += std::string(module) + ' ';
    // The printed version stands on both sides, so that a mismatch shows which case it belongs to.
    EQUAL(each.printed + (": " + modules), each.printed + (": " + std::string(each.modules)));
  }
}

// The whole path decides, not the file name: "/usr/libexec" sorts before "/usr/local", so c comes
// before a. The scripts are created in another order to show that this doesn't count.
TEST("plug-ins are found in both folders, in the order of their paths") {
  PutPlugin("/usr/local/libexec/user_set/a", "");
  PutPlugin("/usr/libexec/user_set/c", "");
  PutPlugin("/usr/libexec/user_set/b", "");
  Put("/usr/libexec/user_set/README", "no plug-in");
  Shell("mkdir /usr/libexec/user_set/folder");
  EQUAL(Names("user", "user_set"), "/usr/libexec/user_set/b /usr/libexec/user_set/c /usr/local/libexec/user_set/a");
  EQUAL(Names("user", "user_delete"), "");
}

TEST("only the modules of the table can open a run") {
  // An error set beforehand, with its line, must still be there after the refused calls at the
  // end.
  TLIBCErrSetEx(kErrNotFound, "caller.c", 7);
  PTLIBPLUGIN run;
  for (const char *module : {"", "users", static_cast<const char *>(nullptr)}) {
    EQUAL(TLIBPluginSDKInit(module, "user_set", &run), -1);
    // On the first pass run has no value yet, so the null must come from the failed call itself.
    EQUAL(run, nullptr);
  }
  EQUAL(TLIBPluginSDKInit("user", nullptr, &run), -1);
  EQUAL(TLIBPluginSDKInit("user", "user_set", nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrNotFound);
  EQUAL(TLIBCErrorGetLine(), 7);
}

TEST("a plug-in knows the facts of the change and nothing else of its caller") {
  // /proc/$$/environ holds the environment as it was handed over at the start, in its order and
  // without what the shell adds itself.
  PutPlugin("/usr/libexec/user_set/a",
            "echo $* > /tmp/options\n"
            "tr '\\0' '\\n' < /proc/$$/environ > /tmp/environment\n"
            "ls -l /proc/$$/fd > /tmp/files\n");
  Put("/tmp/private", "");
  const int file = open("/tmp/private", O_RDWR);  // it does not end with an exec
  // The private file also becomes standard input and standard error, so it would show up in the
  // plug-in's list if these two were simply inherited.
  for (const int standard : {STDIN_FILENO, STDERR_FILENO}) CHECK(dup2(file, standard) == standard);
  setenv("CALLER", "1", 1);

  PTLIBPLUGIN run = OpenRun("user", "user_set");
  // The null in the middle keeps its number: USER_NUM is 3, and USER_2 is left out while "a b" is
  // still USER_3.
  const char *users[] = {"anna", nullptr, "a b=\"c\""};
  const int codes[] = {0, 0xD00};
  EQUAL(TLIBPluginSetArg(run, "TYPE", "old"), 0);
  // The second value replaces the first, and an empty one counts as a value: the plug-in gets
  // "TYPE=".
  EQUAL(TLIBPluginSetArg(run, "TYPE", ""), 0);
  EQUAL(TLIBPluginSetArgByInt(run, "RESULT", -1), 0);
  EQUAL(TLIBPluginSetArgByArray(run, "USER", users, 3), 0);
  EQUAL(TLIBPluginSetArgByTeboErrArray(run, "ERROR", codes, 2), 0);
  EQUAL(TLIBPluginAction(SDK_PLUGIN_PRE, run), 0);
  EQUAL(Text("/tmp/options"), "--pre\n");
  EQUAL(Text("/tmp/environment"),
        "PATH=/sbin:/bin:/usr/sbin:/usr/bin:/usr/tebo/sbin:/usr/tebo/bin:/usr/local/sbin:/usr/local/bin\n"
        "TYPE=\nRESULT=-1\nUSER_NUM=3\nUSER_1=anna\nUSER_3=a b=\"c\"\nERROR_NUM=2\nERROR_1=0x0000\nERROR_2=0x0D00\n");
  EQUAL(Text("/tmp/files").find("/tmp/private"), std::string::npos);

  // A PATH among the facts takes the place of the default one at the head of the environment, and
  // the earlier facts stay for a second stage of the same run.
  EQUAL(TLIBPluginSetArg(run, "PATH", "/bin:/mine"), 0);
  EQUAL(TLIBPluginAction(SDK_PLUGIN_PRE, run), 0);
  CHECK(Text("/tmp/environment").starts_with("PATH=/bin:/mine\nTYPE="));
  TLIBPluginExit(run);
}

TEST("a fact without a name or a value is refused and records nothing") {
  PTLIBPLUGIN run = OpenRun("user", "user_set");
  const char *users[] = {"anna"};
  EQUAL(TLIBPluginSetArg(nullptr, "NAME", "value"), -1);
  EQUAL(TLIBPluginSetArg(run, nullptr, "value"), -1);
  EQUAL(TLIBPluginSetArg(run, "", "value"), -1);
  EQUAL(TLIBPluginSetArg(run, "NAME", nullptr), -1);
  EQUAL(TLIBPluginSetArgByArray(run, "", users, 1), -1);
  EQUAL(TLIBPluginSetArgByArray(run, nullptr, users, 1), -1);
  EQUAL(TLIBPluginSetArgByTeboErrArray(run, "ERROR", nullptr, 1), -1);
  // No pair at all: the refused arrays haven't left their count behind either, such as ERROR_NUM.
  EQUAL(TLIBCSzHashPairNum(run->arguments), 0);
  EQUAL(TLIBCErrGet(), 0);
  TLIBPluginExit(run);
}

TEST("the pre stage fails with any of its plug-ins, after all of them have ended") {
  const char *first = "/usr/libexec/user_set/a";
  const struct {
    const char *script;
    mode_t mode;  // 0: removed
    int result;
  } cases[] = {{"exit 0", 0755, 0}, {"exit 3", 0755, -1}, {"kill -KILL $$", 0755, -1}, {"", 0644, -1}, {"", 0, -1}};
  // This one ends 0.2 seconds after its start, so /tmp/ended exists only if the stage waited for
  // it although the first one had failed long before.
  PutPlugin("/usr/libexec/user_set/b", "sleep 0.2; touch /tmp/ended");
  for (const auto &each : cases) {
    // With SIG_IGN the kernel drops the exit status of children, so a plain wait would miss "exit
    // 3". The stage must learn it all the same and put the caller's setting back, which the second
    // call of signal checks.
    for (const auto childEnds : {SIG_DFL, SIG_IGN}) {  // many daemons ignore how their children end
      PutPlugin(first, each.script);
      PTLIBPLUGIN run = OpenRun("user", "user_set");
      // The run has already accepted the plug-in; only now does it lose its execute permission or
      // vanish, so the start itself fails.
      EQUAL(each.mode ? chmod(first, each.mode) : unlink(first), 0);
      TLIBCErrSetEx(kErrNotFound, "caller.c", 7);
      signal(SIGCHLD, childEnds);
      const int result = TLIBPluginAction(SDK_PLUGIN_PRE, run);
      CHECK(signal(SIGCHLD, SIG_DFL) == childEnds);
      EQUAL(Format("%s, mode %o: %d", each.script, each.mode, result),
            Format("%s, mode %o: %d", each.script, each.mode, each.result));
      EQUAL(TLIBCErrGet(), kErrNotFound);
      EQUAL(unlink("/tmp/ended"), 0);
      unlink(first);
      TLIBPluginExit(run);
    }
  }
}

TEST("a program that hangs, or leaves a daemon with its output, holds up no change for ever") {
  // If something does hang, the alarm ends the test.
  alarm(200);
  PutPlugin("/usr/libexec/volume/unmount/slow", "sleep 65", "1.0");
  const pid_t unmount = fork();  // before which they have more time
  // This child runs its 65 seconds beside the rest of the test, and its exit status 0, checked at
  // the end, means that the long plug-in was allowed to finish.
  if (unmount == 0) _exit(TLIBPluginAction(SDK_PLUGIN_PRE, OpenRun("volume", "volume/unmount")) != 0);

  // Neither script tells a version. The first ends but leaves a process that holds its output
  // open, the second closes its output but goes on, so waiting for only one of the two events
  // would hang.
  Put("/usr/libexec/user_set/daemon", "#!/bin/sh\nsleep 1000 &\n");
  Put("/usr/libexec/user_set/closed", "#!/bin/sh\nexec > /dev/null\nsleep 1003\n");
  const Deadline soon(8);
  EQUAL(Names("user", "user_set"), "");
  CHECK(!soon.IsOver());
  Put("/usr/libexec/user_set/silent", "#!/bin/sh\nsleep 1001\n");
  // It answers the version at once and hangs only at its work, so it is in the run and makes the
  // pre stage fail.
  PutPlugin("/usr/libexec/user_set/slow", "exec sleep 1002");
  PTLIBPLUGIN run = OpenRun("user", "user_set");
  EQUAL(run->plugins->count, 1);
  EQUAL(run->plugins->items[0], "/usr/libexec/user_set/slow");
  EQUAL(TLIBPluginAction(SDK_PLUGIN_PRE, run), -1);
  TLIBPluginExit(run);
  // What was only asked whether it is a plug-in has ended; a daemon, and a plug-in at its work, go on.
  EQUAL(Shell("pgrep -f 'sleep 100' -a | grep -o 'sleep 100[0-3]$' | sort -u"), "sleep 1000\nsleep 1002\n");
  int status;
  CHECK(waitpid(unmount, &status, 0) == unmount);
  EQUAL(status, 0);
}

TEST("the post stage waits only in a blocking run") {
  // Opening a fifo for reading blocks until somebody writes, so the plug-in can't end before the
  // test lets it.
  Shell("mkfifo /tmp/gate");
  // The versions split the two: user gets only a, whose post stage isn't waited for, and share
  // gets only b, whose stage is.
  PutPlugin("/usr/libexec/event/a", "read go < /tmp/gate; touch /tmp/ended", "1.0");
  PutPlugin("/usr/libexec/event/b", "sleep 0.2; touch /tmp/blocking$1", "2.0");

  PTLIBPLUGIN run = OpenRun("user", "event");
  EQUAL(TLIBPluginAction(SDK_PLUGIN_POST, run), 0);
  TLIBPluginExit(run);
  CHECK(access("/tmp/ended", F_OK) != 0);
  Shell("echo go > /tmp/gate; until [ -e /tmp/ended ]; do sleep 0.01; done");

  run = OpenRun("share", "event");
  EQUAL(TLIBPluginAction(SDK_PLUGIN_POST, run), 0);
  EQUAL(access("/tmp/blocking--post", F_OK), 0);
  TLIBPluginExit(run);
}

TEST("plug-ins outlive a caller that is killed, and nothing else of it does") {
  const struct {
    const char *module, *version;
    int stage;
    bool killsGroup;
  } cases[] = {{"user", "1.0", SDK_PLUGIN_POST, true},
               {"share", "2.0", SDK_PLUGIN_POST, true},
               {"user", "1.0", SDK_PLUGIN_PRE, false}};
  Shell("mkfifo /tmp/gate");
  for (const auto &each : cases) {
    PutPlugin("/usr/libexec/event/a", "touch /tmp/begun; read go < /tmp/gate; touch /tmp/ended", each.version);
    const pid_t caller = fork();
    if (caller == 0) {
      // A process group of its own lets the test kill the caller with all that stayed in its
      // group, without hitting itself.
      setpgid(0, 0);
      signal(SIGIO, SIG_IGN);
      TLIBPluginAction(each.stage, OpenRun(each.module, "event"));
      pause();
    }
    Shell("until [ -e /tmp/begun ]; do sleep 0.01; done");
    EQUAL(kill(each.killsGroup ? -caller : caller, SIGKILL), 0);
    EQUAL(waitpid(caller, nullptr, 0), caller);
    pid_t alive[9];
    // Up to 5 seconds (500 times 10 ms) for helpers of the dead caller to go; they would carry the
    // same process name.
    for (int i = 0; i < 500 && TLIBCPs("cases", alive, 9) > 1; i++) usleep(10000);
    EQUAL(TLIBCPs("cases", alive, 9), 1);  // this process
    // The plug-in still waits at the gate. If it had died with its caller, nobody would read and
    // this would block.
    Shell("echo go > /tmp/gate; until [ -e /tmp/ended ]; do sleep 0.01; done; rm /tmp/begun /tmp/ended");
  }
}

TEST("a disabled run and an unknown stage run nothing") {
  PutPlugin("/usr/libexec/user_set/a", "touch /tmp/ran");
  PTLIBPLUGIN run = OpenRun("user", "user_set");
  TLIBCErrSetEx(kErrNotFound, "caller.c", 7);
  EQUAL(TLIBPluginAction(3, run), -1);
  EQUAL(TLIBCErrGet(), kErrNotFound);
  EQUAL(TLIBPluginDisable(run), 0);
  EQUAL(TLIBPluginHasInit(run), 0);
  EQUAL(TLIBPluginAction(SDK_PLUGIN_PRE, run), 0);
  // A null run counts as a disabled one here and in TLIBPluginExit, but TLIBPluginDisable refuses
  // it and, unlike the unknown stage above, sets the error.
  EQUAL(TLIBPluginAction(SDK_PLUGIN_PRE, nullptr), 0);
  CHECK(access("/tmp/ran", F_OK) != 0);
  TLIBPluginExit(run);
  TLIBPluginExit(nullptr);
  EQUAL(TLIBPluginDisable(nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
}

KERNEL_TEST("plug-ins of a confined caller run unconfined, its other programs don't") {
  Shell("mountpoint -q /sys/kernel/security || mount -t securityfs security /sys/kernel/security");
  Put("/tmp/profile",
      "profile caller flags=(attach_disconnected) { file, capability, change_profile, signal, unix, }\n");
  Shell("apparmor_parser --replace --skip-cache /tmp/profile 2>&1");
  // The script ignores its option, so it notes its profile twice: once when asked for its version
  // and once at the pre stage. Hence two lines at the end.
  Put("/usr/libexec/user_set/a", "#!/bin/sh\ncat /proc/self/attr/current >> /tmp/plugin\necho 1.0\n");
  EQUAL(aa_change_profile("caller"), 0);
  PTLIBPLUGIN run = OpenRun("user", "user_set");
  EQUAL(Shell("cat /proc/self/attr/current"), "caller (enforce)\n");
  EQUAL(TLIBPluginAction(SDK_PLUGIN_PRE, run), 0);
  // Asked again after the stage: the change of profile must hold for the plug-ins alone and not
  // stick to the caller.
  EQUAL(Shell("cat /proc/self/attr/current"), "caller (enforce)\n");
  EQUAL(Text("/tmp/plugin"), "unconfined\nunconfined\n");
  TLIBPluginExit(run);
}
