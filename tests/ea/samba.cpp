/*
 * Runs a Samba server on /tmp/data, puts a file with a resource fork there through smbclient, and
 * has TEBOEACopy bring the fork into an @eaDir folder. Then another fork goes the opposite way and
 * is fetched through smbclient. Both copies name FS_VFAT for the server's side. The client tries
 * again for some seconds, as the server may not listen yet.
 */
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>

#include "tests/caller.h"
#include "tests/test.h"

TEST("Samba reads the resource forks that we write for Macs, and we read Samba's") {
  CallAsItself();
  Put("/tmp/samba/smb.conf",
      "[global]\nstate directory = /tmp/samba\ncache directory = /tmp/samba\nlock directory = /tmp/samba\n"
      "pid directory = /tmp/samba\nprivate dir = /tmp/samba\nncalrpc dir = /tmp/samba/rpc\nlog file = /tmp/samba/log\n"
      "smb ports = 4455\nmap to guest = Bad User\nguest account = root\nvfs objects = fruit streams_xattr\n"
      "fruit:resource = file\n[data]\npath = /tmp/data\nguest ok = yes\nread only = no\n");
  Shell("mkdir -p /tmp/data /tmp/ours && smbd -D -s /tmp/samba/smb.conf < /dev/null > /dev/null 2>&1");
  const std::string client =
      "for i in $(seq 50); do smbclient -s /dev/null -N -p 4455 //127.0.0.1/data -c \"$command\" > /tmp/said 2>&1 && "
      "exit; "
      "sleep 0.1; done; cat /tmp/said; exit 1";
  Put("/tmp/text", "text");
  Put("/tmp/fork", "a fork from Samba");
  // The single quotes keep $DATA from the shell: it is part of the stream's name.
  Shell("command='put /tmp/text a; put /tmp/fork a:AFP_Resource:$DATA'; " + client);
  Put("/tmp/ours/a", "text");
  EQUAL(TEBOEACopy("/tmp/data/a", "/tmp/ours/a", 0, 0, FS_VFAT, FS_BTRFS, 0, 0), 0);
  const std::string resource = Text("/tmp/ours/@eaDir/a@TeboResource");
  // Before the fork lie 26 bytes of head, two entries of 12, and 32 of Finder info: 82.
  EQUAL(resource.substr(82), "a fork from Samba");

  Put("/tmp/data/b", "text");
  // Both texts have 17 bytes, so the length in the head still holds.
  Put("/tmp/ours/@eaDir/a@TeboResource", resource.substr(0, 82) + "a fork from us...");
  EQUAL(TEBOEACopy("/tmp/ours/a", "/tmp/data/b", 0, 0, FS_BTRFS, FS_VFAT, 0, 0), 0);
  Shell("command='get b:AFP_Resource:$DATA /tmp/got'; " + client);
  EQUAL(Text("/tmp/got"), "a fork from us...");
  Shell("kill $(cat /tmp/samba/smbd.pid)");
}
