// Finding other machines, and whether they answer.
#include "common/common.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>

#include "base/deadline.h"
#include "net/net_internal.h"

namespace {

struct Found {
  sockaddr_storage address;
  socklen_t length;
};

std::vector<Found> AskDns(const char *host, const char *service) {
  addrinfo hints{}, *list = nullptr;
  // With no socket type given, getaddrinfo would list an address once for each type.
  hints.ai_socktype = SOCK_STREAM;
  std::vector<Found> found;
  if (getaddrinfo(host, service, &hints, &list) != 0) return found;
  for (const addrinfo *each = list; each; each = each->ai_next) {
    if (each->ai_family != AF_INET && each->ai_family != AF_INET6) continue;
    Found one{{}, each->ai_addrlen};
    memcpy(&one.address, each->ai_addr, each->ai_addrlen);
    found.push_back(one);
  }
  freeaddrinfo(list);
  return found;
}

// Machines that only know each other by their Windows names.
std::vector<Found> AskWindows(const std::string &host, int port) {
  std::vector<Found> found;
  // A leading dash would make nmblookup take the name for an option.
  if (host.empty() || host.starts_with('-')) return found;
  const ToolOutput output = RunForOutput({"/usr/bin/nmblookup", host});
  for (const std::string_view line : output.Lines()) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    // A port of -1 stands for none and becomes 0.
    address.sin_port = htons(static_cast<uint16_t>(std::max(port, 0)));
    const bool isAnswer = line.find(host + "<") != std::string_view::npos &&
                          inet_pton(AF_INET, std::string(Split(line).front()).c_str(), &address.sin_addr) == 1;
    if (!isAnswer) continue;
    Found one{{}, sizeof address};
    memcpy(&one.address, &address, sizeof address);
    found.push_back(one);
  }
  return found;
}

std::string AddressText(const Found &found) {
  char text[INET6_ADDRSTRLEN] = "";
  getnameinfo(reinterpret_cast<const sockaddr *>(&found.address), found.length, text, sizeof text, nullptr, 0,
              NI_NUMERICHOST);
  // A link-local address comes as "fe80::1%lan1", and the part from the percent sign on is cut
  // off. If getnameinfo fails, the text is empty.
  return std::string(text).substr(0, strcspn(text, "%"));
}

bool Answers(const Found &host, int seconds) {
  const Fd socket(::socket(host.address.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!socket) return false;
  if (connect(socket.Get(), reinterpret_cast<const sockaddr *>(&host.address), host.length) != 0) {
    // A connection under way makes the socket writable when it succeeds and also when it is
    // refused, so SO_ERROR has to tell which.
    pollfd state[] = {{socket.Get(), POLLOUT, 0}};
    int error = 0;
    socklen_t length = sizeof error;
    if (errno != EINPROGRESS || !Deadline(seconds).WaitFor(state) ||
        getsockopt(socket.Get(), SOL_SOCKET, SO_ERROR, &error, &length) != 0 || error)
      return false;
  }
  // Sends a single zero byte. Without MSG_NOSIGNAL a peer that has closed already would end the
  // process with SIGPIPE.
  send(socket.Get(), "", 1, MSG_NOSIGNAL);
  return true;
}

}  // namespace

int TEBONetLookupIPWithPort(const char *host, int port, NET_LOOKUP_ADDR *addresses, int size, int countAll) {
  const AsRoot root;
  if (!host) return 0;
  // Without an array nothing is stored, but countAll still gives the number. With three found and
  // a size of 2, two are stored and the result is 3 with countAll, else 2.
  const int room = addresses ? std::max(size, 0) : 0;
  if (addresses) std::fill_n(addresses, room, NET_LOOKUP_ADDR{});
  auto found = AskDns(host, port == -1 ? nullptr : std::to_string(port).c_str());
  // Names with a dot or colon are left to DNS.
  if (found.empty() && !strpbrk(host, ".:")) found = AskWindows(host, port);
  const int all = static_cast<int>(found.size()), stored = std::min(all, room);
  for (int i = 0; i < stored; i++) {
    CopyText(addresses[i].address, sizeof addresses[i].address, AddressText(found[i]));
    addresses[i].family = found[i].address.ss_family;
  }
  return countAll ? all : stored;
}

int TEBONetLookupIP(const char *host, NET_LOOKUP_ADDR *addresses, int size, int countAll) {
  return TEBONetLookupIPWithPort(host, -1, addresses, size, countAll);
}

int BlTLIBIsConnected(const char *host, int port, int seconds) {
  const AsRoot root;
  if (!host) return FAIL(kErrBadParameter, "bad parameter, szHost is NULL"), 0;
  // The time is given to each address anew, so three silent ones at 5 seconds can take 15.
  const auto answers = [seconds](const Found &each) { return Answers(each, seconds); };
  const auto found = AskDns(host, std::to_string(port).c_str());
  if (std::any_of(found.begin(), found.end(), answers)) return 1;
  // Windows names are asked also when DNS knew the host but no address of it answered, unlike in
  // TEBONetLookupIPWithPort.
  const auto windows = AskWindows(host, port);
  return std::any_of(windows.begin(), windows.end(), answers);
}
