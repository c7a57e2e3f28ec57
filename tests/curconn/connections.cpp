#include <tebosdk/curconn.h>

#include "base/deadline.h"
#include "tests/system_log.h"

namespace {

// Waits until these are the connections of a kind: "user address service", each in a line, without their times.
void ExpectConnections(int type, const char *expected) {
  std::string text;
  for (Deadline end(60);;) {
    TEBO_CURCONN *all;
    const int count = TEBOCurConnGet(&all);
    CHECK(count >= 0);
    text.clear();
    for (int i = 0; i < count; i++) {
      if (all[i].type != type) continue;
      text += Format("%s %s %s\n", all[i].user, all[i].address, all[i].service);
      CHECK(strlen(all[i].time) == strlen("2026/12/24 18:30:00") && strncmp(all[i].time, "20", 2) == 0);
    }
    free(all);
    if (text == expected) return;
    if (!end.Sleep()) EQUAL(text, expected);
  }
}

}  // namespace

TEST("clients of the file server and who has logged in are found") {
  Shell(
      "ip link set lo up; mkdir -p /srv/files /run/samba /run/sshd /root/.ssh; chmod 777 /srv/files; : > /run/utmp; "
      "useradd -m -s /bin/sh ann; ssh-keygen -q -N '' -f /root/.ssh/id_ed25519 -t ed25519; install -d -o ann -m 700 "
      "/home/ann/.ssh; install -o ann -m 600 /root/.ssh/id_ed25519.pub /home/ann/.ssh/authorized_keys; "
      "mkfifo /tmp/slow");
  Put("/etc/samba/smb.conf",
      "[global]\nmap to guest=bad user\nsmb ports=445\n[my files]\npath=/srv/files\nguest ok=yes\nwriteable=yes\n");
  Shell("smbd -D < /dev/null > /dev/null 2>&1; /usr/sbin/sshd");
  Shell(
      "(exec 3<> /tmp/slow; sleep 1; exec smbclient -N '//127.0.0.1/my files' -c 'put /tmp/slow letter') > /dev/null "
      "2>&1 "
      "< /dev/null & (sleep 30 | ssh -tt -o StrictHostKeyChecking=no ann@127.0.0.1) > /dev/null 2>&1 &");
  ExpectConnections(CURCONN_SMB, "nobody 127.0.0.1 my files\n");
  ExpectConnections(CURCONN_SSH, "ann 127.0.0.1 -\n");
  Shell("sleep 30 | ssh ann@127.0.0.1 cat > /dev/null 2>&1 & sleep 30 | sftp ann@127.0.0.1 > /dev/null 2>&1 &");
  ExpectConnections(CURCONN_SSH, "ann 127.0.0.1 -\nann 127.0.0.1 -\n");
  ExpectConnections(CURCONN_SFTP, "ann 127.0.0.1 SFTP Service\n");
}

TEST("who only carries a tunnel is connected by SSH, and the file server's clocks are this machine's") {
  Shell(
      "ip link set lo up; mkdir -p /run/sshd /root/.ssh; : > /run/utmp; useradd -m -s /bin/sh ann; "
      "ssh-keygen -q -N '' -f /root/.ssh/id_ed25519 -t ed25519; install -d -o ann -m 700 /home/ann/.ssh; "
      "install -o ann -m 600 /root/.ssh/id_ed25519.pub /home/ann/.ssh/authorized_keys; /usr/sbin/sshd; "
      "ssh -N -o StrictHostKeyChecking=no ann@127.0.0.1 > /dev/null 2>&1 &");
  ExpectConnections(CURCONN_SSH, "ann 127.0.0.1 -\n");

  Shell(
      "ln -sf /usr/share/zoneinfo/Asia/Tokyo /etc/localtime; cp /bin/sleep /tmp/smbd; /tmp/smbd 60 > /dev/null 2>&1 &");
  Shell("rm /usr/bin/smbstatus");
  Put("/usr/bin/smbstatus",
      "#!/bin/sh\necho "
      "'{\"sessions\":{\"1\":{\"username\":\"ann\"}},\"tcons\":{\"2\":{\"session_id\":\"1\",\"machine\":"
      "\"10.0.0.7\",\"service\":\"web\",\"server_id\":{\"pid\":\"7\"},\"connected_at\":\"2026-12-24T08:11:23.85-15:"
      "00\"}}}'\n");
  TEBO_CURCONN *connections;
  CHECK(TEBOCurConnGet(&connections) > 0);
  EQUAL(connections[0].time, "2026/12/24 08:11:23");
  free(connections);
}

TEST("clients of inetd's servers are found when they have logged in") {
  Shell(
      ": > /run/utmp; useradd -m -s /bin/sh ann; echo ann:secret | chpasswd; mkfifo /tmp/slow; printf "
      "'ftp stream tcp nowait root /usr/sbin/ftpd ftpd\\ntelnet stream tcp nowait root /usr/sbin/telnetd telnetd\\n' > "
      "/etc/inetd.conf; inetd; until [ $(ss -4Hltn | grep -cE ':2[13] ') = 2 ]; do sleep 0.1; done");
  Put("/tmp/telnet",
      "#!/usr/bin/python3 -Wignore\nimport telnetlib\nclient = telnetlib.Telnet('127.0.0.1')\n"
      "for asked, answer in (b'login: ', b'ann\\n'), (b'Password: ', b'secret\\n'):\n"
      "  client.read_until(asked)\n  client.write(answer)\nclient.read_all()\n");
  Shell(
      "exec > /dev/null 2>&1; sleep 100 > /tmp/slow & curl -sT /tmp/slow ftp://ann:secret@127.0.0.1/letter & "
      "sleep 100 | curl -s telnet://127.0.0.1:21 & /tmp/telnet &");
  ExpectConnections(CURCONN_FTP, "ann 127.0.0.1 FTP Service\n");
  ExpectConnections(CURCONN_TELNET, "ann 127.0.0.1 -\n");
}

TEST("servers that were never there are nothing to tell the log") {
  Shell("rm -rf /tmp/apple /var/tmp/*_cur_con.log");
  const SystemLog log;
  TEBO_CURCONN *connections = nullptr;
  for (int i = 0; i < 2; i++) {
    CHECK(TEBOCurConnGet(&connections) >= 0);
    free(connections);
  }
  EQUAL(log.Lines(), "");
  EQUAL(TLIBCErrGet(), 0);
}

TEST("servers' logs lose the connections that have ended") {
  Shell(
      "cp /bin/sleep /tmp/ftpd; (exec /tmp/ftpd 60) > /dev/null 2>&1 & echo $! > /tmp/pid; mkdir -p /tmp/apple; "
      "until pgrep -x ftpd; do sleep 0.05; done");
  const std::string pid(Trim(Text("/tmp/pid")));
  const std::string line = pid + "\t1700000000\tann\t10.0.0.7\n", other = pid + "\t1700000000\tbob\t10.0.0.8\n";
  for (const char *log : {"/var/tmp/ftp_cur_con.log", "/var/tmp/sftp_cur_con.log"})
    Put(log, std::string("999999\t1700000000\tbob\t10.0.0.8\n").append(line).append(other));
  ExpectConnections(CURCONN_FTP, "ann 10.0.0.7 FTP Service\n");
  EQUAL(Text("/var/tmp/ftp_cur_con.log"), line);
  ExpectConnections(CURCONN_SFTP, "ann 10.0.0.7 SFTP Service\nbob 10.0.0.8 SFTP Service\n");
  EQUAL(Text("/tmp/apple/AT_LOG"), "");
  EQUAL(TEBOCurConnCheckLog("/etc/passwd", "/tmp/x"), -1);

  // Somebody has made the folder before the server, and a link in it.
  Put("/etc/precious", "kept\n");
  Shell("rm /tmp/apple/AT_LOG; chown nobody /tmp/apple; ln -s /etc/precious /tmp/apple/AT_LOG");
  ExpectConnections(CURCONN_AFP, "");
  EQUAL(Text("/etc/precious"), "kept\n");
}

TEST("a server's line becomes a connection, or nothing when it says too little") {
  setenv("TZ", "UTC", 1);
  char line[128];
  const struct {
    int (*build)(const char *, char *, int);
    const char *line, *connection;
  } kCases[] = {
      {TEBOCurConnProcSmb, "7\t86400\tann\t10.0.0.7\tdocs", "7\t1970/01/02 00:00:00\t10.0.0.7\tann\tdocs\t4"},
      {TEBOCurConnProcSmb, "Service\tpid\tMachine\tConnected\tat", nullptr},
      {TEBOCurConnProcNfs, "10.0.0.7\t/volume1/docs\t86400", "0\t1970/01/02 00:00:00\t10.0.0.7\t-\tdocs\t12"},
      {TEBOCurConnProcNfs, "10.0.0.7\t/volume1/a:b\t86400", "0\t1970/01/02 00:00:00\t10.0.0.7\t-\t/volume1/a:b\t12"},
      {TEBOCurConnProcApp, "7\t86400\tann\t10.0.0.7", "7\t1970/01/02 00:00:00\t10.0.0.7\tann\tApple login\t5"},
      {TEBOCurConnProcApp, "7\t86400\tann\t10.0.0.7\tdocs;", "7\t1970/01/02 00:00:00\t10.0.0.7\tann\tdocs\t5"},
      {TEBOCurConnProcFTP, "7\t86400\tann\t10.0.0.7\tx\ty", "7\t1970/01/02 00:00:00\t10.0.0.7\tann\tFTP Service\t7"},
      {TEBOCurConnProcFTP, "7\t86400\tann", nullptr}};
  for (const auto &each : kCases) {
    EQUAL(each.build(each.line, line, sizeof line), each.connection ? 0 : -1);
    if (each.connection) EQUAL(line, each.connection);
  }
  EQUAL(TEBOCurConnProcSmb(kCases[0].line, line, 20), -1);
}
