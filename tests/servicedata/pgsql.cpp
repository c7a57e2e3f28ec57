/*
 * Moves a database folder between two ext4 volumes under strain: with a real PostgreSQL server and
 * a client that keeps inserting, with a fault at the writes of the move, and with a folder that a
 * killed move has left. Afterwards the rows are read through /var/services/pgsql, the link that
 * has to lead to the data wherever it lies.
 */
#include "tests/copy/copy_test.h"
#include "tests/faults.h"
#include "tests/service/services.h"

namespace {

constexpr const char *kDisks[] = {"/volumeUSB1/usbshare", "/volumeUSB2/usbshare"};

void PutDisks() {
  Put("/etc.defaults/teboinfo.conf", "supportusbline=\"yes\"\n");
  for (const char *disk : kDisks) MountNew("ext4", disk);
  Put("/usr/tebo/etc/volume_uuid.map", "/volumeUSB1/usbshare=\"one\"\n/volumeUSB2/usbshare=\"two\"\n");
}

}  // namespace

TEST("a database moves while its clients write, and has every row that it confirmed") {
  PutDisks();
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, kDisks[0]), 0);
  EQUAL(Shell("stat -L -c '%U %a' /var/services/pgsql"), "postgres 700\n");
  Shell(
      "mkdir -p /etc/init && install -d -o postgres /run/postgresql && install platform/tools/initctl /sbin/initctl && "
      "setpriv --reuid postgres --regid postgres "
      "--clear-groups /usr/lib/postgresql/15/bin/initdb -N -A trust -D /var/services/pgsql/ > /dev/null");
  Put("/etc/init/pgsql.conf",
      "exec setpriv --reuid postgres --regid postgres --clear-groups /usr/lib/postgresql/15/bin/postgres -D "
      "/var/services/pgsql/ -k /tmp -c external_pid_file=/run/postgresql/postmaster.pid\nkill signal INT\nkill timeout "
      "60\n");
  Put("/etc/init/notes.conf", "exec sleep 1000\n");
  PutService("pgsql", "");
  PutService("notes", "\"pgsql\"");
  for (const char *service : {"pgsql", "notes"}) EQUAL(TLIBServiceStart(service, 0), 0);
  const std::string ask = "psql -h /tmp -U postgres -qAtc ";
  Shell("until " + ask + "'create table note (text text)' 2> /dev/null; do sleep 0.1; done");
  // The line is added only after psql has succeeded, so /tmp/confirmed counts the rows that the
  // server has confirmed. Inserts that fail while the server is down for the move add none.
  Shell("(while [ ! -e /tmp/end ]; do " + ask +
        "\"insert into note values ('a')\" && echo >> /tmp/confirmed; done) "
        "> /dev/null 2>&1 &");
  Shell("until [ -e /tmp/confirmed ]; do sleep 0.1; done");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, kDisks[1]), 0);
  for (const char *service : {"pgsql", "notes"}) EQUAL(TLIBServiceIsRunning(service), 1);
  Shell("until " + ask + "'select 1' 2> /dev/null; do sleep 0.1; done; touch /tmp/end; sleep 1");
  EQUAL(Shell(ask + "'select count(*) from note'"), Shell("wc -l < /tmp/confirmed"));
  EQUAL(Shell("ls /volumeUSB1/usbshare/@sharebin/@database"), "");
  EQUAL(TLIBServiceStop("pgsql", 1), 0);
  EQUAL(TEBOServiceStatusGet(LEGACY_PGSQL), 0);
}

TEST("a move of data that is interrupted loses nothing, and what was on runs again") {
  PutInit();
  PutDisks();
  PutService("pgsql");
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, kDisks[0]), 0);
  Put("/var/services/pgsql/data/table", "rows\n");
  EQUAL(TLIBServiceStart("pgsql", 0), 0);
  // The index of the disk that has the data, so kDisks[1 - at] is the other one: 0 moves to 1,
  // then 1 to 0. It is turned over after each round, as the round completes the move itself if the
  // fault prevented it.
  int at = 0;
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [&] { return TEBOServiceSet(SERVICE_DATA_PGSQL, kDisks[1 - at]) == 0; },
        [&](bool, bool isMoved) {
          EQUAL(Text("/var/services/pgsql/data/table"), "rows\n");
          // Only a caller that was killed before the move was done may leave the service stopped.
          // After a refused write it has to run again without help.
          const bool isKilled = fault == kKilled && !isMoved;
          if (!isKilled) EQUAL(TLIBServiceIsRunning("pgsql"), 1);
          if (isKilled) Shell("rm -rf /run/teboservice /tmp/running/*");  // the system starts anew
          EQUAL(TLIBServiceIsEnabled("pgsql"), 1);
          EQUAL(TEBOServiceShareSet(SERVICE_DATA_PGSQL), 0);
          EQUAL(Shell("ls -A /volumeUSB?/usbshare/@sharebin/@database | grep 'leaving\\|new' || :"), "");
          if (isKilled) EQUAL(access("/etc/init/pgsql.override", F_OK), -1);
          EQUAL(TLIBServiceStart("pgsql", 0), 0);
          EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, kDisks[1 - at]), 0);
          EQUAL(TLIBServiceIsRunning("pgsql"), 1);
          EQUAL(Text("/var/services/pgsql/data/table"), "rows\n");
          at = 1 - at;
        },
        5, true);
}

TEST("old data that a killed move has left goes, and what has changed since in its new place stays") {
  PutDisks();
  EQUAL(TEBOServiceSet(SERVICE_DATA_PGSQL, kDisks[1]), 0);
  Put("/var/services/pgsql/table", "new");
  // The inode number and the time of birth identify the new folder. Inode 12 born at
  // 1700000000.500000000 gives 12-1700000000-500000000, which becomes part of the name of the old
  // folder below.
  const std::string copy = Shell("stat -Lc '%i-%.9W' /var/services/pgsql | tr . - | tr -d '\\n'");
  Put("/volumeUSB1/usbshare/@sharebin/@database/@leaving_pgsql." + copy + ".700.carried.1000/table", "late rows");
  EQUAL(TEBOServiceShareSet(SERVICE_DATA_PGSQL), 0);
  // The old folder is gone, but its table differs from the new one, so it is kept beside it under
  // a longer name.
  EQUAL(Shell("ls -A /volumeUSB1/usbshare/@sharebin/@database; cd /var/services/pgsql/ && cat table table*1*"),
        "newlate rows");
}
