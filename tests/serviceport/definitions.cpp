/*
 * Checks how a change of a service's ports reaches its definition file, the firewall and the
 * router, and what is left of it when one of them refuses or the caller is killed. Set() turns a
 * text such as "5100/tcp" into a list of ports and stores it as Change() describes. PutTools()
 * puts scripts in the place of the outside tools that log what they are asked; Done() returns that
 * log and deletes it, so the next call shows only what came after. PortsOf() asks the firewall's
 * list of services for the result.
 */
#include <tebosdk/error.h>
#include <tebosdk/firewall.h>
#include <tebosdk/serviceport.h>

#include "base/system.h"
#include "tests/faults.h"
#include "tests/meanwhile.h"
#include "tests/test.h"

namespace {

constexpr char kFile[] = "/usr/local/etc/services.d/chat.sc", kWall[] = "/etc/firewall/global.conf",
               kRouter[] = "/etc/portforward/rule.conf";

// With restart = 2 the tools are told of a change; a test below sets 1 and finds the log empty.
// updates picks what is changed, and callers overwrite file and section to speak of another
// service.
TEBO_SERVICE_CONF_SET_INFO Change(int operation, int updates) {
  return {.restart = 2,
          .targets = SERVICE_PORT_TELL_ROUTER,
          .operation = operation,
          .updates = updates,
          .file = "chat.sc",
          .section = "chat",
          .folder = SERVICE_PORT_PACKAGES};
}

// The list of ports belongs to this function and is freed whether the change succeeds or not. name
// goes into the definition itself and may differ from change.section, which one test uses to ask
// under another name.
int Set(const TEBO_SERVICE_CONF_SET_INFO &change, const char *ports, const char *name = "chat", int forward = 1) {
  TEBO_SERVICE_CONF_SECTION section = {.title = "Chat", .desc = "Talk", .portForward = forward};
  CopyText(section.name, sizeof section.name, name);
  EQUAL(TEBOServiceConfPortsGet(ports, SERVICE_PORT_DESTINATION, &section.dstPorts), 0);
  const int result = TLIBServiceConfSectionSet(&change, &section);
  TEBOServiceConfPortsFree(section.dstPorts);
  return result;
}

// Both tools write down what they are asked; the router's answers are in a file.
void PutTools() {
  // The last command gives the exit status: 0 as long as /tmp/refuse doesn't exist, and with it
  // only for --hup. So a refusal hits --set and --delete, but a reload still works.
  Put("/usr/tebo/sbin/teboroutertool",
      "#!/bin/sh\necho \"router $*\" >> /tmp/done\ncat /tmp/answer 2> /dev/null\n[ ! -e /tmp/refuse ] || [ $1 = --hup "
      "]\n");
  Put("/usr/tebo/sbin/tebofirewalltool", "#!/bin/sh\necho \"firewall $*\" >> /tmp/done\n");
  Put("/usr/tebo/etc/rc.d/S01tc.sh", "#!/bin/sh\necho \"limits $*\" >> /tmp/done\n");
  Put("/tmp/answer", "ok\n");
}
std::string Done() { return Shell("cat /tmp/done 2> /dev/null; rm -f /tmp/done"); }

// Gives the number of the protocol and then the ports, as in "1 5100-5110 99", or "none" for an
// unknown service. found points into the list, so the text has to be complete before the list is
// freed.
std::string PortsOf(const char *service) {
  TEBO_FW_SERVICE *services = nullptr;
  CHECK(TEBOFwServiceEnum(&services) >= 16);
  const TEBO_FW_SERVICE *found = TEBOFWServiceFind(services, service);
  std::string ports = found ? std::to_string(found->dstProtocol) : "none";
  for (int i = 0; found && i < found->dstPorts->count; i++) ports.append(" ").append(found->dstPorts->items[i]);
  TEBOFwServiceFree(services);
  return ports;
}

}  // namespace

TEST("a router that never answers keeps nobody from changing ports for long") {
  PutTools();
  Put("/usr/tebo/sbin/teboroutertool", "#!/bin/sh\ntouch /tmp/asked\nexec sleep 1000\n");
  // The script put in its place drops the first two arguments and allows one second, and one more
  // before the kill, so the test needn't sit out the real limit.
  Shell("mv /usr/bin/timeout /tmp");
  Put("/usr/bin/timeout", "#!/bin/sh\nshift 2\nexec /tmp/timeout -k 1 1 \"$@\"\n");  // less patient
  // pause() keeps this caller alive after its change. If it ended, its end alone could free a
  // lock, and the test wouldn't show that the change itself lets others through.
  const Meanwhile others([] {
    Set(Change(SERVICE_PORT_ADD, SERVICE_PORT_ROUTER | SERVICE_PORT_FILE), "5100/tcp");
    pause();
  });
  while (access("/tmp/asked", F_OK) != 0) usleep(1000);
  auto video = Change(SERVICE_PORT_ADD, SERVICE_PORT_FILE);
  CopyText(video.file, sizeof video.file, "video.sc");
  CopyText(video.section, sizeof video.section, "video");
  EQUAL(Set(video, "4000/tcp", "video"), 0);
}

TEST("a service gets ports that nobody has, and the firewall and the router know them") {
  PutTools();
  constexpr int kAll = SERVICE_PORT_ROUTER | SERVICE_PORT_FILE;
  // The range is given backwards and comes out as 5100-5110. The router gets the ports in rising
  // order, 99 first, while the definition keeps the order of the request.
  EQUAL(Set(Change(SERVICE_PORT_ADD, kAll), "5110:5100,99/tcp"), 0);
  EQUAL(Done(), "router --set chat 99,5100-5110 tcp yes\nfirewall --reload\nrouter --hup\n");
  EQUAL(PortsOf("chat"), "1 5100-5110 99");
  Shell(std::string("echo colour=blue >> ") + kFile);
  EQUAL(Set(Change(SERVICE_PORT_ADD, SERVICE_PORT_FILE), "5000/tcp"), 0);  // its own ports are free
  CHECK(Text(kFile).find("colour=\"blue\"") != std::string::npos);
  EQUAL(PortsOf("chat"), "1 5000");
  for (const auto &[forward, line] : {std::pair(0, "port_forward=\"no\""), std::pair(1, "port_forward=\"yes\"")}) {
    EQUAL(Set(Change(SERVICE_PORT_ADD, SERVICE_PORT_FILE), "5000/tcp", "chat", forward), 0);
    CHECK(Text(kFile).find(line) != std::string::npos);
  }

  auto other = Change(SERVICE_PORT_ADD, kAll);
  CopyText(other.file, sizeof other.file, "video.sc");
  CopyText(other.section, sizeof other.section, "group");
  // The range from 4000 to 6000 includes 5000, which chat holds by now.
  EQUAL(Set(other, "4000:6000/tcp", "video"), -1);
  EQUAL(TLIBCErrGet(), kErrPresent);
  // The tool still exits with 0, so only the text of its answer tells that the router has refused.
  // The definition must not stay behind then.
  Put("/tmp/answer", "Exceed max router rule");
  EQUAL(Set(other, "6000/tcp", "video"), -1);
  EQUAL(access("/usr/local/etc/services.d/video.sc", F_OK), -1);
  Put("/tmp/answer", "ok\n");
  Put(kRouter, "[1]\nservice_id=mail\n");  // nobody can tell which ports that takes
  EQUAL(Set(other, "6000/tcp", "video"), -1);
  EQUAL(TLIBCErrGet(), kErrMalformed);
  Shell(std::string("rm ") + kRouter);
  for (int i = 0; i < 2; i++) EQUAL(Set(other, "6000/tcp", "video"), 0);  // the request has another name for it
  EQUAL(PortsOf("video"), "1 6000");

  // A name becomes a section's heading, and "a]\n[ssh" would end its own heading and open a
  // section for ssh.
  for (const char *name : {"", "a b", "a]\n[ssh", "a/b"}) EQUAL(Set(other, "6001/tcp", name), -1);
  for (const char *file : {"", "../x", "..", "a\nb"}) {
    CopyText(other.file, sizeof other.file, file);
    EQUAL(Set(other, "6001/tcp", "x"), -1);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
}

TEST("the firewall lets a service through at its new ports, and no longer at the old ones") {
  PutTools();
  Put(kWall, "");
  auto change = Change(SERVICE_PORT_ADD, SERVICE_PORT_FIREWALL | SERVICE_PORT_FILE);
  EQUAL(Set(change, "5100/tcp"), 0);
  EQUAL(Done(), "firewall --reload\nrouter --hup\n");
  TEBO_SERVICE_CONF_PORT *ports = nullptr;
  EQUAL(TEBOServiceConfPortsGet("5200/tcp", SERVICE_PORT_DESTINATION, &ports), 0);
  Put("/etc/tc_rules.dump", "");  // traffic is limited
  EQUAL(TLIBServiceConfPortsSet(&change, ports), 0);
  EQUAL(Done(), "firewall --reload\nlimits force-reload /etc/tc\nrouter --hup\n");
  Put("/tmp/answer", "Exceed max router rule");  // what is stored is in force also then
  change.updates = SERVICE_PORT_ROUTER | SERVICE_PORT_FILE;
  EQUAL(TLIBServiceConfPortsSet(&change, ports), -1);
  EQUAL(Done(), "router --set chat 5200 tcp yes\nfirewall --reload\nlimits force-reload /etc/tc\n");
  change.restart = 1;
  change.updates = SERVICE_PORT_FIREWALL | SERVICE_PORT_FILE;
  EQUAL(TLIBServiceConfPortsSet(&change, ports), 0);
  EQUAL(Done(), "");
  change.restart = 2;
  Put("/usr/tebo/sbin/tebofirewalltool", "#!/bin/sh\nexit 1\n");
  EQUAL(TLIBServiceConfPortsSet(&change, ports), 0);  // they are stored all the same
  change = Change(SERVICE_PORT_REMOVE, SERVICE_PORT_FILE);
  Done();
  EQUAL(TLIBServiceConfRemove(&change), 0);
  // No firewall line is here because its tool was replaced above by a script that logs nothing.
  EQUAL(Done(), "router --hup\nlimits force-reload /etc/tc\n");
  TEBOServiceConfPortsFree(ports);
}

TEST("a file of definitions is installed, malformed parts of it are left out, and its ports can be changed") {
  PutTools();
  // Only [mail] is complete: [my mail] has a space in its name, [none] has no ports, and 99999 is
  // above 65535. The title key is split at its colon into tree and leaf_mail, and YES counts as
  // yes in capitals, too.
  Put("/tmp/mail.sc",
      "[global]\nsupport_key=supportmail\n[mail]\ntitle=Mail\ntitle_key=tree : leaf_mail\ndesc=Mail\nport_forward=YES\n"
      "dst.ports=25,143/tcp\n[my mail]\ntitle=a\ndesc=a\ndst.ports=1\n[none]\ntitle=a\ndesc=a\n[bad]\ntitle=a\ndesc=a\n"
      "dst.ports=99999\n");
  Put("/tmp/empty.sc", "[global]\nversion=2\n");
  for (const char *file : {"/tmp/mail.sc", "/tmp/mail.sc", "/tmp/empty.sc"})
    EQUAL(TEBOServiceConfInstall(file, SERVICE_PORT_SYSTEM), 0);
  EQUAL(TEBOServiceConfInstall("/tmp/none.sc", SERVICE_PORT_SYSTEM), -1);
  EQUAL(Done(), "firewall --reload\nfirewall --reload\nfirewall --reload\n");
  TEBO_SERVICE_CONF *files = nullptr;
  EQUAL(TEBOServiceConfEnum(&files, SERVICE_PORT_SYSTEM | SERVICE_PORT_PACKAGES), 1);
  EQUAL(files->version, 1);
  EQUAL(files->supportKey, "supportmail");
  const TEBO_SERVICE_CONF_SECTION &mail = *files->sections;
  EQUAL(Format("%s %s %s %d", mail.name, mail.titleSection, mail.titleKey, mail.portForward), "mail tree leaf_mail 1");
  EQUAL(mail.next, nullptr);
  TEBO_SERVICE_CONF_SECTION *copy = nullptr;
  EQUAL(TEBOServiceComposeSectionInfo(&mail, &copy), 0);
  // The first entry of the list is 143, not 25, as the result "1 25 993" shows. The copy is
  // separate from files and is freed on its own.
  copy->dstPorts->begin = 993;
  // bash is copied so that the process bears the name upnpd. The test waits for /tmp/ready because
  // a HUP that came before the trap was set would end the process. The trap runs only between two
  // sleeps, so /tmp/told is waited for as well.
  Shell(
      "cp $(command -v bash) /tmp/upnpd; /tmp/upnpd -c 'trap \"touch /tmp/told\" HUP; touch /tmp/ready; while :; do "
      "sleep 0.1; done' > /dev/null 2>&1 & echo $! > /run/upnpd.pid; until [ -e /tmp/ready ]; do sleep 0.05; done");
  EQUAL(TEBOServiceConfSectionPortSet(SERVICE_PORT_SYSTEM, "mail.sc", "mail", copy->dstPorts), 0);
  EQUAL(Done(), "firewall --reload\n");
  EQUAL(PortsOf("mail"), "1 25 993");
  Shell("timeout 9 sh -c 'until [ -e /tmp/told ]; do sleep 0.05; done'");  // the router hears of them, too
  Shell("mv /usr/tebo/sbin/tebofirewalltool /tmp");
  copy->dstPorts->begin = 994;
  EQUAL(TEBOServiceConfSectionPortSet(SERVICE_PORT_SYSTEM, "mail.sc", "mail", copy->dstPorts), -1);
  EQUAL(PortsOf("mail"), "1 25 993");
  copy->dstPorts->begin = 70000;
  EQUAL(TEBOServiceConfSectionPortSet(SERVICE_PORT_SYSTEM, "mail.sc", "mail", copy->dstPorts), -1);
  EQUAL(TEBOServiceConfSectionPortSet(SERVICE_PORT_SYSTEM, "none.sc", "mail", copy->dstPorts), -1);
  TEBOServiceConfSectionFree(copy);
  TEBOServiceConfFree(files);
}

TEST("ports that the firewall refuses aren't stored, and what others write meanwhile stays") {
  const auto set = [](const char *section, const char *text) {
    TEBO_SERVICE_CONF_PORT *ports = nullptr;
    EQUAL(TEBOServiceConfPortsGet(text, SERVICE_PORT_DESTINATION, &ports), 0);
    const int result = TEBOServiceConfSectionPortSet(SERVICE_PORT_PACKAGES, "chat.sc", section, ports);
    TEBOServiceConfPortsFree(ports);
    return result;
  };
  const std::string old = "[chat]\ntitle=a\ndesc=a\nsrc.ports=5000/tcp\n[video]\ntitle=a\ndst.ports=7000/tcp\n";
  Put(kFile, old);
  Put("/usr/tebo/sbin/tebofirewalltool",
      Format("#!/bin/sh\ncp %s /tmp/seen\ntouch /tmp/asked\nsleep 0.5\nexit 1\n", kFile));
  {
    const Meanwhile other([&] {
      set("chat", "8011/tcp");
      pause();
    });
    while (access("/tmp/asked", F_OK) != 0) usleep(1000);
    EQUAL(set("video", "8012/tcp"), -1);
  }
  EQUAL(Text(kFile), old);
  // The tool overwrites /tmp/seen whenever it runs, so this is what its last run saw: the old
  // text, with neither 8011 nor 8012 in it.
  EQUAL(Text("/tmp/seen"), old);
  // The sed stands for somebody who writes to the file during the call. It finds 8011 there, so
  // the new ports are in the file while the firewall is asked; after the refusal, putting the old
  // text back would wipe out 8013.
  Put("/usr/tebo/sbin/tebofirewalltool", Format("#!/bin/sh\nsed -i s/8011/8013/ %s\nexit 1\n", kFile));
  EQUAL(set("video", "8011/tcp"), -1);
  CHECK(Text(kFile).ends_with("dst.ports=8013/tcp\n"));
}

TEST("a service loses its ports everywhere or nowhere") {
  PutTools();
  constexpr int kAll = SERVICE_PORT_FIREWALL | SERVICE_PORT_ROUTER | SERVICE_PORT_FILE;
  const auto rule = [](int id, const char *ports) {
    return Format(
        "[RULE_%05d]\n\tname=a\n\tports=%s\n\tenabled=1\n\tsource=all\n\tdestination=all\n\tprotocol=1\n\tallow=0\n",
        id, ports);
  };
  const std::string policy = "[ADAPTER_global]\n\t policy=1 \n";
  const std::string rules = policy + rule(1, "SYS:chat") + rule(2, "SYS:ssh,chat");
  // Each round needs all three files as at the start. The patterns with a star also clear copies
  // that lie beside them.
  const auto put = [&] {
    Shell("rm -rf /etc/firewall* /usr/local/etc/services.d*");
    Put(kWall, rules);
    Put(kFile, "[global]\nversion=1\n[chat]\ntitle=a\ndesc=a\ndst.ports=5000\n");
    Put(kRouter, "[1]\nservice_id=chat\n");
  };
  const auto remove = Change(SERVICE_PORT_REMOVE, kAll);
  put();
  const std::string file = Text(kFile);
  EQUAL(TLIBFwServCheckExist("chat"), 1);
  EQUAL(TLIBFwServCheckExist("cha"), 0);
  Put("/tmp/refuse", "");
  for (const auto call : {TLIBServiceConfSectionRemove, TLIBServiceConfRemove}) {
    EQUAL(call(&remove), -1);
    EQUAL(Text(kFile) + Text(kWall), file + rules);
    CHECK(Done().ends_with("firewall --reload\n"));
  }
  // Somebody makes a rule while a removal fails.
  const std::string more = rules + rule(3, "SYS:ftp"), tool = Text("/usr/tebo/sbin/teboroutertool");
  Put("/tmp/more", more);
  // The text goes in at the end of the script's first line, so the cp runs before anything else in
  // it. The firewall's rules thus change during the removal, and undoing that must not drop rule
  // 3.
  Put("/usr/tebo/sbin/teboroutertool", std::string(tool).insert(tool.find('\n'), Format("\ncp /tmp/more %s", kWall)));
  EQUAL(TLIBServiceConfSectionRemove(&remove), -1);
  EQUAL(Text(kFile) + Text(kWall), file + more);
  // The router has lost the rule already, and somebody may have given it another one since.
  for (const std::string others : {"", "[2]\nservice_id=mail\n"}) {
    put();
    Put("/tmp/others", others);
    // Asked to delete, this tool empties the router's file and succeeds. Asked for something else,
    // it adds what is in /tmp/others, once only, and fails. The removal then has to put back the
    // rule of chat if the file is still empty, and to leave the file alone if another rule has
    // come.
    Put("/usr/tebo/sbin/teboroutertool",
        Format("#!/bin/sh\n[ $1 != --delete ] || exec truncate -s 0 %s\ncat /tmp/others >> %s\n> /tmp/others\nexit 1\n",
               kRouter, kRouter));
    EQUAL(TLIBServiceConfSectionRemove(&remove), -1);
    EQUAL(Text(kRouter), others.empty() ? "[1]\nservice_id=chat\n" : others);
  }
  Put("/usr/tebo/sbin/teboroutertool", tool);
  put();
  Shell("rm /tmp/refuse /tmp/done");
  EQUAL(TLIBServiceConfSectionRemove(&remove), 0);
  EQUAL(Done(), "router --delete chat\nrouter --hup\nfirewall --reload\n");
  EQUAL(access(kFile, F_OK), -1);
  // Rule 1 named only chat and goes entirely. Rule 2 keeps ssh and moves up to number 1, so the
  // numbers have no gap.
  EQUAL(Text(kWall), policy + rule(1, "SYS:ssh"));
  for (const auto call : {TLIBServiceConfSectionRemove, TLIBServiceConfRemove}) EQUAL(call(&remove), 0);
  EQUAL(Shell("ls -d /etc/*.tmp.* /usr/local/etc/*.tmp.* /etc/portforward/*.tmp.* 2> /dev/null | cat"), "");

  // Interrupted anywhere, each file is as it was or as it is to be, and the next try completes it.
  put();
  SpoilEachWrite(
      kKilled, [&] { return TLIBServiceConfSectionRemove(&remove) == 0; },
      [&](bool, bool) {
        CHECK(access(kFile, F_OK) != 0 || Text(kFile) == file);
        CHECK(Text(kWall).find("SYS:ssh") != std::string::npos);
        EQUAL(TLIBServiceConfSectionRemove(&remove), 0);
        EQUAL(access(kFile, F_OK), -1);
        EQUAL(TLIBFwServCheckExist("chat"), 0);
        put();
      });
  // Unlike a killed caller, one whose write is refused can still clean up, so a failure here has
  // to leave the old text in both files.
  SpoilEachWrite(
      kRefused, [&] { return TLIBServiceConfSectionRemove(&remove) == 0; },
      [&](bool, bool done) {
        if (done) EQUAL(access(kFile, F_OK), -1);
        if (!done) EQUAL(Text(kFile) + Text(kWall), file + rules);
        put();
      });
}

TEST("what a change of ports may touch comes back from its copy as it was, and in force") {
  PutTools();
  const auto change = Change(SERVICE_PORT_ADD, SERVICE_PORT_FIREWALL | SERVICE_PORT_ROUTER | SERVICE_PORT_FILE);
  const auto all = [] { return Shell("grep -r . /usr/local/etc/services.d* /etc/firewall* /etc/portforward | sort"); };
  for (const char *path : {kFile, kWall, kRouter}) Put(path, "old\n");
  const std::string old = all();
  // This folder bears the number of the running process, so it could be taken for its own copy. It
  // was made after old was read, so the comparison below also fails if it is restored or left
  // lying.
  Put(Format("/etc/firewall.tmp.%d/eth0.conf", getpid()), "of an older process\n");
  EQUAL(TLIBServiceConfBackup(&change), 0);
  // eth1.conf is new and has to vanish again, while the router's file, deleted next, has to come
  // back.
  for (const char *path : {kFile, kWall, "/etc/firewall/eth1.conf"}) Put(path, "new\n");
  Shell(std::string("rm ") + kRouter);
  for (int i = 0; i < 2; i++) EQUAL(TLIBServiceConfRestore(&change), 0);
  EQUAL(Done(), "firewall --reload\nfirewall --reload\n");
  EQUAL(all(), old);
  EQUAL(TLIBServiceConfBackup(&change), 0);
  EQUAL(TLIBServiceBackupConfDelete(&change), 0);
  EQUAL(all(), old);
}

TEST("a definition that is written anew is the old one or the new one, whatever interrupts") {
  PutTools();
  const auto change = Change(SERVICE_PORT_ADD, SERVICE_PORT_FILE);
  const std::string other = "[other]\ntitle=a\ndesc=a\ndst.ports=7000/tcp\n";
  const auto put = [&] { Put(kFile, other + "[chat]\ntitle=a\ndesc=a\ndst.ports=5000/tcp\n"); };
  // After a success only 5001 will do; after a failure 5000 is right as well, but "none" or a
  // mixture never is. The section other shares the file and has to come through untouched.
  const auto check = [&](bool, bool done) {
    EQUAL(PortsOf("other"), "1 7000");
    const std::string ports = PortsOf("chat");
    CHECK(ports == "1 5001" || (!done && ports == "1 5000"));
    put();
  };
  put();
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [&] { return Set(change, "5001/tcp") == 0; }, check);
}
