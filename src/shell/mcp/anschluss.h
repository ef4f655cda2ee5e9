#pragma once

#include <cstdint>
#include <istream>

namespace tamrek::mcp {

// Whether another user's program may be listening on this port: the system's table of sockets tells whose
// they are. Where it tells nothing, one may be.
bool fremder_lauscht(uint16_t port);
// `tabelle` is one of /proc/net/tcp's form; `ich` the user's number. False: all listeners there are the
// user's.
bool fremder_lauscht(uint16_t port, std::istream& tabelle, uint32_t ich);

}  // namespace tamrek::mcp
