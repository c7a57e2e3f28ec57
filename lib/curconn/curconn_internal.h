#pragma once

#include <tebosdk/curconn.h>

#include <optional>
#include <string>

inline constexpr char kNfsLog[] = "/var/tmp/nfs_cur_con.log", kAfpLog[] = "/tmp/apple/AT_LOG",
                      kFtpLog[] = "/var/tmp/ftp_cur_con.log", kSftpLog[] = "/var/tmp/sftp_cur_con.log";
inline constexpr unsigned kSftpLock = 0x80000000;  // the SFTP server takes it, too

// Nothing, with ENOENT, also where somebody else has put a file in the servers' place.
std::optional<std::string> ReadLog(const char *path);
