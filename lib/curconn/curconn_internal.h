#pragma once

#include <tebosdk/curconn.h>

inline constexpr char kNfsLog[] = "/var/tmp/nfs_cur_con.log", kAfpLog[] = "/tmp/apple/AT_LOG",
                      kFtpLog[] = "/var/tmp/ftp_cur_con.log", kSftpLog[] = "/var/tmp/sftp_cur_con.log";
inline constexpr unsigned kSftpLock = 0x80000000;  // the SFTP server takes it, too
