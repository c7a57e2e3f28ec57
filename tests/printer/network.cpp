/*
 * Tests the SDK's calls for network printers with this machine as the printer: it answers SNMP,
 * Avahi, port 9100 and IPP on the loopback address, while CUPS and Samba take the jobs. The first
 * test follows one queue from its discovery through setup, printing, a change of driver and killed
 * callers to its removal. Its steps build on the queues, files and stopped processes left by the
 * steps before, so their order matters. The other tests put scripts in place of the discovery
 * tools, or look closely at nptab and smb.conf.
 */
#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/printer.h>

#include "tests/meanwhile.h"
#include "tests/printer/print_server.h"

namespace {

constexpr char kIp[] = "127.0.0.1";

// This machine is a printer, too: it answers SNMP, announces itself and takes pages.
void StartPrinter() {
  Put("/tmp/snmpd.conf",
      "agentaddress udp:161\nrocommunity public\n"
      "override .1.3.6.1.4.1.99999.1.1 octet_str \"http://127.0.0.1/ipp://\"\n"
      "override .1.3.6.1.4.1.99999.1.5 octet_str \"MFG:Short;MDL:1;\"\n"
      "override .1.3.6.1.4.1.99999.1.3 octet_str 'MFG:ACME;CMD:PCL;MDL:The \"9\";CLS:PRINTER;DES:Laser;'\n"
      "override .1.3.6.1.4.1.99999.1.4 octet_str \"IPP://127.0.0.1:631/ipp/print\"\n");
  // The name has a semicolon and a quote in it, and each service names another maker, so a value
  // taken from the wrong record shows up as Web, IPP or x.
  Put("/etc/avahi/services/printer.service",
      "<service-group><name>ACME; \"9\"</name>"
      "<service><type>_http._tcp</type><port>9100</port><txt-record>usb_MFG=Web</txt-record></service>"
      "<service><type>_pdl-datastream._tcp</type><port>9100</port><txt-record>note=usb_MFG=x; left</txt-record>"
      "<txt-record>usb_MFG=ACMÉ;CMD:PDF</txt-record><txt-record>usb_MDL=The \"9\"</txt-record></service>"
      "<service><type>_ipp._tcp</type><port>631</port><txt-record>usb_MFG=IPP</txt-record></service></service-group>");
  // nc writes to /tmp/part and the file is renamed when the connection has ended, so /tmp/page
  // appears only as a whole.
  Shell(
      "mkdir -p /run/dbus; dbus-daemon --system --nopidfile --fork; avahi-daemon -D 2> /dev/null; "
      "MIBS= snmpd -C -c /tmp/snmpd.conf > /dev/null 2>&1; "
      "mkdir /tmp/ipp; ippeveprinter -r off -k -f application/pdf -d /tmp/ipp -p 631 ACME > /dev/null 2>&1 & "
      "while nc -l 9100 > /tmp/part; do mv /tmp/part /tmp/page; done > /dev/null 2>&1 &");
}

void StartSamba() {
  // There is no share for printers in it yet; TEBOPrinterNetUpdateConf has to add it.
  Put("/usr/tebo/etc/smb.conf",
      "[global]\nserver role = standalone server\nprivate dir = /tmp/samba\nlock directory = /tmp/samba\n"
      "state directory = /tmp/samba\ncache directory = /tmp/samba\npid directory = /tmp/samba\n"
      "ncalrpc dir = /tmp/samba/rpc\nlog file = /tmp/samba/log\nmap to guest = bad user\n");
  Shell(
      "mkdir -p /tmp/samba/rpc /var/services/printer; chmod 1777 /var/services/printer; chmod 755 /tmp; "
      "smbd -D -s /usr/tebo/etc/smb.conf; /usr/libexec/samba/samba-bgqd -D -s /usr/tebo/etc/smb.conf");
}

// An empty field stays visible between its bars, as in "socket||", and a lookup without a result
// gives "||||".
std::string Told(const NP_INFO &info) {
  return Format("%s|%s|%s|%s|%s", info.backend, info.remoteQueue, info.brand, info.model, info.deviceId);
}

}  // namespace

TEST("a network printer is found, gets a queue, and prints what comes from here and through Samba") {
  StartPrinter();
  PreparePrintServer();
  StartSamba();
  NP_INFO info{};
  EQUAL(TEBOPrinterNetInfoGetByIP(kIp, &info), 0);
  EQUAL(Told(info), "ipp|ipp/print|ACME|The \"9\"|MFG:ACME;CMD:PCL;MDL:The \"9\";CLS:PRINTER;DES:Laser;");
  info = {};
  // Avahi needs a while to announce the service. The loop ends as soon as the record with its text
  // is there, and fails after 100 tries.
  Shell("for i in $(seq 100); do ! avahi-browse -arpt | grep -q '^=.*;9100;.*note' || exit 0; sleep 0.1; done; exit 1");
  EQUAL(TEBOPrinterNetAvahiInfoGet(kIp, &info), 0);
  // The maker's name keeps its semicolon as the brand, but in the device ID, where a semicolon
  // ends a field, it becomes a comma.
  EQUAL(Told(info),
        "socket||ACMÉ;CMD:PDF|The \"9\"|MFG:ACMÉ,CMD:PDF;CMD:;MDL:The \"9\";CLS:PRINTER;DES:ACMÉ,CMD:PDF The \"9\";");
  // The known address is the beginning of this one, so only a comparison of whole addresses finds
  // nothing; 1 stands for that.
  EQUAL(TEBOPrinterNetAvahiInfoGet("127.0.0.10", &info), 1);
  char status[16];
  EQUAL(TEBOPrinterNetPingStatus(kIp, status, sizeof status), 0);
  EQUAL(status, "Online");
  EQUAL(TEBOPrinterNetPingStatus("192.0.2.1", status, sizeof status), 0);  // there is no route
  EQUAL(status, "Offline");

  NP_CONF printer{}, read{};
  CopyText(printer.address, sizeof printer.address, kIp);
  CopyText(printer.queue, sizeof printer.queue, "office");
  CopyText(printer.id, sizeof printer.id, "127.0.0.1-office");
  CopyText(printer.backend, sizeof printer.backend, info.backend);
  // An entry takes one line, so the line end is stored as a blank.
  CopyText(printer.brand, sizeof printer.brand, "two\nlines");
  EQUAL(TEBOPrinterNetIPCheck(kIp), 1);  // nobody is asked where there are no printers
  EQUAL(TEBOPrinterNetConfSetup(&printer, 0), 0);
  EQUAL(TEBOPrinterNetConfGet(printer.id, &read), 0);
  EQUAL(Format("%s|%s|%s|%s", read.address, read.queue, read.backend, read.brand), "127.0.0.1|office|socket|two lines");
  EQUAL(TEBOPrinterNetCupsAdd(&printer, nullptr), 0);
  EQUAL(TEBOPrinterNetUpdateConf(1, &printer), 0);
  EQUAL(TEBOPrinterIsActive(), 1);
  // An administrator's edit, made between two updates with the same printer.
  Shell("sed -i 's/All Printers/Mine/' /usr/tebo/etc/smb.conf");
  EQUAL(TEBOPrinterNetUpdateConf(1, &printer), 0);
  Shell("grep -q 'comment = Mine' /usr/tebo/etc/smb.conf");  // the share is the administrator's to change
  EQUAL(ListQueues(), "office: socket://127.0.0.1/\n");
  EQUAL(TEBOPrinterNetIPCheck(kIp), -1);
  EQUAL(TEBOPrinterNetIPCheck("127.0.0.10"), 1);
  // 1 is this name at this address, 2 a name already taken at another address, whatever its case,
  // and 0 a name without a queue, even if it is the beginning of one.
  EQUAL(TEBOPrinterNetCupsNameAndIPCheck(kIp, "office"), 1);
  EQUAL(TEBOPrinterNetCupsNameAndIPCheck("127.0.0.10", "Office"), 2);  // CUPS would change the one that is there
  EQUAL(TEBOPrinterNetCupsNameAndIPCheck(kIp, "offic"), 0);
  char id[64];
  EQUAL(TEBOPrinterCupsNameToPrinterId("office", id, sizeof id), 1);
  EQUAL(id, printer.id);

  Put("/tmp/file", "a page\n");
  EQUAL(TEBOPrinterCupsPrintFile(printer.id, "/tmp/file", nullptr, 0), 0);
  EQUAL(TakePage(), "a page\n");
  // Samba has run since before there was a printer.
  Shell(
      "for i in $(seq 300); do smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/office -N -c 'print /tmp/file' "
      "> /tmp/said 2>&1 && exit; sleep 0.1; done; cat /tmp/said; exit 1");
  // The same page once more, this time on its way through the Samba share.
  EQUAL(TakePage(), "a page\n");

  // The same queue now moves from the socket to IPP, and gets a driver made for the printer.
  CopyText(printer.backend, sizeof printer.backend, "ipp");
  CopyText(printer.remoteQueue, sizeof printer.remoteQueue, "ipp/print");
  // Its name looks like that of the numbered queues which exist during a setup, but it has no
  // number and must survive.
  Shell("lpadmin -p office-driver -v socket://127.0.0.1/");  // another queue
  EQUAL(TEBOPrinterNetCupsAdd(&printer, nullptr), 0);
  EQUAL(ListQueues(), "office: ipp://127.0.0.1/ipp/print\noffice-driver: socket://127.0.0.1/\n");
  Shell("lpadmin -x office-driver");
  Shell("until [ -e /etc/cups/ppd/office.ppd ]; do sleep 0.1; done");
  EQUAL(TEBOPrinterCupsPrintFile(printer.id, "/tmp/file", nullptr, 0), 0);
  // A PDF ends with an EOF mark, so the wait is over when the whole job has arrived.
  Shell("until tail -c 9 /tmp/ipp/*.pdf 2> /dev/null | grep -q EOF; do sleep 0.1; done");

  // Two set it up at once while it sleeps, and a third one is killed: it has its queue and no other.
  const auto add = [](const NP_CONF &conf) {
    // A child makes the call, so that several can run at once and one can be killed; its exit
    // status is 0 when the queue was set up.
    const pid_t caller = fork();
    if (caller == 0) _exit(TEBOPrinterNetCupsAdd(&conf, nullptr) != 0);
    return caller;
  };
  // A stopped printer still has its port open but gives no answer, which holds the setup at the
  // point where it asks.
  Shell("pkill -STOP ippeveprinter");
  const pid_t callers[] = {add(printer), add(printer)};
  // It may need most of a minute to wake up, which only "make test-faults" has.
  Shell(
      Format("until pgrep -x curl; do sleep 0.05; done; while pgrep -x curl; do sleep 0.05; done; sleep %d; "
             "pkill -CONT ippeveprinter",
             getenv("EVERY_FAULT") ? 45 : 0));
  for (const pid_t caller : callers) {
    int result;
    EQUAL(waitpid(caller, &result, 0), caller);
    EQUAL(result, 0);
  }
  Shell("pkill -STOP ippeveprinter");
  // Waits up to 600 rounds of 0.1 seconds for the queue that exists only during a setup, and
  // returns the number at the end of its name.
  const auto waitForDriver = [] {
    return Shell(
        "for i in $(seq 600); do lpstat -v | sed -n 's/.*driver-\\([0-9]*\\):.*/\\1/p' | grep . && exit; sleep 0.1; "
        "done; exit 1");
  };
  // After a power cut one can be set up again: nothing is left at its address.
  NP_CONF other = printer;
  // The whole 127 network leads to this machine, so it is the same printer at an address without a
  // queue.
  CopyText(other.address, sizeof other.address, "127.0.0.9");
  CopyText(other.queue, sizeof other.queue, "other");
  CopyText(other.id, sizeof other.id, "127.0.0.9-other");
  const pid_t cut = add(other);
  waitForDriver();
  // The temporary queue already has this address, but it doesn't count as a printer: 1 means that
  // the address is free.
  EQUAL(TEBOPrinterNetIPCheck(other.address), 1);  // whoever asks leaves it alone
  // The number is also the session of the processes at work, so all of them die at once and none
  // can tidy up, as in a power cut.
  Shell("pkill -KILL -s " + waitForDriver());
  EQUAL(waitpid(cut, nullptr, 0), cut);
  StopPrintServer();
  // Files in /run don't outlive a restart of the machine, so they are removed before CUPS starts
  // again.
  Shell("rm /run/*-driver-*; /usr/tebo/etc/rc.d/S55cupsd.sh start");
  EQUAL(TEBOPrinterNetIPCheck(other.address), 1);
  EQUAL(ListQueues(), "office: ipp://127.0.0.1/ipp/print\n");
  const pid_t killed = add(printer);
  waitForDriver();
  // Only the caller dies this time. The printer is woken afterwards, and the temporary queue must
  // go without anyone calling again.
  kill(killed, SIGKILL);
  EQUAL(waitpid(killed, nullptr, 0), killed);
  Shell("pkill -CONT ippeveprinter");
  Shell("for i in $(seq 600); do lpstat -v | grep -q driver- || exit 0; sleep 0.1; done; lpstat -v; exit 1");
  EQUAL(ListQueues(), "office: ipp://127.0.0.1/ipp/print\n");

  // One that is off tells no driver: the queue stays as it is, and a new one isn't made.
  Shell("pkill ippeveprinter; while nc -z 127.0.0.1 631; do sleep 0.1; done");
  const std::string driver = Text("/etc/cups/ppd/office.ppd");
  EQUAL(TEBOPrinterNetCupsAdd(&other, nullptr), -1);
  // A new path for the queue that exists: when the driver can't be had, both its old address and
  // its driver file must stay.
  CopyText(printer.remoteQueue, sizeof printer.remoteQueue, "ipp/new");
  EQUAL(TEBOPrinterNetCupsAdd(&printer, nullptr), -1);
  EQUAL(ListQueues(), "office: ipp://127.0.0.1/ipp/print\n");
  EQUAL(Text("/etc/cups/ppd/office.ppd"), driver);

  // An unknown kind of connection is refused as well, and the queue can still be removed by its
  // id.
  CopyText(printer.backend, sizeof printer.backend, "no such thing");
  EQUAL(TEBOPrinterNetCupsAdd(&printer, nullptr), -1);
  EQUAL(TEBOPrinterNetCupsRm(printer.id), 0);
  EQUAL(ListQueues(), "");
  // Samba drops the share some time after CUPS has lost the queue; the loop waits until it no
  // longer knows the name.
  Shell(
      "for i in $(seq 300); do smbclient -s /usr/tebo/etc/smb.conf //127.0.0.1/office -N -c 'print /tmp/file' "
      "> /tmp/said 2>&1; grep -q BAD_NETWORK_NAME /tmp/said && exit; sleep 0.1; done; cat /tmp/said; exit 1");
  // The address is that of the entry but the name isn't, so nothing may be removed. The next call
  // has both right and empties the table.
  CopyText(read.queue, sizeof read.queue, "other");
  EQUAL(TEBOPrinterNetUpdateConf(0, &read), 0);
  EQUAL(Text("/usr/tebo/etc/nptab"), "127.0.0.1=\"office\"\n");
  EQUAL(TEBOPrinterNetUpdateConf(0, &printer), 0);
  EQUAL(Text("/usr/tebo/etc/nptab"), "");
}

TEST("what printers announce is read by what they are, and not by what stands in their texts") {
  const struct {
    const char *listing;
    int result;
    const char *told;
  } cases[] = {
      // The web page has the printer's port; a text may hold semicolons, quotes and another address.
      {"=;e;IPv4;A;Internet Printer;local;a.local;10.0.0.7;631;\"rp=ipp/print\" \"note=x;10.0.0.8;631;y\" "
       "\"usb_mfg=A\" \"usb_MDL=B\"\n=;e;IPv4;A;Web Site;local;a.local;10.0.0.7;631;\n",
       0, "ipp|ipp/print|A|B|MFG:A;CMD:;MDL:B;CLS:PRINTER;DES:A B;"},
      {"=;e;IPv4;A;UNIX Printer;local;a.local;10.0.0.7;0;\"rp=raw\"\n", 1, "||||"},
      {"=;e;IPv4;A;_printer._tcp;local;a.local;10.0.0.7;515;\"rp=raw\" \"usb_CMD=PCL\"\n", 0,
       "lpd|raw|Not Found|Not Found|MFG:Not Found;CMD:PCL;MDL:Not Found;CLS:PRINTER;DES:Not Found Not Found;"},
      {"=;e;IPv4;A;PDL Printer;local;a.local;110.0.0.7;9100;\n+;e;IPv4;A;PDL Printer;local\n", 1, "||||"},
  };
  Put("/usr/tebo/sbin/avahi-browse", "#!/bin/sh\ncat /tmp/listing\n");
  for (const auto &each : cases) {
    Put("/tmp/listing", each.listing);
    NP_INFO info{};
    EQUAL(TEBOPrinterNetAvahiInfoGet("10.0.0.7", &info), each.result);
    EQUAL(Told(info), each.told);
  }
  // The first answer of a printer that wakes up has no name yet.
  Put("/usr/lib/cups/backend/bjnp",
      "#!/bin/sh\n[ ! -e /tmp/asked ] && touch /tmp/asked && echo 'network bjnp://10.0.0.7:8611 \"Unidentified "
      "printer\" \"x\" \"\"' && exit\necho 'network bjnp://10.0.0.7:8611 \"A B\" \"A B 1\" \"MFG:A;MDL:B;\"'\n");
  NP_INFO info{};
  // The script gives the nameless answer only once and notes that in /tmp/asked, so the right one
  // is had only by asking again.
  EQUAL(TEBOPrinterNetBjnpInfoGet("10.0.0.7", &info), 0);
  // The model comes from MDL in the device ID, which is B, not from the longer text "A B 1".
  EQUAL(Told(info), "bjnp||A|B|MFG:A;MDL:B;");
  EQUAL(TEBOPrinterNetBjnpInfoGet("10.0.0.70", &info), 1);
  // One that tells more and more is no printer.
  Put("/usr/tebo/sbin/snmpwalk", "#!/bin/sh\nexec head -c 30000000 /tmp/listing\n");
  // Each line would be a good device ID by itself, so it is the 30 million bytes that make the
  // call give up.
  Shell("yes 'x = STRING: \"MFG:A;MDL:B;\"' | head -c 30000000 > /tmp/listing");
  EQUAL(TEBOPrinterNetGetStringId("10.0.0.7", info.deviceId, sizeof info.deviceId), -1);
  // The SNMP tool would take this for a program to start.
  EQUAL(TEBOPrinterNetInfoGetByIP("std:/bin/true", &info), -1);
}

TEST("a printer that goes leaves its address to the one that has just got it") {
  // The share is there from the start, so the updates below are about the table alone.
  Put("/usr/tebo/etc/smb.conf", "[printers]\n\tprintable = yes\n");
  NP_CONF old = {}, next = {};
  for (NP_CONF *printer : {&old, &next}) CopyText(printer->address, sizeof printer->address, "10.0.0.9");
  CopyText(old.queue, sizeof old.queue, "old");
  CopyText(next.queue, sizeof next.queue, "next");
  // Somebody else keeps removing the old printer. A removal that found "old" at the address and
  // deleted the line only after "next" had taken it would lose the new entry.
  const Meanwhile others([&old] { TEBOPrinterNetUpdateConf(0, &old); });
  for (int i = 0; i < 200; i++) {
    EQUAL(TEBOPrinterNetUpdateConf(1, &old), 0);
    EQUAL(TEBOPrinterNetUpdateConf(1, &next), 0);
    // Leaves a removal that is under way 1.5 ms to do its harm before the table is read.
    usleep(1500);
    EQUAL(Text("/usr/tebo/etc/nptab"), "10.0.0.9=\"next\"\n");
  }
}

TEST("the share of printers that Samba gets opens nothing else of it") {
  // The file ends in a backslash and without a line end, so a section merely appended would become
  // part of the "hosts deny" value.
  Put("/usr/tebo/etc/smb.conf", "[global]\n\thosts deny = 10.1. \\");  // the line would go on
  NP_CONF printer = {};
  CopyText(printer.address, sizeof printer.address, "10.0.0.9");
  CopyText(printer.queue, sizeof printer.queue, "office");
  EQUAL(TEBOPrinterNetUpdateConf(1, &printer), 0);
  // testparm reads the file by Samba's own rules, so the checks see what the server would use and
  // not how the text looks.
  const auto value = [](const char *section, const char *key) {
    return Shell(Format("testparm -s --section-name=%s --parameter-name='%s' /usr/tebo/etc/smb.conf 2> /dev/null",
                        section, key));
  };
  EQUAL(value("global", "hosts deny"), "10.1.\n");
  // Guests may be let in by the section for printers, but the setting must not slip into the
  // global one, where it would hold for other shares.
  EQUAL(value("global", "guest ok"), "No\n");
  EQUAL(value("printers", "path"), "/var/services/printer\n");
}
