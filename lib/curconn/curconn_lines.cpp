// What the servers' logs say, in one form.
#include "common/common.h"

#include <tebosdk/curconn.h>
#include <tebosdk/share.h>

#include "common/local_time.h"

namespace {

struct Connection {
  std::string_view pid, start, address, user, service;  // the start in seconds
  int type;
};

int PutLine(const Connection &connection, char *out, int size) {
  char time[20];
  const auto start = ParseNumber<time_t>(connection.start);
  if (!start || TEBOCurConnCovertTimeFmt(*start, time, sizeof time) < 0) return -1;
  const auto text = [](std::string_view field) { return std::string(field); };
  const std::string line = text(connection.pid) + '\t' + time + '\t' + text(connection.address) + '\t' +
                           text(connection.user) + '\t' + text(connection.service) + '\t' +
                           std::to_string(connection.type);
  if (!out || size < 1 || line.size() >= static_cast<size_t>(size)) return RECORD(kErrNoSpace);
  CopyText(out, static_cast<size_t>(size), line);
  return 0;
}

std::vector<std::string_view> Fields(const char *line) { return Split(std::string_view(line ? line : ""), "\t\n"); }

int PutTransfer(int type, const char *line, char *out, int size) {
  const auto fields = Fields(line);
  if (fields.size() < 4) return -1;
  const std::string_view service =
      fields.size() == 5 ? fields[4] : std::string_view(type == CURCONN_FTP ? "FTP Service" : "SFTP Service");
  return PutLine({fields[0], fields[1], fields[3], fields[2], service, type}, out, size);
}

}  // namespace

int TEBOCurConnCovertTimeFmt(time_t time, char *text, size_t size) {
  const tm local = LocalTime(time);
  if (!text || !local.tm_mday || strftime(text, size, "%Y/%m/%d %H:%M:%S", &local) == 0) return RECORD(kErrFailure);
  return 0;
}

int TEBOCurConnProcSmb(const char *line, char *out, int size) {
  const auto fields = Fields(line);
  return fields.size() < 5 ? -1
                           : PutLine({fields[0], fields[1], fields[3], fields[2], fields[4], CURCONN_SMB}, out, size);
}

int TEBOCurConnProcNfs(const char *line, char *out, int size) {
  const auto fields = Fields(line);
  if (fields.size() < 3) return -1;
  const std::string path(fields[1]);
  const char *name = BaseName(path);
  return PutLine({"0", fields[2], fields[0], "-", BlTLIBIsShareName(name) ? name : path.c_str(), CURCONN_NFS}, out,
                 size);
}

int TEBOCurConnProcApp(const char *line, char *out, int size) {
  const auto fields = Fields(line);
  if (fields.size() < 4) return -1;
  const std::string_view service =
      fields.size() > 4 ? fields[4].substr(0, fields[4].size() - 1) : std::string_view("Apple login");
  return PutLine({fields[0], fields[1], fields[3], fields[2], service, CURCONN_AFP}, out, size);
}

int TEBOCurConnProcFTP(const char *line, char *out, int size) { return PutTransfer(CURCONN_FTP, line, out, size); }
int TEBOCurConnProcSFTP(const char *line, char *out, int size) { return PutTransfer(CURCONN_SFTP, line, out, size); }
