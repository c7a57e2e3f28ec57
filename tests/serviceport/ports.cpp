#include <sys/socket.h>
#include <tebosdk/error.h>
#include <tebosdk/net.h>
#include <tebosdk/serviceport.h>

#include "tests/test.h"

namespace {

std::string Printed(const char *text) {
  TEBO_SERVICE_CONF_PORT *ports = nullptr;
  char list[64], protocols[8];
  if (TEBOServiceConfPortsGet(text, SERVICE_PORT_DESTINATION, &ports) < 0) return "refused";
  EQUAL(TLIBServiceConfPortsToStr(ports, list, sizeof list, protocols, sizeof protocols), 0);
  EQUAL(TLIBServiceConfPortsToStr(ports, list, sizeof list, protocols, 3), -1);
  TEBOServiceConfPortsFree(ports);
  return std::string(list) + '/' + protocols;
}

std::string Exported(TLIB_PORT_RANGE *set) {
  char *text = TLIBPortRangeExport(set);
  const std::string copy = text ? text : "none";
  TLIBCStrPut(text);
  return copy;
}

// Whether ports conflict, and which.
std::string Conflicts(const char *skip, const char *ports, const char *protocols, int with) {
  TEBO_SERVICE_CONF_PORT *found = nullptr;
  char list[64] = "", name[8];
  std::string result = std::to_string(TLIBIsPortConflict(skip, ports, protocols, with, &found));
  if (found) EQUAL(TLIBServiceConfPortsToStr(found, list, sizeof list, name, sizeof name), 0);
  TEBOServiceConfPortsFree(found);
  return result + ' ' + list;
}

}  // namespace

TEST("texts of ports are read as they are written, or refused") {
  const struct {
    const char *text, *printed;
  } cases[] = {{"80,443/tcp", "443,80/tcp"},
               {"1000:2000/UDP, tcp", "1000:2000/tcp,udp"},
               {"8080", "8080/tcp,udp"},
               {" 0 , 65535/", "65535,0/tcp,udp"},
               {"2000:1000/udp", "1000:2000/udp"},
               {"65536", "refused"},
               {"-1", "refused"},
               {"80 :90", "refused"},
               {"80,", "refused"},
               {"", "refused"},
               {"80/tcp,icmp", "refused"}};
  for (const auto &each : cases) EQUAL(Printed(each.text), each.printed);
}

TEST("a set of ports has each once, in ranges with gaps between them") {
  const struct {
    const char *set, *action, *ports, *result;
  } cases[] = {{"5", "add", "6:9", "5:9"},
               {"5:9,11:12", "add", "10", "5:12"},
               {"1,3,5:7", "add", "0:9", "0:9"},
               {"80, 8000:8010", "add", "8012:8011", "80,8000:8012"},
               {"5:12", "remove", "7:8", "5:6,9:12"},
               {"5:12", "remove", "12:20", "5:11"},
               {"5:12", "remove", "1:4", "5:12"},
               {"7", "remove", "7", "none"},
               {"1:10,20:30", "overlap", "5:25", "5:10,20:25"},
               {"1:10", "overlap", "11", "none"}};
  for (const auto &each : cases) {
    TLIB_PORT_RANGE *set = TLIBPortRangeCreate(), *other = TLIBPortRangeCreate(), *both = TLIBPortRangeCreate();
    EQUAL(TLIBPortRangeRemove(set, nullptr), -1);
    EQUAL(TLIBPortRangeImport(set, each.set), 0);
    EQUAL(TLIBPortRangeImport(other, each.ports), 0);
    const std::string_view action = each.action;
    EQUAL(action == "add"      ? TLIBPortRangeJoin(set, other)
          : action == "remove" ? TLIBPortRangeRemove(set, other->head)
                               : TLIBPortRangeOverlap(set, other, both),
          0);
    EQUAL(Exported(action == "overlap" ? both : set), each.result);
    for (TLIB_PORT_RANGE *one : {set, other, both}) TLIBPortRangeDestory(one);
  }
}

TEST("a port is taken when a rule, a service, a setting or a program has it, but for those of the service itself") {
  constexpr char kRules[] = "/etc/portforward/rule.conf";
  Put(kRules,
      "[1]\nservice_id=photo\nprotocol name=tcp\ns_port=8005,8008-8020\nr_port=9000\n"
      "[2]\nprotocol name=udp\ns_port=7000-7999\nr_port=7000\n");
  Put("/usr/local/etc/services.d/chat.sc", "[chat]\ntitle=Chat\ndesc=Chat\ndst.ports=\"5000:5010/tcp\"\n");
  Put("/etc/teboinfo.conf", "ftpport=\"2121\"\nftplowport=\"55000\"\nftphighport=\"55010\"\nhttpport=\"81\"\n");
  Put("/etc/httpd/sites-enabled-user/httpd-vhost.conf-user", "Listen 8088\n<VirtualHost *:8088>\n");
  const Fd server(socket(AF_INET, SOCK_STREAM, 0));
  EQUAL(listen(server.Get(), 1), 0);  // on a port that the kernel chooses
  int used, count = 1;
  EQUAL(TEBONetGetPortUsedInRange(&used, &count, 1, 65535, NET_PROTOCOL_TCP), 0);
  EQUAL(count, 1);
  const std::string open = std::to_string(used);
  enum { kRouter = 2, kServices = 4, kSettings = 8, kInUse = 16 };
  const struct {
    const char *skip, *ports, *protocols;
    int with;
    const char *result;
  } cases[] = {{"", "8000:8010", "tcp", kRouter, "1 8005,8008:8010"},
               {"photo", "8000:8010", "tcp", kRouter, "0 "},
               {"photo", "7500", "tcp", kRouter, "1 7500"},
               {"", "5005,80", "tcp", kServices, "1 80,5005"},
               {"web,http", "5010:5020,80", "tcp", kServices, "1 5010"},
               {"chat", "5002", "tcp", kServices, "0 "},
               {"", "5008", "udp", kServices, "0 "},
               {"", "412", "tcp", kServices, "1 "},
               {"", "400:420", "tcp", kServices, "0 "},
               {"", "2121,55005:55020", "tcp", kSettings, "1 2121,55005:55010"},
               {"ftp", "2121,55005", "tcp", kSettings, "0 "},
               {"http", "81", "tcp", kSettings, "0 "},
               {"", "8088", "tcp", kInUse, "1 "},
               {"http", "8088", "tcp", kInUse, "0 "},
               {"", open.c_str(), "tcp", kInUse, "1 "},
               {"", open.c_str(), "udp", kInUse, "0 "},
               {"", "0", "udp", kInUse, "-1 "},
               {"", "80", "icmp", kServices, "-1 "}};
  for (const auto &each : cases)
    EQUAL(each.ports + (": " + Conflicts(each.skip, each.ports, each.protocols, each.with)),
          std::string(each.ports) + ": " + each.result);
  Put("/usr/local/etc/services.d/own.sc", "[own]\ntitle=Own\ndesc=Own\ndst.ports=\"" + open + "/tcp\"\n");
  EQUAL(Conflicts("own", open.c_str(), "tcp", kInUse), "0 ");
  Put("/etc/teboinfo.conf", "ftpport=\"abc\"\nmaxvhost=\"101\"\n");
  EQUAL(Conflicts("", "80", "tcp", kSettings), "-1 ");
  EQUAL(Conflicts("", "80", "tcp", kInUse), "-1 ");
  Put(kRules, "[1]\ns_port=1\n");
  EQUAL(Conflicts("", "80", "tcp", kRouter), "-1 ");
}
