// Ports and protocols as texts: "80,5000:5010/tcp".
#include "common/common.h"

#include "serviceport/serviceport_internal.h"

// The order shows outside: PrintPorts writes "tcp,udp" by it, and the index functions below number
// the protocols by it, 0 for tcp and 1 for udp.
extern const TEBO_PROTOCOL_NAME gProtoTypeMapping[2] = {{SERVICE_PORT_TCP, "tcp"}, {SERVICE_PORT_UDP, "udp"}};

PortRange RangeOf(const TEBO_SERVICE_CONF_PORT &port) {
  // For a single port, kind 0, `end` is ignored, since PutPorts leaves it 0. Ends given the wrong
  // way round are put in order: 5010 and 5000 become 5000-5010.
  const auto [first, last] = std::minmax(port.begin, port.kind == 0 ? port.begin : port.end);
  return {first, last};
}

// Makes one record per range. If an allocation fails, the records made before stay in the list and
// are the caller's to free.
int PutPorts(const PortRanges &ranges, uint32_t direction, uint32_t protocol, TEBO_SERVICE_CONF_PORT **list,
             Place caller) {
  for (const auto &[first, last] : ranges) {
    ServicePorts port(NewRecord<TEBO_SERVICE_CONF_PORT>(caller));
    if (!port) return -1;
    // Equal ends make a single port: 80-80 becomes kind 0 with begin 80 and end 0, while 5000-5010
    // becomes kind 1 with both ends.
    const bool isRange = first != last;
    *port = {direction, isRange, protocol, first, isRange ? last : 0, nullptr};
    PutFirst(std::move(port), list);
  }
  return 0;
}

std::optional<PortTexts> PrintPorts(const TEBO_SERVICE_CONF_PORT *list, Place caller) {
  constexpr uint32_t kBoth = SERVICE_PORT_TCP | SERVICE_PORT_UDP;
  PortTexts texts;
  if (!list || !(list->protocol & kBoth))
    return TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line), std::nullopt;
  for (const TEBO_SERVICE_CONF_PORT *port = list; port; port = port->next) {
    // The texts have room for one set of protocols, so the first record speaks for all and any
    // other that differs is an error.
    if (port->protocol != list->protocol)
      return FAIL_AT(caller, kErrBadParameter, "Different protocol in port linked list"), std::nullopt;
    const auto [first, last] = RangeOf(*port);
    texts.ports += Format(first == last ? "%s%u" : "%s%u:%u", port == list ? "" : ",", first, last);
  }
  for (const auto &[bit, name] : gProtoTypeMapping)
    if (list->protocol & bit) texts.protocols.append(texts.protocols.empty() ? "" : ",").append(name);
  return texts;
}

int TEBOServiceConfPortsGet(const char *text, int direction, TEBO_SERVICE_CONF_PORT **list) {
  // The list must be empty at the start, as it is replaced at the end and not added to.
  if (INVALID(!text || !list || *list || (direction != SERVICE_PORT_SOURCE && direction != SERVICE_PORT_DESTINATION)))
    return -1;
  const std::string_view all(text);
  const size_t slash = all.find('/');
  // "80,443/tcp" is split at the slash. Without one the protocols are an empty text, which the
  // parser takes as both.
  std::string protocols(slash == std::string_view::npos ? "" : all.substr(slash + 1));
  const int mask = TLIBServiceConfProtocolParse(protocols.data());
  if (mask < 0) return -1;
  const auto ranges = ParsePortRanges(all.substr(0, slash));
  if (!ranges) return FAIL(kErrBadParameter, "illegal ports number, port=%s", text);
  ServicePorts ports;
  // Built apart and handed over when complete, so a failure leaves the caller's list null. The
  // records run in the opposite order of the ranges.
  if (PutPorts(*ranges, static_cast<uint32_t>(direction), static_cast<uint32_t>(mask), Out(ports)) < 0) return -1;
  *list = ports.release();
  return 0;
}

// Answers 1 or 0, not -1, and takes one port, not a list.
int TEBOServiceConfPortsCheck(const char *text) {
  if (!text || !*text) return RECORD(kErrBadParameter), 0;
  return ParsePort(text) ? 1 : (FAIL(kErrBadParameter, "illegal ports number, port=%s", text), 0);
}

int TLIBServiceConfProtocolParse(char *text) {
  int mask = 0;
  // Null or blank means both protocols.
  if (!text || Trim(text).empty()) return SERVICE_PORT_TCP | SERVICE_PORT_UDP;
  for (const std::string_view piece : Split(std::string_view(text), ",")) {
    const std::string name(Trim(piece));
    if (strcasecmp(name.c_str(), "tcp") != 0 && strcasecmp(name.c_str(), "udp") != 0)
      return FAIL(kErrBadParameter, "protocol format error (%s)! It should be \"tcp\" or \"udp\" or \"tcp,udp\"", text);
    // Bits are or-ed together, so "tcp,tcp" is the same as "tcp", and "TCP, udp" gives both.
    mask |= strcasecmp(name.c_str(), "tcp") == 0 ? SERVICE_PORT_TCP : SERVICE_PORT_UDP;
  }
  return mask ? mask : int{RECORD(kErrBadParameter)};
}

int TLIBServiceConfPortsToStr(const TEBO_SERVICE_CONF_PORT *list, char *ports, int portsSize, char *protocols,
                              int protocolsSize) {
  if (INVALID(!list || !ports || portsSize < 1 || !protocols || protocolsSize < 1)) return -1;
  const auto texts = PrintPorts(list);
  if (!texts) return -1;
  // Strictly less, to leave room for the final null: "tcp,udp" has 7 characters and needs 8. Both
  // texts are tested before either is copied, so a failure changes neither buffer.
  const auto fits = [](const std::string &text, int size) { return text.size() < static_cast<size_t>(size); };
  if (!fits(texts->ports, portsSize) || !fits(texts->protocols, protocolsSize))
    return FAIL(kErrBufferTooSmall, "input array too small");
  CopyText(ports, static_cast<size_t>(portsSize), texts->ports);
  CopyText(protocols, static_cast<size_t>(protocolsSize), texts->protocols);
  return 0;
}

int TLIBServiceProtoMapSizeGet() { return std::size(gProtoTypeMapping); }

// Together with the size above this walks the table: indexes run from 0 to the size less one, and
// others are refused.
int TLIBServiceProtoIndexGet(int index, unsigned int *bit) {
  if (INVALID(index < 0 || index >= TLIBServiceProtoMapSizeGet() || !bit)) return -1;
  *bit = gProtoTypeMapping[index].bit;
  return 0;
}

int TLIBServiceProtoStrGet(int index, char *name, int size) {
  if (INVALID(index < 0 || index >= TLIBServiceProtoMapSizeGet() || !name || size < 1)) return -1;
  if (CopyText(name, static_cast<size_t>(size), gProtoTypeMapping[index].name)) return 0;
  return FAIL(kErrBufferTooSmall, "input array too small");
}
