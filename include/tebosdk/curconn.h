/* Who is connected to this machine right now, by which service, from where and since when. */
#ifndef TEBOSDK_CURCONN_H
#define TEBOSDK_CURCONN_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <time.h>

enum {
  CURCONN_SMB = 4,
  CURCONN_AFP = 5,
  CURCONN_FTP = 7,
  CURCONN_TELNET = 8,
  CURCONN_SSH = 10,
  CURCONN_LOGIN = 11, /* another login from elsewhere */
  CURCONN_NFS = 12,
  CURCONN_SFTP = 13
};

typedef struct TEBO_CURCONN {
  int32_t pid;   /* what serves the connection; 0 for NFS */
  char *time;    /* its start, as "2026/12/24 18:30:00" */
  char *address; /* of the client */
  char *user;    /* empty where nobody logs in */
  char *service; /* the share, a word for the service, or "-" */
  int32_t type;  /* CURCONN_... */
} TEBO_CURCONN;

TEBO_API_BEGIN

int TEBOCurConnGet(TEBO_CURCONN **connections); /* their number, or -1; one block, released with free() */

/* The steps of that. A line has a connection's pid, time, address, user, service and type, with tabs between them. */
int TEBOCurConnNFS4CurConGet(PTLIBSZLIST *lines); /* adds NFS clients that the server's log lacks. 0 or -1 */
/* Take connections that have ended out of a server's log: of AFP and FTP, 1 or -1; of SFTP, 0 or -1. */
int TEBOCurConnCheckLog(const char *log, const char *unused);
int TEBOCurConnRefresh(const char *log);
/* The line for one line of a server's log; 0, or -1 when that says too little. */
int TEBOCurConnProcSmb(const char *line, char *out, int size);
int TEBOCurConnProcNfs(const char *line, char *out, int size);
int TEBOCurConnProcApp(const char *line, char *out, int size);
int TEBOCurConnProcFTP(const char *line, char *out, int size);
int TEBOCurConnProcSFTP(const char *line, char *out, int size);
int TEBOCurConnCovertTimeFmt(time_t time, char *text, size_t size); /* 0, or -1 when it doesn't fit */

TEBO_API_END
#endif
