// Sets of ports.
#include "common/common.h"

#include "serviceport/serviceport_internal.h"

namespace {

PortRanges RangesOf(const TLIB_PORT_RANGE *set) {
  PortRanges ranges;
  for (const TEBO_SERVICE_CONF_PORT *port = set->head; port; port = port->next) ranges.push_back(RangeOf(*port));
  return ranges;
}

// The set has its end also for single ports.
int Fill(TLIB_PORT_RANGE *set, const PortRanges &ranges, Place caller = Here()) {
  ServicePorts ports;
  // Reversed because PutPorts puts each record first; the list then has the order of `ranges`.
  if (PutPorts(PortRanges(ranges.rbegin(), ranges.rend()), 0, 0, Out(ports), caller) < 0) return -1;
  for (TEBO_SERVICE_CONF_PORT *port = ports.get(); port; port = port->next)
    if (port->kind == 0) port->end = port->begin;
  // The old list is freed only now that the new one is complete, so a failed allocation leaves the
  // set as it was.
  TEBOServiceConfPortsFree(std::exchange(set->head, ports.release()));
  set->count = static_cast<uint32_t>(ranges.size());
  return 0;
}

int Add(TLIB_PORT_RANGE *set, const PortRanges &more, Place caller = Here()) {
  PortRanges ranges = RangesOf(set);
  ranges.insert(ranges.end(), more.begin(), more.end());
  return Fill(set, JoinPorts(std::move(ranges)), caller);
}

}  // namespace

TLIB_PORT_RANGE *TLIBPortRangeCreate() { return NewRecord<TLIB_PORT_RANGE>(); }

void TLIBPortRangeDestory(TLIB_PORT_RANGE *set) {
  if (set) TEBOServiceConfPortsFree(set->head);
  free(set);
}

int TLIBPortRangeAdd(TLIB_PORT_RANGE *set, TEBO_SERVICE_CONF_PORT *ports) {
  if (INVALID(!set || !ports)) return -1;
  // Writes to the caller's record: a single port gets its end filled in.
  if (ports->kind == 0) ports->end = ports->begin;
  return Add(set, {RangeOf(*ports)});
}

int TLIBPortRangeRemove(TLIB_PORT_RANGE *set, const TEBO_SERVICE_CONF_PORT *ports) {
  if (INVALID(!set || !set->head || !ports)) return -1;
  // The kind isn't looked at, so a single port must come with `end` equal to `begin`.
  const auto [first, last] = std::minmax(ports->begin, ports->end);
  PortRanges left;
  for (const PortRange &range : RangesOf(set)) {
    // Taking 85-87 out of 80-90 leaves 80-84 and 88-90. The conditions also keep first - 1 and
    // last + 1 from wrapping round at the limits of the type.
    if (range.first < first) left.push_back({range.first, std::min(range.last, first - 1)});
    if (range.last > last) left.push_back({std::max(range.first, last + 1), range.last});
  }
  return Fill(set, JoinPorts(std::move(left)));
}

// Adds the common ports to what `out` already holds. It may be one of the two sets, as their
// ranges are copied first.
int TLIBPortRangeOverlap(const TLIB_PORT_RANGE *a, const TLIB_PORT_RANGE *b, TLIB_PORT_RANGE *out) {
  return INVALID(!a || !b || !out) ? -1 : Add(out, CommonPorts(RangesOf(a), RangesOf(b)));
}

int TLIBPortRangeJoin(TLIB_PORT_RANGE *set, TLIB_PORT_RANGE *other) {
  return INVALID(!set || !other) ? -1 : Add(set, RangesOf(other));
}

// Gives a text such as "80,5000:5010", but null for an empty set as well as for a missing one.
char *TLIBPortRangeExport(const TLIB_PORT_RANGE *set) {
  if (INVALID(!set)) return nullptr;
  std::string text;
  for (const auto &[first, last] : RangesOf(set))
    text += Format(first == last ? "%s%u" : "%s%u:%u", text.empty() ? "" : ",", first, last);
  return text.empty() ? nullptr : TLIBCStrGet("%s", text.c_str());
}

// The text is parsed as a whole first, so a malformed one leaves the set unchanged.
int TLIBPortRangeImport(TLIB_PORT_RANGE *set, const char *text) {
  if (INVALID(!set || !text)) return -1;
  const auto ranges = ParsePortRanges(text);
  return ranges ? Add(set, *ranges) : FAIL(kErrBadParameter, "illegal ports number, port=%s", text);
}
