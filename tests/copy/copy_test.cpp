/*
 * Builds the file systems, trees and files with metadata that the tests of copies start from,
 * mostly by shell commands, and compares trees by packing both into tar archives. The tests mount
 * first, then fill, copy and compare. Mounts, devices, foreign owners and trusted attributes all
 * need root.
 */
#include "tests/copy/copy_test.h"

#include <tebosdk/ea.h>

#include "common/owned.h"
#include "tests/emulated.h"

// The image lies beside the folder and is sparse, so 600M take room below only as far as they are
// written.
void MountNew(const std::string &type, const std::string &folder, const std::string &size) {
  const std::string image = folder + ".img";
  Shell("mkdir -p " + folder + " && truncate -s " + size + ' ' + image + " && mkfs." + type + ' ' + image +
        " > /dev/null 2>&1 && mount -o loop " + image + ' ' + folder);
}

void NeedsTracing() {
  if (IsEmulated()) TestSkipped("the emulator traces no processes");
}

void MakeTree(const std::string &folder) {
  // The order matters: chown clears set-user-ID bits, so program gets its mode after its owner,
  // and times are set last because making entries in a folder changes that folder's time. With
  // "set -e" a command that fails ends the script instead of leaving a poorer tree.
  Shell("mkdir -p " + folder + " && cd " + folder + R"sh( && exec 2>&1 && set -e
    mkdir -p a/b/c empty closed shared inherited
    head -c 3000000 /dev/urandom > a/large
    echo small > a/b/small
    touch a/b/c/nothing "$(printf 'odd \n\t"*?:<>|\\ name')" "$(printf 'x%.0s' $(seq 255))" "Grüße 日本"
    truncate -s 20M holes && echo middle | dd of=holes bs=1M seek=7 conv=notrunc status=none
    truncate -s 5M hole
    ln a/large a/b/twin && ln a/large twin
    ln -s a/large link && ln -s /nowhere/at/all lost && ln -s a folder && ln a/b/small empty/second
    mkfifo pipe && mknod device c 1 3
    chown 1000:2000 a/large a/b link && chown -h 5:6 lost && chown 7:8 closed shared
    chmod 0555 closed && chmod 3775 shared && chmod 0400 a/b/small
    cp /bin/true program && chown 9:9 program && chmod 6755 program
    setfattr -n user.color -v blue a/large && setfattr -n user.empty a/b && setfattr -n trusted.t -v 1 hole
    setfattr -n security.capability -v 0x0100000200200000000000000000000000000000 holes
    setfacl -m u:1234:rwx,g:99:r a/b/c/nothing && setfacl -d -m u:1234:rwx inherited && echo > inherited/child
    touch -h -d '1999-12-31 23:59:59.123456789' a/large lost a/b pipe
    touch -d '2037-12-31 00:00:00.5' a && touch -d '1965-05-05' a/b/c/nothing)sh");
}

// Sorted names, numeric owners and no access or change times make the archives of like trees equal
// byte for byte. The lists are made just when cmp finds a difference, to show it before the shell
// ends with 1. The archives are written to /tmp, so neither tree may be /tmp itself.
void CheckSameTree(const std::string &folder, const std::string &expected) {
  Shell(
      "archive() { tar -C $1 -c --sort=name --numeric-owner --sparse --sparse-version=0.0 --acls --xattrs "
      "--xattrs-include='*' --format=posix --pax-option=exthdr.name=%f,delete=atime,delete=ctime . > $2; } && "
      "list() { tar -tv --full-time -f $1 > $1.list; } && cd /tmp && archive " +
      folder + " got && archive " + expected +
      " wanted && cmp got wanted && exit; list got; list wanted; diff got.list wanted.list; exit 1");
}

void MakeFileWithMetadata(const std::string &path) {
  Put(path, "text");
  const Fd attributes(TEBOEAOpen(EA_LAYOUT_FILE, path.c_str(), EA_STREAM, O_RDWR | O_CREAT, 0));
  const Owned<TEBOEAS, TEBOEASClose> stream(TEBOEASOpen(attributes.Get(), EAS_LOCK_WRITE));
  CHECK(stream);
  EQUAL(TEBOEASWrite(stream.get(), "color", "red", 3, 0, 0), 3);
  EQUAL(TEBOEAEADirFSFInfoWrite(path.c_str(), "TEXTedit________________________"), 0);
  // This opens without O_CREAT, so the Finder info has to be written first. The bytes put at 46
  // are a big-endian 4, as many bytes as "fork" has.
  const Fd resource(TEBOEAOpen(EA_LAYOUT_FILE, path.c_str(), EA_RESOURCE, O_RDWR, 0));
  CHECK(pwrite(resource.Get(), "\0\0\0\4", 4, 46) == 4 && pwrite(resource.Get(), "fork", 4, 82) == 4);
}
